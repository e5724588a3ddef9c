/** A card's checkout, its review and its way onto the work branch. What git is asked stands in `src/main/git`. */
import type { Room } from '../methods'
import { reviewersMethods } from './reviewers'
import { taskFolderMethods } from './taskFolder'

class LandingFields {
  /** The cards that land now, and those of them to land once more after that. */
  readonly landing = new Set<string>()
  readonly landAgain = new Set<string>()
  /** Draws the number by which a job gets a spot check. */
  spotCheck = Math.random
}

export const landingRoom = {
  methods: [taskFolderMethods, reviewersMethods],
  fields: () => new LandingFields(),
} as const satisfies Room
