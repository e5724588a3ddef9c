/** What the owner asks the manager from the home, and what becomes of it. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { AssistantMessage, ChatMessage, NoteMessage } from '../../../shared/chat/chat'
import { wholeAnswer } from '../../../shared/chat/earlierReplies'
import { type PlainError, plainTurnError } from '../../../shared/chat/turnErrors'
import { technicalNote } from '../../../shared/focused/focusedChat'
import { managerIn } from '../../../shared/focused/plainWords'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { officeNeeds } from '../needs/officeNeeds'

export type HomeAsk = {
  readonly text: string
  readonly at: Timestamp
  /** The ids of what needed the owner already. */
  readonly before: readonly string[]
}

/** By project: the last one, until the owner has seen its answer. */
export const homeAsks = new Map<string, HomeAsk>()

export const askFromHome = (
  projectId: string,
  office: OfficeState,
  act: (action: OfficeAction) => void,
  text: string,
  newTopic: boolean,
): void => {
  const manager = managerIn(office.agents)
  if (!manager) return
  followAsk(projectId, office, text)
  act({ type: 'send', agentId: manager.id, text, newTopic })
}

/** Shows on the home what comes of something that the manager is asked, in the words that the owner pressed or wrote. */
export const followAsk = (projectId: string, office: OfficeState, text: string): void => {
  homeAsks.set(projectId, { text, at: Date.now(), before: officeNeeds(office).items.map(({ id }) => id) })
  raise('app:home-ask', projectId)
}

/** Whether an action has an agent answer in its chat. */
export const isAsked = ({ type }: OfficeAction): boolean => type === 'send' || type === 'recommend_team'

export const hireLeadAsk = (team: string): string =>
  `Does it make sense to hire someone for ${team} yet? Tell me honestly, and why.`

export type Outcome =
  | { readonly kind: 'waiting' | 'silence' }
  /** With what the manager said about it, and what of that asks the owner something. */
  | { readonly kind: 'decision'; readonly said: string | undefined; readonly question?: string | undefined }
  | { readonly kind: 'reply'; readonly text: string }
  /** With the note that tells of it, and what would mend it. */
  | {
      readonly kind: 'failure'
      readonly text: string
      readonly note?: NoteMessage
      readonly fix?: PlainError['fix']
    }

/** How long a manager who shows no sign of work is taken to be about to begin. */
export const PATIENCE_MS = 8000

/**
 * `isFresh` holds for as long as patience lasts. After a whole reply, what the manager works on is something else
 * (`hadReply`).
 */
export const outcomeOf = (
  ask: HomeAsk,
  office: OfficeState,
  manager: AgentInfo | undefined,
  isFresh: boolean,
  hadReply: boolean,
): Outcome => {
  const needs = officeNeeds(office).items
  const decides = needs.some(
    ({ id, kind, ask: question }) =>
      !ask.before.includes(id) &&
      (kind === 'setup' || kind === 'plan' || (manager && question?.agentId === manager.id)),
  )
  const chat = (manager && office.messages[manager.id]) ?? []
  const news = chat.slice(chat.findLastIndex(({ at }) => at < ask.at) + 1)
  const { answer, isWhole } = answerIn(news, ask)
  const word = answer ?? lastWordOf(news)
  if (decides || manager?.status === 'needs_you') {
    const said = word?.kind === 'reply' ? word.text : undefined
    return { kind: 'decision', said, question: said && askedIn(said) }
  }
  if (manager?.status === 'working' && !hadReply && !isWhole) return { kind: 'waiting' }
  if (word) return word
  // Whom it suggests stands among what needs the owner, with why.
  if (needs.some(({ id, kind }) => kind === 'team' && !ask.before.includes(id))) {
    return { kind: 'decision', said: undefined }
  }
  if (isFresh) return { kind: 'waiting' }
  // A look-back, say, is only noted in the chat.
  const note = news.findLast(
    message => message.kind === 'note' && message.tone === 'info' && !technicalNote(message),
  )
  return note?.kind === 'note' ? { kind: 'reply', text: note.text } : { kind: 'silence' }
}

/** What a text asks in the end: from its last question on, whose choices may follow. */
export const askedIn = (text: string): string | undefined => {
  const parts = text.split(/\n\s*\n/)
  const at = parts.findLastIndex(part => ASKS.test(part))
  return at < 0 ? undefined : parts.slice(at).join('\n\n')
}

/** A question mark that ends a sentence, and isn't part of an address. */
const ASKS = /\?["'”’)*_]*(?:\s|$)/

/** What came of the question itself: the owner's next message, and any later run, have words of their own. */
const answerIn = (news: readonly ChatMessage[], { at }: HomeAsk) => {
  const [asked, next] = news.filter(({ kind }) => kind === 'user')
  // One that reached the manager at work is answered in that run.
  const isSteered = asked?.kind === 'user' && asked.whileWorking === 'steered'
  const run = news.map(runOf).find(start => start >= (isSteered ? 1 : at))
  const end = news.findIndex(message => message === next || (run && runOf(message) > run))
  const answer = lastWordOf(end < 0 ? news : news.slice(0, end))
  return { answer, isWhole: end >= 0 && answer !== undefined }
}

const runOf = (message: ChatMessage): Timestamp => ('runStart' in message && message.runStart) || 0

type LastWord = Extract<Outcome, { readonly text: string }>

/** The replies of the run that the last one belongs to. */
const ofLastRun = (news: readonly ChatMessage[], last: AssistantMessage): readonly AssistantMessage[] => {
  const from = news.findLastIndex(({ kind }) => kind === 'user')
  return news
    .slice(from + 1)
    .filter(message => message.kind === 'assistant')
    .filter(({ runStart }) => runStart === last.runStart)
}

/** A turn that fails after a reply has the last word. Other errors in the chat don't take the reply away. */
const lastWordOf = (news: readonly ChatMessage[]): LastWord | undefined => {
  const reply = news.findLast(message => message.kind === 'assistant')
  const failure = news
    .slice(reply ? news.indexOf(reply) : 0)
    .filter(message => message.kind === 'note')
    .findLast(({ tone, endsTurn }) => tone === 'error' && (!reply || endsTurn))
  if (failure) {
    const { sentence = failure.text, fix } = plainTurnError(failure.text) ?? {}
    return { kind: 'failure', text: sentence, ...(fix && { note: failure, fix }) }
  }
  return reply && { kind: 'reply', text: wholeAnswer(ofLastRun(news, reply)) }
}
