/**
 * A "git stash" sets the lists back where the repository tracks them, and gives them back only while nobody has touched
 * their files. So those are left alone until then; the copies outside the folder have what changes meanwhile.
 */
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { boardPath } from '../../files/project/boardFile'
import { fileMark } from '../../files/replaceFile'
import type { Office } from '../office'

const LOOK_AGAIN_MS = 1000
/** Git first notes the stash, and then sets the files back one by one. */
const SETTING_BACK_MS = 10_000
/** Enough for a run of all tests. Some stashes are never taken back. */
const MOST_WAIT_MS = 15 * 60_000

export const stashedMethods = {
  /** Leaves the lists alone when the board's file is as a stash left it that was just made. Gives whether it is. */
  noticeStash(this: Office): boolean {
    const stash = fileMark(stashOf(this))
    const [stashedAt, changedAt] = [stashOf(this), boardPath(this.folder)].map(changeOf)
    const sinceMs = (changedAt ?? NaN) - (stashedAt ?? NaN)
    this.awaitsStash = stash !== undefined && sinceMs >= 0 && sinceMs < SETTING_BACK_MS
    if (!this.awaitsStash) return false
    const until = Date.now() + MOST_WAIT_MS
    const look = (): void => {
      if (fileMark(stashOf(this)) === stash && Date.now() < until)
        return this.setTimer('stash', LOOK_AGAIN_MS, look)
      this.awaitsStash = false
      this.writeBoardSoon()
      if (this.sprints.length) this.writeSprintsSoon()
      void this.writeClaims()
    }
    this.setTimer('stash', LOOK_AGAIN_MS, look)
    return true
  },
}

const stashOf = ({ folder }: Office): string => join(folder, '.git', 'refs', 'stash')

const changeOf = (file: string): number | undefined =>
  existsSync(file) ? statSync(file, { throwIfNoEntry: false })?.mtimeMs : undefined
