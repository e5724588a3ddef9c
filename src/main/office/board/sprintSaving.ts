/** Keeping the sprints, whose file lies in the project's folder like the board's. */
import { type Sprint, stillClosed } from '../../../shared/planning/sprints'
import { besideState } from '../../files/dataDir'
import { sprintList, writeSprints } from '../../files/project/sprintsFile'
import { listFileContent } from '../../files/recordJson'
import { saveTextSoon, saving, writeTextSoon } from '../../files/store'
import { broughtBy } from '../../files/versions'
import type { Office } from '../office'

const TRY_AFTER_MS = 100

export const sprintSavingMethods = {
  /** Takes in what a pull, an editor or a sync changed. A file that is gone or can't be read takes no sprint away. */
  takeInSprints(this: Office): void {
    const isBack = this.sprints.length > 0 && sprintList.wasEmpty(this.folder)
    const found = isBack ? sprintList.read(this.folder) : sprintList.joined(this.folder, this.sprints)
    if (!found) {
      // Like the board, they aren't written to a branch that has nothing of the team.
      if (this.sprints.length && !this.isTeamElsewhere()) this.writeSprintsSoon()
      return
    }
    this.sprints = this.withClosed(broughtBy(found, this.sprints, isBack || this.isShared()))
    const hasNews = this.sprints.some(sprintList.isNewsTo(this.folder))
    if (isBack || hasNews || sprintList.hasConflict(this.folder)) this.writeSprintsSoon()
    this.emit({ type: 'sprints', sprints: this.sprints })
  },

  /** The sprints at opening. Those that the folder has lost since are in the copy. */
  openSprints(this: Office): readonly Sprint[] {
    const copy = sprintList.listIn(this.sprintsCopy()) ?? []
    const found = sprintList.read(this.folder)
    if (!found) return this.withClosed(copy)
    const stays = sprintList.mayBeGits(this.folder) || this.isShared() || sprintList.isNewsTo(this.folder)
    return this.withClosed(broughtBy(found, copy, stays))
  },

  sprintsCopy(this: Office): string {
    return besideState(this.stateFile, '.sprints.json')
  },

  /** Keeps a copy of the sprints outside the project's folder, but never of none. */
  keepGoodSprints(this: Office): void {
    if (this.sprints.length) void writeTextSoon(this.sprintsCopy(), listFileContent('sprints', this.sprints))
  },

  /**
   * The sprints of a file, which git may have set back to an older state, or brought from a computer that hadn't heard
   * yet. One that was closed here stays so, or it would start cards again.
   */
  withClosed(this: Office, found: readonly Sprint[]): readonly Sprint[] {
    const { closedSprints } = this.state
    return found.map(sprint => {
      const { id, status, updatedAt = 0 } = sprint
      const closedAt = closedSprints.get(id)
      if (!closedAt || status === 'closed') return sprint
      const seen = this.sprintSeen.get(id)
      if (seen?.status !== 'closed') return { ...sprint, status: 'closed', closedAt }
      return updatedAt > (seen.updatedAt ?? 0) ? stillClosed(sprint, seen) : seen
    })
  },

  /** Shows the sprints and writes them: now, or else when their file can take them. */
  writeSprints(this: Office): void {
    const { folder, disposed } = this
    if (disposed) return
    const mustWait =
      this.leavesLists() ||
      saving(sprintList.path(folder)) ||
      !this.hasFolder() ||
      sprintList.isHalfWritten(folder)
    try {
      if (mustWait) this.writeSprintsSoon()
      else this.sprints = this.withClosed(writeSprints(folder, this.sprints))
    } catch {
      this.writeSprintsSoon() // That tells the person, should it fail too.
    }
    this.keepGoodSprints()
    this.emit({ type: 'sprints', sprints: this.sprints, startedHere: this.state.startedSprints })
  },

  writeSprintsSoon(this: Office): void {
    const { folder } = this
    const mustLeave = (): boolean => this.leavesLists() && !sprintList.hasConflict(folder)
    if (mustLeave()) return
    const write = (): Uint8Array => {
      if (!this.hasFolder()) throw new Error("the project's folder is gone")
      if (sprintList.changedOutside(folder) && !sprintList.isHalfWritten(folder)) {
        this.sprints = this.withClosed(sprintList.merge(folder, this.sprints))
        this.emit({ type: 'sprints', sprints: this.sprints })
      }
      return sprintList.content(folder, this.sprints)
    }
    const isUntouched = (): boolean => {
      const changed = sprintList.changedOutside(folder) || mustLeave()
      if (changed) this.writeSprintsSoon()
      return !changed
    }
    saveTextSoon(sprintList.path(folder), write, TRY_AFTER_MS, {
      mayReplace: isUntouched,
      onFailure: reason => this.tellUnsaved('The sprints', reason),
    })
  },
}
