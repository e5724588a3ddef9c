/** A brief changed by a model, as the person describes the change. */
import { unfenced } from '../basics/modelAnswers'

export const rewriteBrief = async (
  brief: string,
  instruction: string,
  ask: (prompt: string) => Promise<string>,
): Promise<string> => {
  // A blank instruction returns the brief as it is, without a call to the model.
  if (!instruction.trim()) return brief
  const rewritten = unfenced(await ask(rewritePrompt(brief, instruction)))
  // An answer that holds nothing once its fence is gone throws, so that no empty text takes the
  // brief's place. A failure of the call itself goes on to the caller.
  if (!rewritten) throw new Error('The rewrite came back empty. Try again.')
  return rewritten
}

const rewritePrompt = (brief: string, instruction: string): string =>
  `Rewrite this task brief as instructed.

Rules:
- Change only what the instruction asks for and keep everything else, Markdown included.
- When the brief has "## Problem", "## Solution" and "## Done when", keep all three headings in that order.
- Output the new brief only, without preamble, explanation or code fence.

Instruction: ${instruction.trim()}

Brief:
${brief}`
