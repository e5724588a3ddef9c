/** What an office remembers, and how the window learns of it. Nothing here decides what agents do. */
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { Replaced } from '../../files/project/ownTexts'
import type { Room } from '../methods'
import { atStakeMethods } from './atStake'
import { chatMethods } from './chat'
import { lookupMethods } from './lookups'
import { openingMethods } from './opening'
import { savingMethods } from './saving'
import { settingsMethods } from './settings'
import { snapshotMethods } from './snapshot'
import { thrownTextsMethods } from './thrownTexts'
import { turnChangesMethods } from './turnChanges'
import { turnEditsMethods } from './turnEdits'
import { undoMethods } from './undo'
import { WrittenFields } from './writtenFields'

class StateFields {
  /** The changelog's entries of each card, as far as `changelogFor` has looked. */
  readonly changelogIndex = { entries: 0, byCard: new Map<string, ChangelogEntry[]>() }
  /** Goes up with every change of the settings. */
  settingsRev = 0
  /** The settings' file as it was when it was last taken in. */
  settingsMark: string | undefined
  /** While a change of the settings couldn't be saved: what they were before it. */
  lastSavedSettings: ProjectSettings | undefined
  /** The last save that had to succeed at once didn't; the person knows. */
  saveFailed = false
  /** The steps that `soonOnce` is about to run. */
  readonly due = new Set<string>()
  /** While the texts are looked at, and what is lost of them is written back: its end. */
  textsLook: Promise<void> | undefined
  /** What that look has found lost, until git has said whether it comes back. */
  lostTexts: readonly Replaced[] = []
  /** The snapshot as it was last written. */
  readonly writtenSnapshot = new WrittenFields()
  readonly writtenChats = new WrittenFields()
}

export const stateRoom = {
  methods: [
    atStakeMethods,
    chatMethods,
    lookupMethods,
    openingMethods,
    savingMethods,
    settingsMethods,
    snapshotMethods,
    thrownTextsMethods,
    turnChangesMethods,
    turnEditsMethods,
    undoMethods,
  ],
  fields: () => new StateFields(),
} as const satisfies Room
