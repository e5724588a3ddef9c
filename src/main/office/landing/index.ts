/** A card's checkout, its review and its way onto the work branch. What git is asked stands in `src/main/git`. */
import type { Room } from '../methods'
import { taskFolderMethods } from './taskFolder'

class LandingFields {
  /** The cards that land now, and those of them to land once more after that. */
  readonly landing = new Set<string>()
  readonly landAgain = new Set<string>()
}

export const landingRoom = {
  methods: [taskFolderMethods],
  fields: () => new LandingFields(),
} as const satisfies Room
