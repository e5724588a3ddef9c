/** How the rows of a new hire's list stand. */
import type { StartItem } from '../agents/agents'
import type { Snapshot } from '../channels/officeEvents'

/** A question that the owner skipped is done once the manager has guessed. */
export const isRowDone = ({ state, answer }: StartItem): boolean =>
  state === 'done' || (state === 'guess' && Boolean(answer))

/** Whether the manager is to answer a question, or to guess it for the owner who skipped that. */
export const isWithManager = ({ state, answer }: StartItem): boolean =>
  state === 'manager' || (state === 'guess' && !answer)

export const isByManager = ({ byManager, state }: StartItem): boolean =>
  byManager === true || state === 'guess'

export type ItState = {
  readonly line: string
  /** Who is waited for. */
  readonly tone: 'it' | 'owner'
}

/** How far IT has come with a tool that it was handed. */
export const itStateOf = (
  { itAt = 0 }: Pick<StartItem, 'itAt'>,
  { agents, permissions, messages }: Pick<Snapshot, 'agents' | 'permissions' | 'messages'>,
): ItState => {
  const it = agents.find(({ id, builtIn }) => id === 'it' && builtIn)
  if (!it) return HANDED_OVER
  if (it.status === 'working') return { line: 'IT is connecting it', tone: 'it' }
  if (it.status === 'needs_you' || permissions.some(({ agentId }) => agentId === it.id)) {
    return { line: 'IT needs your OK', tone: 'owner' }
  }
  const reply = messages[it.id]?.findLast(message => message.kind === 'assistant')
  if (!reply || reply.at < itAt) return HANDED_OVER
  if (/\b(?:sign|log)[ -]?in/i.test(reply.text)) return { line: 'Needs your sign-in', tone: 'owner' }
  return reply.text.trim().endsWith('?') ? { line: 'IT has a question for you', tone: 'owner' } : HANDED_OVER
}

const HANDED_OVER: ItState = { line: 'Handed to IT', tone: 'it' }
