/**
 * What the manager does without being asked, in the Focused view. Nothing here decides what is the owner's to decide,
 * and nothing runs a turn; it asks the queue.
 */
import type { Room } from '../methods'
import { businessMethods } from './business'
import { driveMethods } from './drive'
import { teamIdeasMethods } from './teamIdeas'

export const driveRoom = {
  methods: [businessMethods, driveMethods, teamIdeasMethods],
} as const satisfies Room
