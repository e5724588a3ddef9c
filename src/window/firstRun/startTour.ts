import { raise } from '../app/appEvents'
import { recall, storageKey } from '../app/state/local'

/** Holds something once the person finished or skipped a tour. */
export const TOUR_DONE = storageKey('tourDone')

export const startTour = (): void => raise('app:tour')

/** How long a project has to show before the tour begins, in milliseconds. */
const TOUR_AFTER = 800

/** Starts the tour of a project that is just opening, however long that takes, unless the person saw one. */
export const startFirstTour = (): void => {
  if (recall(TOUR_DONE)) return
  const timer = setInterval(() => {
    if (!document.querySelector('[data-tour=composer]')) return
    clearInterval(timer)
    startTour()
  }, TOUR_AFTER)
}
