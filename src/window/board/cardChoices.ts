/** What a card's lists offer, in its menu and in its dialog. */
import type { AgentInfo } from '../../shared/agents/agents'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import type { BoardCard } from '../../shared/board/board'
import type { Person } from '../../shared/board/people'
import type { KnownSettings } from '../settings/useProjectSettings'
import type { Option } from '../ui/fields/option'

type Choices = readonly Option<string>[]

const NOBODY: readonly Person[] = []

export const peopleOf = (settings: KnownSettings | undefined): readonly Person[] =>
  settings?.peopleResolved ?? settings?.people ?? NOBODY

/** The same without the signed-in person, who is "Me". */
export const othersOf = (settings: KnownSettings | undefined): readonly Person[] =>
  peopleOf(settings).filter(({ userId }) => !userId || userId !== settings?.myUserId)

export const personChoices = (people: readonly Person[]): Choices =>
  people.map(({ name }) => ({ value: `person:${name}`, label: name }))

export const ownerChoices = (people: readonly Person[]): Choices => [
  { value: '', label: 'Nobody' },
  { value: 'me', label: 'Me' },
  ...personChoices(people),
]

export const agentChoices = (agents: readonly Pick<AgentInfo, 'id' | 'name'>[]): Choices =>
  agents.map(({ id, name }) => ({ value: id, label: name }))

export const workerChoices = (agents: readonly AgentInfo[]): Choices => [
  { value: '', label: 'The lead delegates' },
  ...agentChoices(agents),
]

/** Whether the board has a Review column. To turn reviews off hides no card. */
export const showsReview = (
  settings: Pick<ProjectSettings, 'reviewMode' | 'reviewDefault'> | undefined,
  board: readonly BoardCard[],
): boolean =>
  !settings ||
  settings.reviewMode !== 'off' ||
  Boolean(settings.reviewDefault) ||
  board.some(({ column }) => column === 'review')
