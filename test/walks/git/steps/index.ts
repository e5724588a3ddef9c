/*
 * Joins what agents, the person and a teammate can do into the one list of steps for a walk.
 */
import type { Step } from '../../core/walk'
import type { Workshop } from '../workshop'
import { AGENT_STEPS } from './agents'
import { CARD_STEPS } from './cards'
import { PERSON_STEPS } from './person'
import { TEAMMATE_STEPS } from './teammate'

export const STEPS: readonly Step<Workshop>[] = [
  ...AGENT_STEPS,
  ...CARD_STEPS,
  ...PERSON_STEPS,
  ...TEAMMATE_STEPS,
]
