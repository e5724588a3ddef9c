import { dayOfYear } from '../../../shared/basics/clock'
import { localDay, today } from '../../../shared/basics/localDay'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { clockTime } from '../../ui/format'

/** The time of day, or the date when that isn't today's. */
export const when = (at: Timestamp, day = today()): string =>
  localDay(at) === day ? clockTime(at) : dayOfYear(at)
