/** Asking an agent what a passage of its own means. */

/** The first line of every such answer, by which the window knows it. */
export const CLARIFY_HEADER = '### What this means'

const CLARIFY_INSTRUCTION = [
  'Clarify the quoted text above for me. Say plainly what it means, and clear up whatever may confuse in it: terms, names, references, steps, why it matters.',
  "Be short and concrete. Don't change any files and don't start any work.",
  `Begin your reply with this line, exactly as it is and on its own, then the clarification:\n${CLARIFY_HEADER}`,
  "Don't use the words explain or explanation in your reply.",
].join('\n')

/** The turn's prompt, from the message as the chat shows it. */
export const clarifyPrompt = (message: string): string => `${message}\n\n${CLARIFY_INSTRUCTION}`

/** Makes sure that the answer begins with the header, once. */
export const withClarifyHeader = (answer: string): string => {
  const text = answer.trim()
  const rest = text.startsWith(CLARIFY_HEADER) ? text.slice(CLARIFY_HEADER.length).trimStart() : text
  return `${CLARIFY_HEADER}\n\n${rest}`
}
