/** Why a run set a card aside, where that asks nothing of the person. The card keeps it as its `blocked`. */
import { quoted } from '../../basics/words'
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

export const wasSkipped = ({ blocked = '' }: Pick<BoardCard, 'blocked'>): boolean =>
  BY_PERSON.test(blocked) || blocked.startsWith(NEEDS)

/** Whether a run set a card aside, for whatever reason. */
export const setAsideByRun = ({ blocked = '' }: Pick<BoardCard, 'blocked'>): boolean =>
  BY_PERSON.test(blocked) || blocked.startsWith(SKIPPED)
