import type { CardInput } from '../board/board'

/** What begins the text of every stop. By it, the cards that one parked are known from those over their own budget. */
export const PAUSED = 'Paused: '

/** Whether a card waits for a budget that holds back all work. */
export const isStopPark = (park: Pick<CardInput, 'reason' | 'question'> | undefined): boolean =>
  park?.reason === 'budget' && park.question.startsWith(PAUSED)
