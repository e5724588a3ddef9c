/** Which places have a screen of their own in each view. */
import type { View } from '../../../shared/app/view'
import type { Place } from './places'

type Screens = Readonly<Partial<Record<Place, unknown>>>

const IN_BOTH: Screens = {
  chat: true,
  agents: true,
  docs: true,
  notes: true,
  changelog: true,
  team: true,
}

const SCREENS: Readonly<Record<View, Screens>> = {
  simple: { ...IN_BOTH, home: true, board: true, checker: true, tools: true },
  developer: { ...IN_BOTH, board: true, autopilot: true },
}

/**
 * A place that the view's record leaves out reads as undefined and so gives false: "home" in the
 * developer view does, and placeShown then falls back to "chat".
 */
export const hasScreen = (view: View, place: Place): boolean => Boolean(SCREENS[view][place])
