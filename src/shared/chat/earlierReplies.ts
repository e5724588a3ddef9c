/** What an agent says before its last step. It reads like a remark on the way, or is the answer itself. */
import { looksLikeWorkingNotes } from '../focused/focusedChat'
import type { AssistantMessage } from './chat'

/** Whether an earlier reply of a turn stays in sight: it says more than the last one, or holds what has to be read. */
export const staysOpen = ({ text, thought }: AssistantMessage, last: string): boolean => {
  if (thought || looksLikeWorkingNotes(text)) return false
  return text.trim().length > last.trim().length || HOLDS_MORE.test(text)
}

/** A list, a table, a heading, or a question at the end of a line. */
const HOLDS_MORE = /^\s*(?:[-*+]|\d+[.)]|#{1,6})\s|^\s*\|.*\|\s*$|\?["'”’)*_]*\s*$/m

/** All of a turn's answer, where only one text shows. */
export const wholeAnswer = (replies: readonly AssistantMessage[]): string => {
  const last = replies.at(-1)?.text ?? ''
  const earlier = replies.slice(0, -1).filter(reply => staysOpen(reply, last))
  return [...earlier.map(({ text }) => text), last].join('\n\n')
}
