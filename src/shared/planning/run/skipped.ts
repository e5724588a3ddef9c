/** Why a run set a card aside, where that asks nothing of the person. The card keeps it as its `blocked`. */
import { andMore, isAre, quoted } from '../../basics/words'
import type { BoardCard } from '../../board/board'
import { personCalled, personName } from '../../board/people'

export const SKIPPED_BY_YOU = 'Skipped by you.'

const BY_PERSON = /^Skipped by (.+)\.$/
const SKIPPED = 'Skipped: '
const NEEDS = `${SKIPPED}needs `

/** Of a card that went with the one it needs. */
export const skippedWith = (title: string): string => NEEDS + quoted(title)

/** The same mark for another reader, to whom `seenBy` says who a person is. Any other text stays as it is. */
export const skipSeenBy = (blocked: string, seenBy: (person: string) => string): string => {
  const name = BY_PERSON.exec(blocked)?.[1]
  if (name === undefined) return blocked
  const person = seenBy(blocked === SKIPPED_BY_YOU ? 'me' : personCalled(name))
  return person === 'me' ? SKIPPED_BY_YOU : `Skipped by ${personName(person)}.`
}

export const wasSkipped = (card: Pick<BoardCard, 'blocked'>): boolean =>
  skippedByPerson(card) || card.blocked?.startsWith(NEEDS) === true

/** Whether a person chose to skip a card. */
export const skippedByPerson = ({ blocked = '' }: Pick<BoardCard, 'blocked'>): boolean =>
  BY_PERSON.test(blocked)

/** Whether a run left a card out that nobody skipped, so that it may be taken up again. */
export const wasOmitted = ({ column, blocked = '' }: BoardCard): boolean =>
  column === 'backlog' && blocked.startsWith(SKIPPED)

/** What an owner reads of a job that they skipped, and of those that went with it. With `hasGo` they can have these back. */
export const skippedLine = (title: string, others: readonly string[], hasGo: boolean): string => {
  const skipped = `Skipped ${quoted(title)}.`
  if (!others.length) return skipped
  const [come, those] = others.length > 1 ? ['come', 'those'] : ['comes', 'that']
  const omitted = `${andMore(others.map(quoted))} ${come} after it and ${isAre(others)} left out too.`
  const back = hasGo ? ` Once the rest of the plan is done, you can start ${those} with Go.` : ''
  return `${skipped} ${omitted}${back}`
}

/** Whether a run set a card aside, for whatever reason. */
export const setAsideByRun = (card: Pick<BoardCard, 'blocked'>): boolean =>
  skippedByPerson(card) || card.blocked?.startsWith(SKIPPED) === true
