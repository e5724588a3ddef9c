import { raise } from '../app/appEvents'
import { recall, storageKey } from '../app/state/local'

/** Holds something once the person finished or skipped a tour. */
export const TOUR_DONE = storageKey('tourDone')

/** Starts the tour; with the flag only if the person never saw it. */
export const startTour = (firstTime = false): void => {
  if (!firstTime || !recall(TOUR_DONE)) raise('app:tour')
}
