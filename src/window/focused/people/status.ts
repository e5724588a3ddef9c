/** How a person and a team stand. Every screen of the Focused view asks here, so nobody reads differently in two. */
import type { AgentInfo } from '../../../shared/agents/agents'
import { quoted } from '../../../shared/basics/words'
import { agentNow, reviewLine, startProgress } from '../../../shared/focused/jobs/atWork'
import { settlingLine } from '../../../shared/landing/needsCheck'
import { budgetIsUsed } from '../../../shared/standing/cardNeeds'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { officeNeeds, teamNeeds } from '../needs/officeNeeds'

export type StatusTone = 'needs' | 'busy' | 'free'

type PersonState = {
  readonly tone: StatusTone
  /** The whole sentence. */
  readonly line: string
  readonly word: string
  readonly short?: string
  /** The job that they work on, or that comes next. */
  readonly detail?: string
  readonly newHire?: true
}

const AVAILABLE = 'Available'

export const statusOf = (agent: AgentInfo, office: OfficeState): PersonState => {
  const { id, start, status, trust } = agent
  if (start?.preparing && !start.items.length) return state('busy', 'Getting ready')
  // What the checker asks is the manager's to show.
  const needs = (officeNeeds(office).by.get(id) ?? 0) || Number(status === 'needs_you')
  const { open, done, total } = startProgress(start)
  if (open) {
    const tone = needs ? 'needs' : 'free'
    return state(tone, `Getting started ${done}/${total}`, `Getting started, ${done} of ${total}`)
  }
  if (needs)
    return state('needs', 'Needs you', needs === 1 ? 'Waiting on you' : `${needs} things wait on you`)

  const checking = reviewLine(id, office)
  if (checking) return state(isOutOfBudget(office) ? 'free' : 'busy', checking)
  const now = agentNow(id, office)
  const line = visibleText(now.line)
  if (now.tone === 'busy') return { ...state('busy', 'Working', `Working on ${quoted(line)}`), detail: line }
  if (status === 'working') return state('busy', 'Working', 'Working on it')
  if (now.tone === 'next') return { ...state('free', 'Up next', line), detail: line.replace(/^Next: /, '') }
  if (now.tone === 'waiting') return state('free', line)

  const settling = trust && settlingLine(trust)
  if (settling) return { ...state('free', newHireLine(settling)), short: 'New', newHire: true }
  return state('free', AVAILABLE)
}

/** Whether a budget holds all work back, and nobody is still ending a turn. */
export const isOutOfBudget = (office: OfficeState): boolean =>
  budgetIsUsed(office) && !office.agents.some(({ status }) => status === 'working')

const state = (tone: StatusTone, word: string, line = word): PersonState => ({ tone, word, line })

/** What settling in means for the owner. */
const newHireLine = (settling: string): string =>
  settling.replace(/^Settling in, (\d+) of (\d+)$/, 'New: you see their first $2 jobs ($1 done)')

export type StatusLook = Pick<PersonState, 'word' | 'detail' | 'newHire'> & {
  readonly dot: StatusTone
  readonly short: string
  /** For the tooltip. */
  readonly title: string
  /** There is nothing to say. */
  readonly quiet: boolean
}

export const statusLook = (agent: AgentInfo, office: OfficeState): StatusLook => {
  const { tone, line, ...words } = statusOf(agent, office)
  return { short: words.word, ...words, dot: tone, title: line, quiet: words.word === AVAILABLE }
}

export const teamTone = (people: readonly AgentInfo[], office: OfficeState): StatusTone => {
  const ids = people.map(({ id }) => id)
  if (teamNeeds(office, ids) > 0) return 'needs'
  return people.some(person => statusOf(person, office).tone === 'busy') ? 'busy' : 'free'
}
