/**
 * What the manager does without being asked, in the Focused view. Nothing here decides what is the owner's to decide,
 * and nothing runs a turn; it asks the queue.
 */
import type { Room } from '../methods'
import { allowanceMethods } from './allowance'
import { businessMethods } from './business'
import { driveMethods } from './drive'
import { followOnsMethods } from './followOns'
import { lessonsMethods } from './lessons'
import { lookBackMethods } from './lookBack'
import { managerFirstMethods } from './managerFirst'
import { routinesMethods } from './routines'
import { teamIdeasMethods } from './teamIdeas'
import { trustMethods } from './trust'
import { weekMethods } from './week'

class DriveFields {
  /** A look-back is on its way, and whether the owner waits for it. */
  lookingBack: { readonly asked: boolean } | undefined
  /** The titles of the standing jobs that came due and wait until their start can be saved. */
  unsavedStarts: readonly string[] = []
}

export const driveRoom = {
  methods: [
    allowanceMethods,
    businessMethods,
    driveMethods,
    followOnsMethods,
    lessonsMethods,
    lookBackMethods,
    managerFirstMethods,
    routinesMethods,
    teamIdeasMethods,
    trustMethods,
    weekMethods,
  ],
  fields: () => new DriveFields(),
} as const satisfies Room
