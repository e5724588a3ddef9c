/** Which places have a screen of their own in each view. */
import type { View } from '../../shared/app/view'
import { AgentsView, CheckerView, DocumentsView, NotesView, TeamChatView, ToolsView } from '../pending'
import type { Place } from './places'

type Screens = Readonly<Partial<Record<Place, unknown>>>

/**
 * The values are only tested for being truthy, so a component and a plain true count the same in
 * hasScreen. Entries here hold for both views; home, checker and tools are added for simple alone,
 * autopilot for developer alone.
 */
const IN_BOTH: Screens = {
  chat: true,
  agents: AgentsView,
  docs: DocumentsView,
  notes: NotesView,
  changelog: true,
  team: TeamChatView,
}

const SCREENS: Readonly<Record<View, Screens>> = {
  simple: { ...IN_BOTH, home: true, board: true, checker: CheckerView, tools: ToolsView },
  developer: { ...IN_BOTH, board: true, autopilot: true },
}

export const hasScreen = (view: View, place: Place): boolean => Boolean(SCREENS[view][place])
