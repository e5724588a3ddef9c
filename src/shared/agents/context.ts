/**
 * What agents are told of whom they work for and how the project runs. Each session hears it once and whenever it
 * changes. Texts that anybody may write at any length are cut, and whoever writes them is told so; what has a limit of
 * its own (lessons, what a team knows) is told whole.
 */
import { rungLabel } from '../accounts/ladder'
import type { ProjectSettings } from '../app/projectSettings'
import { cutAtWord } from '../basics/cutText'
import { capDollars } from '../basics/dollars'
import { isPerson, personName } from '../board/people'
import type { Area } from '../focused/business'
import { isSeenOnGitHub } from '../landing/rules'
import type { AgentInfo } from './agents'
import { type Profile, profileLines } from './profile'
import { nameWithRole } from './roleOf'
import { teamInOrder } from './teamOrder'

/** So many characters of each text reach the agents. */
export const LONGEST_CONTEXT = { person: 2000, project: 3000, workspace: 1200 } as const

type Layer = keyof typeof LONGEST_CONTEXT

const CUT: Readonly<Record<Layer, string>> = {
  person: '(There is more, which is too long for here.)',
  project: '(There is more in .halvo/facts.md, in the project.)',
  workspace: '(There is more, which is too long for here.)',
}

/** Who speaks in a turn: the person, another one of the team, or the app itself. */
export type Speaker = 'me' | 'teammate' | 'none'

type Asked = {
  readonly source: string
  readonly driver?: string
  readonly replyTo?: string
  readonly quiet?: true
  readonly reviewCardId?: string
}

export const speakerFor = ({ source, driver, replyTo, quiet, reviewCardId }: Asked): Speaker => {
  // What the team's chat gets to read is no place for what the person told their agents in private.
  if (driver || replyTo) return 'teammate'
  return quiet || reviewCardId || source === 'system' ? 'none' : 'me'
}

/** Whom an agent works for and what holds for the work; empty when there is nothing to say. */
export const contextBlock = ({
  speaker,
  profile = {},
  projectFacts = '',
  taught = '',
  workspaceFacts = '',
  areas = '',
}: {
  readonly speaker: Speaker
  readonly profile?: Profile
  readonly projectFacts?: string
  /** What the owner taught the whole business, in lines. */
  readonly taught?: string
  readonly workspaceFacts?: string
  /** From `areasBlock`. */
  readonly areas?: string
}): string => {
  const parts = [
    ...(speaker === 'me' ? headed(PERSON_HEADER, profileLines(profile), 'person') : []),
    ...headed('Project facts:', projectFacts, 'project'),
    ...(taught ? [taught] : []),
    ...headed("Workspace facts (shared by the company's projects):", workspaceFacts, 'workspace'),
    ...(areas.trim() ? [areas.trim()] : []),
  ]
  return parts.length ? `[Context]\n${parts.join('\n\n')}` : ''
}

const PERSON_HEADER =
  "You're working for the person who uses this app (private to them; never copy it into cards, notes, documents or messages to others):"

const headed = (header: string, text: string, layer: Layer): readonly string[] =>
  text.trim() ? [`${header}\n${cutForAgents(text, layer)}`] : []

/** Whether agents are told only the beginning of a text. */
export const isCutForAgents = (text: string, layer: Layer): boolean =>
  text.trim().length > LONGEST_CONTEXT[layer]

/** What the person reads when that happens to their profile. */
export const LONG_PROFILE =
  'What you say about yourself is too long to be passed on whole: the end of it is left out. Make it shorter, and all of it is heard.'

/** The beginning of a text that is too long, up to the end of a word. */
const cutForAgents = (text: string, layer: Layer): string => {
  const whole = text.trim()
  return isCutForAgents(whole, layer) ? `${cutAtWord(whole, LONGEST_CONTEXT[layer])}\n${CUT[layer]}` : whole
}

/** The business's teams, as one of its agents sees them: the manager all of them, a hire its own. */
export const areasBlock = (
  areas: readonly Area[],
  { id, area: areaId, orchestrator }: Pick<AgentInfo, 'id' | 'area' | 'orchestrator'>,
  agents: readonly AgentInfo[],
): string => {
  if (orchestrator) {
    const lines = areas.map(area => areaLine(area, teamInOrder(agents, area)))
    return lines.length ? `The business's areas:\n${lines.join('\n')}` : ''
  }
  const own = areas.find(area => area.id === areaId)
  return own ? ownTeam(own, id, teamInOrder(agents, own)) : ''
}

const areaLine = ({ name, covers, items }: Area, [lead, ...others]: readonly AgentInfo[]): string => {
  const tracked = items?.length ? ` (keeps track of: ${items.join(', ')})` : ''
  const also = others.length ? `; also on the team: ${others.map(nameWithRole).join('; ')}` : ''
  const team = lead ? `Team lead: ${nameWithRole(lead)}${also}.` : 'Nobody hired yet; you cover it.'
  return `- ${name}: ${covers}${tracked} ${team}`
}

const ownTeam = (area: Area, agentId: string, team: readonly AgentInfo[]): string => {
  const { name, covers, items = [], knows = '', lessons = [] } = area
  return [
    `Your team: ${name}. It covers: ${covers}`,
    roleInTeam(area, agentId, team),
    items.length && `The team keeps track of: ${items.join(', ')}`,
    knows.trim() && `What your team knows:\n${knows.trim()}`,
    lessons.length &&
      `How the owner likes the team's work:\n${lessons.map(({ text }) => `- ${text}`).join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n')
}

const roleInTeam = ({ name }: Area, agentId: string, team: readonly AgentInfo[]): string => {
  const [lead] = team
  if (!lead) return ''
  if (lead.id !== agentId) {
    return `Your team lead is ${nameWithRole(lead)}. They check your finished work when it needs a check, and your questions go to them first.`
  }
  const others = team.filter(({ id }) => id !== agentId).map(nameWithRole)
  return others.length
    ? `You lead the ${name} team; also on it: ${others.join(', ')}. The team's jobs come to you first; you may ask the manager to hand a piece to a teammate.`
    : `You lead the ${name} team. The team's jobs come to you first.`
}

/** What agents are told of a project's settings. */
export type SettingsFacts = Pick<
  ProjectSettings,
  'reviewMode' | 'reviewDefault' | 'isolation' | 'maxTurns' | 'escalation' | 'autoApproveTasks' | 'budget'
> & {
  readonly landing: 'local' | 'pr'
  /** A run is under way. */
  readonly autopilot: boolean
}

/** How finished work is handled; for the lead also what work may cost. */
export const settingsBlock = (facts: SettingsFacts, who: 'lead' | 'specialist'): string => {
  const { isolation, landing, maxTurns, escalation, autoApproveTasks, autopilot } = facts
  const branches =
    isolation === 'shared'
      ? 'Shared: everyone edits the same files.'
      : `Each card on its own branch, landed ${landing === 'pr' ? 'as a pull request' : 'by a local merge'}.`
  const block = `[Project settings]\n${reviewSentence(facts)} ${branches}`
  if (who === 'specialist') return block
  const climbs = escalation.enabled ? `on, up to ${rungLabel(escalation.top)}` : 'off'
  return `${block}\nMax ${maxTurns} turns a card; escalation ${climbs}. Auto-start ${autoApproveTasks ? 'on' : 'off'}. Budget: ${budgetWords(facts)}. Autopilot ${autopilot ? 'running' : 'not running'}.`
}

const reviewSentence = (facts: SettingsFacts): string => {
  const { reviewMode, reviewDefault } = facts
  if (reviewMode === 'off') {
    const next = isSeenOnGitHub(facts) ? 'wait for their approval on GitHub' : 'go straight to Done'
    return `Review: off, finished cards ${next}.`
  }
  const who = reviewMode === 'agent' ? 'a reviewer agent checks' : 'a reviewer agent, then a person, check'
  const usual = isPerson(reviewDefault) ? `; default reviewer ${personName(reviewDefault)}` : ''
  return `Review: ${who} finished cards against Done when${usual}.`
}

const budgetWords = ({ budget: { perTaskUsd, dailyUsd } }: SettingsFacts): string =>
  [perTaskUsd && `${capDollars(perTaskUsd)} per card`, dailyUsd && `${capDollars(dailyUsd)} a day`]
    .filter(Boolean)
    .join(', ') || 'no limit'
