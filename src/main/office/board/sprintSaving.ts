/** Keeping the sprints, whose file lies in the project's folder like the board's. */
import { existsSync } from 'node:fs'
import { sprintList, writeSprints } from '../../files/project/sprintsFile'
import { saveTextSoon, saving } from '../../files/store'
import type { Office } from '../office'

const TRY_AFTER_MS = 100

export const sprintSavingMethods = {
  /** Shows the sprints and writes them: now, or else when their file can take them. */
  writeSprints(this: Office): void {
    const { folder, disposed } = this
    if (disposed) return
    const mustWait =
      saving(sprintList.path(folder)) || !existsSync(folder) || sprintList.isHalfWritten(folder)
    try {
      if (mustWait) this.writeSprintsSoon()
      else this.sprints = writeSprints(folder, this.sprints)
    } catch {
      this.writeSprintsSoon() // That tells the person, should it fail too.
    }
    this.emit({ type: 'sprints', sprints: this.sprints, startedHere: this.state.startedSprints })
  },

  writeSprintsSoon(this: Office): void {
    const { folder } = this
    const write = (): Uint8Array => {
      if (!existsSync(folder)) throw new Error("the project's folder is gone")
      if (sprintList.changedOutside(folder) && !sprintList.isHalfWritten(folder)) {
        this.sprints = sprintList.merge(folder, this.sprints)
        this.emit({ type: 'sprints', sprints: this.sprints })
      }
      return sprintList.content(folder, this.sprints)
    }
    const isUntouched = (): boolean => {
      const changed = sprintList.changedOutside(folder)
      if (changed) this.writeSprintsSoon()
      return !changed
    }
    saveTextSoon(sprintList.path(folder), write, TRY_AFTER_MS, {
      mayReplace: isUntouched,
      onFailure: reason => this.tellUnsaved('The sprints', reason),
    })
  },
}
