/** The places of a project: what its main area can show, each under the id by which it is remembered. */
import type { View } from '../../../shared/app/view'
import type { OfficeState } from '../state/officeState'

const PLACES = [
  'home',
  'chat',
  'board',
  'autopilot',
  'agents',
  'docs',
  'notes',
  'changelog',
  'team',
  'checker',
  'tools',
] as const

export type Place = (typeof PLACES)[number]

type Circumstances = {
  readonly view: View
  /** Nothing has happened in the project yet. */
  readonly isNew: boolean
  readonly hasScreen: (place: Place) => boolean
}

/** The place a project shows, given the one remembered for it. One without a screen gives way to the chat. */
export const placeShown = (saved: string | undefined, { view, isNew, hasScreen }: Circumstances): Place => {
  const wanted = saved ?? (isNew ? 'home' : 'chat')
  // The Focused view shows on its home how Autopilot does.
  const place = view === 'simple' && wanted === 'autopilot' ? 'home' : wanted
  return PLACES.find(known => known === place && hasScreen(known)) ?? 'chat'
}

/** Whether nothing has happened in a project yet. */
export const isNewProject = ({ board, tasks, messages }: OfficeState): boolean =>
  !board.length && !tasks.length && Object.values(messages).every(chat => !chat.length)
