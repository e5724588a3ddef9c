/** What the first run makes of the manager's chat since the owner's first brief. */
import { type ConnectionStatus, reconnectedSince } from '../../../shared/accounts/connection'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Proposal } from '../../../shared/agents/proposals'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { ChatMessage } from '../../../shared/chat/chat'
import { refusedEnd } from '../../../shared/chat/refusedEnd'
import { droppedReply, dropFirstRunQuestion } from '../../../shared/focused/firstRun'
import type { OfficeState } from '../../app/state/officeState'

export type Talk =
  /** The manager is at work, or about to be. */
  | { readonly kind: 'waiting'; readonly since: Timestamp; readonly heardBack: boolean }
  /** `n` counts the owner's messages since the brief, and so is 1 for the first question. */
  | { readonly kind: 'question'; readonly text: string; readonly n: number; readonly at: Timestamp }
  | { readonly kind: 'pick'; readonly proposal: Proposal }
  /** It can't go on here. */
  | { readonly kind: 'stuck'; readonly why: 'error' | 'needs' | 'quiet'; readonly since: Timestamp }

/** What the app says in the owner's place. `to` is the time of what it follows, which is followed once. */
export type OwnReply = { readonly text: string; readonly to: Timestamp }

/** The brief is sent just before its time is saved. */
const SLACK_MS = 10_000

/** How many of the chat's last messages count for when something last happened. */
const LAST_MESSAGES = 20

export const leadOf = (office: OfficeState | undefined): AgentInfo | undefined =>
  office?.agents.find(({ orchestrator }) => orchestrator)

/** When the manager was sent the first brief, which is the first that anyone says to it. */
export const briefedAt = (office: OfficeState | undefined): Timestamp | undefined =>
  chatOf(office).find(({ kind }) => kind === 'user')?.at

const chatOf = (office: OfficeState | undefined): readonly ChatMessage[] =>
  office?.messages[leadOf(office)?.id ?? ''] ?? []

const talkOf = (office: OfficeState, briefAt: Timestamp): Talk => {
  const lead = leadOf(office)
  if (!lead) return { kind: 'stuck', why: 'error', since: briefAt }
  const proposal = setupToPick(office, lead.id, briefAt)
  if (proposal) return { kind: 'pick', proposal }

  const chat = chatOf(office)
  const words = wordsSince(chat, briefAt)
  const last = words.at(-1)
  const since = Math.max(briefAt, ...chat.slice(-LAST_MESSAGES).map(({ at }) => at))
  if (lead.status === 'needs_you') return { kind: 'stuck', why: 'needs', since }
  if (lead.status === 'idle' && failedSince(chat, last, briefAt))
    return { kind: 'stuck', why: 'error', since }
  if (lead.status === 'working' || last?.kind !== 'assistant') {
    return { kind: 'waiting', since, heardBack: words.some(playsBack) }
  }
  if (last.thought || !last.text.includes('?')) return { kind: 'stuck', why: 'quiet', since }
  // What had to be sent again counts once.
  const n = words.filter(({ kind }, at) => kind === 'user' && words[at + 1]?.kind !== 'user').length
  return { kind: 'question', text: last.text, n, at: last.at }
}

/** What the owner wrote last, once the manager can work again that was refused a model then. */
const sentInVain = (office: OfficeState, connection: ConnectionStatus | undefined): OwnReply | undefined => {
  const refused = refusedEnd(chatOf(office))
  if (!refused?.texts.length || !connection || !reconnectedSince(connection, refused.note.at))
    return undefined
  return { text: refused.texts.join('\n\n'), to: refused.note.at }
}

/**
 * The talk as the owner sees it. A question about what they have told already, or one too many, is answered by the app.
 * It says only once that there were enough, or the two could go on without end.
 */
export const shownTalk = (
  office: OfficeState,
  briefAt: Timestamp,
  about?: string,
  connection?: ConnectionStatus,
): { readonly talk: Talk; readonly reply?: OwnReply } => {
  const talk = talkOf(office, briefAt)
  const enough = droppedReply('cap')
  const saidEnough = wordsSince(chatOf(office), briefAt).some(({ text }) => text === enough)
  if (talk.kind === 'waiting') return { talk: { ...talk, heardBack: talk.heardBack || saidEnough } }
  const again = talk.kind === 'stuck' && talk.why === 'error' ? sentInVain(office, connection) : undefined
  if (again) return { talk: { kind: 'waiting', since: again.to, heardBack: false }, reply: again }
  const why = talk.kind === 'question' && dropFirstRunQuestion(talk, about)
  if (!why) return { talk }
  const { at } = talk
  if (saidEnough) return { talk: { kind: 'stuck', why: 'quiet', since: at } }
  return {
    talk: { kind: 'waiting', since: at, heardBack: why === 'cap' },
    reply: { text: droppedReply(why, about), to: at },
  }
}

type Word = Extract<ChatMessage, { readonly kind: 'user' | 'assistant' }>

const wordsSince = (chat: readonly ChatMessage[], briefAt: Timestamp): readonly Word[] =>
  chat.filter(
    (message): message is Word =>
      message.at >= briefAt - SLACK_MS && (message.kind === 'user' || message.kind === 'assistant'),
  )

/** Whether the manager's turn ended in an error after the last thing that was said. */
const failedSince = (chat: readonly ChatMessage[], last: Word | undefined, briefAt: Timestamp): boolean =>
  chat
    .slice(last ? chat.indexOf(last) + 1 : 0)
    .some(message => message.kind === 'note' && message.tone === 'error' && message.at >= briefAt - SLACK_MS)

/** The manager tells what it understood, and goes on to the setups. */
const playsBack = ({ kind, text }: Word): boolean =>
  kind === 'assistant' && /here['’]?s what i heard/i.test(text)

const setupToPick = ({ proposals }: OfficeState, leadId: string, briefAt: Timestamp): Proposal | undefined =>
  proposals.findLast(
    ({ kind, newTeam, status, fromId, createdAt, areas }) =>
      kind === 'setup' &&
      !newTeam &&
      status === 'proposed' &&
      fromId === leadId &&
      createdAt >= briefAt - SLACK_MS &&
      areas !== undefined &&
      areas.length > 0,
  )
