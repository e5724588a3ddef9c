/** Whether the manager keeps the business moving by itself, and what it remembers of that. */
import type { Office } from '../office'
import type { DriveState, Learning } from './driveState'

export const driveMethods = {
  saveDrive(this: Office, patch: DriveState): void {
    this.state.drive = { ...this.state.drive, ...patch }
    this.persist()
  },

  saveLearning(this: Office, patch: Learning): void {
    this.state.learning = { ...this.state.learning, ...patch }
    this.persist()
  },

  /** Something that the window shows of the drive has changed. */
  driveChanged(this: Office): void {
    this.persist()
    this.emitSnapshot()
  },
}
