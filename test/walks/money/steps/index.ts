/*
 * Spreads six lists of steps for the same shop into one flat, read-only list, with turns first and
 * trouble last.
 */
import type { Step } from '../../core/walk'
import type { Shop } from '../shop'
import { BOARD_STEPS } from './board'
import { BUTTON_STEPS } from './buttons'
import { RUN_STEPS } from './runs'
import { TROUBLE_STEPS } from './trouble'
import { TURN_STEPS } from './turns'
import { WEEK_STEPS } from './week'

export const STEPS: readonly Step<Shop>[] = [
  ...TURN_STEPS,
  ...BOARD_STEPS,
  ...BUTTON_STEPS,
  ...RUN_STEPS,
  ...WEEK_STEPS,
  ...TROUBLE_STEPS,
]
