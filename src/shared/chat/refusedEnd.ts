import { type ChatMessage, isOwn, type NoteMessage, type UserMessage } from './chat'
import { plainTurnError } from './turnErrors'

type RefusedEnd = {
  readonly note: NoteMessage
  /** What the person wrote since the agent last did anything, each text once however often it was sent. */
  readonly texts: readonly string[]
}

/** The end of a chat in which the agent was refused a model. Nothing once it works again, or is asked once more. */
export const refusedEnd = (messages: readonly ChatMessage[]): RefusedEnd | undefined => {
  const end = messages.slice(messages.findLastIndex(isOwn) + 1)
  const last = end.findLast(message => message.kind === 'user' || isRefusal(message))
  if (last?.kind !== 'note') return undefined
  const texts = end.flatMap(message => (message.kind === 'user' ? textAgain(message) : []))
  return { note: last, texts: [...new Set(texts)].filter(Boolean) }
}

const isRefusal = (message: ChatMessage): boolean => {
  if (message.kind !== 'note' || message.tone !== 'error' || message.needs) return false
  const fix = plainTurnError(message.text)?.fix
  return fix === 'signin' || fix === 'connect'
}

/** Its files lie in the project already, where the agent can read them. */
const textAgain = ({ text, attachments = [] }: UserMessage): string =>
  [text, ...attachments.map(({ path }) => `Attached: ${path}`)].join('\n').trim()
