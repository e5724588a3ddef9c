import type { Snapshot } from '../../src/shared/channels/officeEvents'
import { emptyOffice } from '../../src/window/app/state/officeState'

/** The snapshot of a new project in which nothing has happened yet. */
export const emptySnapshot: Snapshot = {
  ...emptyOffice,
  projectId: 'p',
  taskInbox: [],
  startedHere: [],
  autopilotAskOnly: false,
  changelog: [],
  changelogCount: 0,
  git: true,
  areas: [],
  suggestions: [],
  rhythmRuns: [],
  businessLessons: [],
  modelTable: [],
  settingsRev: 1,
}
