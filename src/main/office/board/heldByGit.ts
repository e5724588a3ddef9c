/**
 * Where a repository tracks the lists, a "git stash" sets them back, and "git stash --all" takes them away elsewhere. It
 * gives them back only while nobody has touched their files; a rebase goes on only then, too. So they are left alone until
 * it has, and the copies outside the folder have what changes meanwhile.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileMark } from '../../files/replaceFile'
import { lastStashOfLists, tracksOwnLists } from '../../git/ownLists'
import type { Office } from '../office'

const LOOK_AGAIN_MS = 1000
/** Enough for a run of all tests. Some stashes are never taken back. */
const MOST_WAIT_MS = 15 * 60_000

export const heldByGitMethods = {
  /** Whether git holds the lists, so that they must stay as it has them; also while it is still being asked. */
  leavesLists(this: Office): boolean {
    const held = heldIn(this.folder)
    if (held !== this.heldByGit) {
      this.heldByGit = held
      this.listsFreeFrom = held === undefined ? 0 : Infinity
      if (held !== undefined) void this.askForLists(held)
    }
    return Date.now() < this.listsFreeFrom
  },

  /** Writes what has waited, but not to a folder that has nothing of the team. */
  writeLists(this: Office): void {
    if (this.isBoardElsewhere()) return
    this.writeBoardSoon()
    if (this.sprints.length) this.writeSprintsSoon()
    void this.writeClaims()
  },

  async askForLists(this: Office, held: string): Promise<void> {
    const look = (): void => {
      if (this.leavesLists()) return this.setTimer('git', LOOK_AGAIN_MS, look)
      this.writeLists()
    }
    // The person may take hours over a rebase's conflict, and until its end nobody can commit the lists anywhere else.
    const isMoving = isRebasing(this.folder) && (await tracksOwnLists(this.folder))
    const stashedAt = await lastStashOfLists(this.folder)
    // Whoever stashed the whole team takes it back.
    const isWhole = stashedAt > 0 && this.isTeamElsewhere()
    const freeFrom = isMoving || isWhole ? Infinity : stashedAt + MOST_WAIT_MS
    if (this.disposed) return
    // It may have given them back meanwhile, and what changed until then is yet to be written.
    if (held === this.heldByGit) this.listsFreeFrom = freeFrom
    look()
  },
}

/** Tells one state of what git may hold from every other; nothing when there is neither a stash nor a rebase. */
const heldIn = (folder: string): string | undefined => {
  const stash = fileMark(join(folder, '.git', 'refs', 'stash'))
  return isRebasing(folder) ? `rebase ${stash}` : stash
}

const isRebasing = (folder: string): boolean =>
  ['rebase-merge', 'rebase-apply'].some(name => existsSync(join(folder, '.git', name)))
