/** People on a project: who a card is assigned to, who reviews it, and whom one works with. */
import type { Project } from '../app/projects'
import type { TeamState } from '../server/teamServer'
import { sameName } from '../basics/words'
import type { BoardCard } from './board'

/** Someone on the project. */
export type Person = {
  readonly name: string
  readonly role?: string
  /** Their account on the team server. */
  readonly userId?: string
}

/** How a project reviews its cards, as its settings say. */
type ReviewSettings = { readonly reviewMode?: string; readonly reviewDefault?: string }

const PERSON = 'person:'

/** The people of saved settings. Older files hold plain names. */
export const toPeople = (saved: unknown): Person[] => {
  if (!Array.isArray(saved)) return []
  return saved
    .map((entry: unknown) => (typeof entry === 'string' ? { name: entry } : entry))
    .filter(isNamed)
    .map(person => ({ ...person, name: person.name.trim() }))
    .filter(person => person.name !== '')
}

const isNamed = (entry: unknown): entry is { readonly name: string } =>
  typeof entry === 'object' && entry !== null && 'name' in entry && typeof entry.name === 'string'

/** Whether a card is assigned to a person, not to an agent. */
export const isPerson = (assignee: string | undefined): assignee is 'me' | `person:${string}` =>
  assignee === 'me' || Boolean(assignee?.startsWith(PERSON))

/** Someone by their name, as a card has them. */
export const personCalled = (name: string): string => `${PERSON}${name}`

/** The name of such a person. */
export const personName = (assignee: string): string =>
  assignee === 'me' ? 'Me' : assignee.slice(PERSON.length)

/** Who does a card that no agent here does, as a whole sentence. */
export const whoDoes = (assignee: string): string => {
  if (assignee === 'me') return 'you do it'
  if (!assignee) return 'nobody does it yet'
  return `${isPerson(assignee) ? personName(assignee) : "a teammate's agent"} does it`
}

/** Who reviews a card: its own reviewer, or else the project's. */
export const reviewerOf = (card: Pick<BoardCard, 'reviewer'>, settings: ReviewSettings): string | undefined =>
  card.reviewer || settings.reviewDefault || undefined

/** Whether an agent does the review. */
export const agentReviews = (reviewer: string | undefined): boolean =>
  reviewer === 'agent' || Boolean(reviewer?.startsWith('agent:'))

/** The name of the person whose review a card waits for now. Where agents review too, they go first. */
export const awaitingPerson = (
  card: Pick<BoardCard, 'column' | 'reviewer' | 'review' | 'taskId'>,
  settings: ReviewSettings,
): string | undefined => {
  const reviewer = reviewerOf(card, settings)
  if (card.column !== 'review' || !isPerson(reviewer)) return undefined
  if (settings.reviewMode === 'agent+human' && card.review?.verdict !== 'pass') return undefined
  if (isDecided(card) && card.review?.by === reviewer) return undefined
  return reviewer === 'me' ? 'you' : reviewer.slice(PERSON.length)
}

/** Whoever reviewed a card has decided, and the computer that did the work is yet to land it, or to go on with it. */
const isDecided = ({ taskId, review }: Pick<BoardCard, 'taskId' | 'review'>): boolean =>
  review?.verdict === 'pass' || (review?.sentBack !== undefined && review.sentBack === taskId)

/** Whether work on one of the person's own computers waits for their approval, whoever else may have checked it. */
export const asksOwner = ({
  column,
  taskId,
  merging,
  report,
  review,
}: Pick<BoardCard, 'column' | 'taskId' | 'merging' | 'report' | 'review'>): boolean => {
  if (column !== 'review' || merging || !report?.asks || report.at !== 'me') return false
  return !isDecided({ taskId, review }) || !isPerson(review?.by)
}

/** All by which a card tells that it waits for the review of the person at this computer. */
export type MyReviews = ReviewSettings & {
  /** Their account, in a project that they share with a team. */
  readonly userId?: string | undefined
  /** The project's people as whom they are signed in. */
  readonly people: readonly Person[]
  /** The project isn't shared: nobody else can hear of a review, so each one by a person is theirs. */
  readonly alone?: boolean
}

/** Whether a card waits for the review of the person at this computer. */
export const needsMyReview = (
  card: Pick<BoardCard, 'column' | 'reviewer' | 'review' | 'taskId' | 'merging' | 'report'>,
  mine: MyReviews | undefined,
): boolean => {
  // One that merges has been approved.
  if (!mine || card.merging) return false
  const name = awaitingPerson(card, mine)
  // The computer that did the work may have other settings. If it asks its owner, nobody else's answer counts there.
  if (!name || (card.report?.asks && !card.reviewer)) return asksOwner(card)
  if (mine.alone || reviewerOf(card, mine) === 'me') return true
  return mine.people.some(person => sameName(person.name, name))
}

/** How many others share a team with the person, from the rows of all their teams. */
export const otherMembers = (
  rows: readonly { readonly user_id?: string | null }[],
  myUserId: string | undefined,
): number => new Set(rows.map(row => row.user_id).filter(id => id && id !== myUserId)).size

/** Whether there is anyone to work with. */
export const hasTeammates = (team: Pick<TeamState, 'signedIn' | 'teammates'>): boolean =>
  team.signedIn && (team.teammates ?? 0) > 0

/** Whether a project has a team chat. In a project of one's own, the lead is the one place to talk. */
export const showsTeamChat = (
  team: Pick<TeamState, 'signedIn' | 'teammates'>,
  project: Pick<Project, 'share'>,
): boolean => hasTeammates(team) && project.share !== undefined
