/** What a model call was for, and who pays for it. */
import type { CallRecord } from './costs'

/** What is known of a turn when it is asked for. */
type TurnRequest = {
  readonly source: 'user' | 'task' | 'update' | 'system'
  readonly purpose?: string
  readonly reviewCardId?: string
  readonly quiet?: boolean
  readonly taskId?: string
}

export const turnPurpose = (request: TurnRequest | undefined): string => {
  if (!request) return 'chat'
  if (request.purpose) return request.purpose
  if (request.reviewCardId) return 'review'
  if (request.quiet) return 'onboarding'
  if (request.taskId) return 'build'
  return request.source === 'update' || request.source === 'system' ? 'plan' : 'chat'
}

/** The short questions that count as part of what agents do. */
const SIDE_PURPOSE: ReadonlyMap<string, string> = new Map([
  ['status', 'check-in'],
  ['card plan', 'plan'],
  ['autopilot plan', 'plan'],
])

/** The purpose of a short question that the app asked on the side, by its name. */
export const sidePurpose = (name: string): string => SIDE_PURPOSE.get(name) ?? `side:${name}`

/** The short questions that the app asks on its own account. */
const DORVU_SIDE: ReadonlySet<string> = new Set([
  'commit message',
  'pull request',
  'handoff note',
  'status',
  'ending check',
  'edit check',
  'connection check',
  'title',
  'summary',
  'recap',
  'standup',
])

export const paidBy = (kind: CallRecord['kind'], name: string): CallRecord['paidBy'] =>
  kind === 'side' && DORVU_SIDE.has(name) ? 'dorvu' : 'user'
