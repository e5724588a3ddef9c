/** Why a run set a card aside, where that asks nothing of the person. The card keeps it as its `blocked`. */
import { quoted } from '../../basics/words'
import type { BoardCard } from '../../board/board'

export const SKIPPED_BY_YOU = 'Skipped by you.'

const SKIPPED = 'Skipped: '
const NEEDS = `${SKIPPED}needs `

/** Of a card that went with the one it needs. */
export const skippedWith = (title: string): string => NEEDS + quoted(title)

export const wasSkipped = ({ blocked = '' }: Pick<BoardCard, 'blocked'>): boolean =>
  blocked === SKIPPED_BY_YOU || blocked.startsWith(NEEDS)

/** Whether a run set a card aside, for whatever reason. */
export const setAsideByRun = ({ blocked = '' }: Pick<BoardCard, 'blocked'>): boolean =>
  blocked === SKIPPED_BY_YOU || blocked.startsWith(SKIPPED)
