import { useEffect } from 'react'
import { raise } from '../app/appEvents'
import { recall, storageKey } from '../app/state/local'

/** Holds something once the person finished or skipped a tour. */
export const TOUR_DONE = storageKey('tourDone')

export const startTour = (): void => raise('app:tour')

/** How long a project has to show before its tour begins, in milliseconds. */
const TOUR_AFTER = 800

/** The project whose first sight begins a tour. */
let wishedFor: string | undefined

/** Starts the tour once a project shows that is still opening, unless the person saw one. */
export const tourOnceThere = (projectId: string): void => {
  if (!recall(TOUR_DONE)) wishedFor = projectId
}

/** For the page of a project. */
export const useWishedTour = (projectId: string): void =>
  useEffect(() => {
    if (wishedFor !== projectId) return
    const timer = setTimeout(() => {
      wishedFor = undefined
      startTour()
    }, TOUR_AFTER)
    return () => clearTimeout(timer)
  }, [projectId])
