/** The ways from any screen to a card, and from a card to somewhere else. They only ask; the frame shows it. */
import type { AppEvents } from '../app/appEvents'
import { raise } from '../app/appEvents'

export const OPEN_CARD_EVENT = 'app:open-card'
export const CARD_SHOWN_EVENT = 'app:card-shown'
export const TALK_TO_LEAD_EVENT = 'app:talk-to-lead'
export const SEE_SITE_EVENT = 'app:see-site'

/** Shows a card over the current page. With the ids of the list that it is from, the arrows step through those. */
export const openCard = (cardId: string, projectId?: string, sequence?: readonly string[]): void =>
  raise(OPEN_CARD_EVENT, { cardId, projectId, sequence })

/** Shows the open project's board, at a sprint or a card. */
export const openBoard = (at: AppEvents['app:open-board'] = {}): void => raise('app:open-board', at)

export const seeSite = (url: string): void => raise(SEE_SITE_EVENT, url)
