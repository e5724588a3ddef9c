/** The first draft of a specialist's area note, which a model writes from the codebase map. */
import type { AgentConfig } from '../../../shared/agents/agents'
import { cutText } from '../../../shared/basics/cutText'
import { areaNoteProblem } from '../../files/project/areaNotes'

export const areaNoteDraftPrompt = (
  { name, role, prompt }: Pick<AgentConfig, 'name' | 'role' | 'prompt'>,
  map: string,
): string => {
  const instructions = cutText(prompt.trim(), 3000)
  return `Write a first draft of an area note for "${name}", a specialist on an AI team in this codebase. The note is their short map of the part of the code they own, and they read it at the start of every card.

Rules:
- Work out their area from their role and instructions. Then use only the codebase map below: invent no files, modules or conventions.
- Use exactly these sections: "## Structure", "## Key files", "## Conventions", "## Traps". Where nothing is certain, a section says "Not known yet."
- Stay under 350 words.
- Output the note only, without a preamble or a code fence.

Role: ${role.trim() || '(none given)'}
${instructions && `\nTheir instructions:\n${instructions}\n`}
${map}`
}

/** A drafted note, cut by whole lines to the length that notes may have. */
export const capDraft = (answer: string): string => {
  const text = answer.trim()
  const lines = (/^```.*\n([^]*)\n```$/.exec(text)?.[1] ?? text).split('\n')
  while (lines.length > 1 && areaNoteProblem(lines.join('\n'))) lines.pop()
  return lines.join('\n').trim()
}
