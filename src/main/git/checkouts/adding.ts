import { stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../../shared/basics/messageOf'
import { plural } from '../../../shared/basics/words'
import { git, gitAgrees, WITH_HOOKS } from '../git'
import { gitDirOf, isIntact } from './places'

/**
 * Has git make a checkout. When a hook fails afterwards, as one does that looks for a program which isn't installed, git
 * fails too, but the checkout is there.
 */
export const addCheckout = async (folder: string, top: string, what: readonly string[]): Promise<void> => {
  try {
    await git(folder, ['worktree', 'add', '--quiet', ...what], WITH_HOOKS)
  } catch (error) {
    if (!isIntact({ path: top })) throw unwritten(messageOf(error)) ?? error
  }
  // It is there, whatever becomes of this.
  await keepAsWritten(top).catch(() => undefined)
}

/**
 * Git takes a file for changed that is stored with other line ends than .gitattributes asks for. It notices as soon as it
 * compares contents, which it does for what was written in the same second as the index: in a new checkout mostly all. A
 * commit would take these files along, and git would neither merge nor rebase over them. So the index gets a later time.
 */
const keepAsWritten = async (top: string): Promise<void> => {
  const gitDir = gitDirOf(top)
  if (!gitDir || (await gitAgrees(top, ['diff-files', '--quiet', '--ignore-submodules']))) return
  const index = join(gitDir, 'index')
  const nextSecond = Math.floor((await stat(index)).mtimeMs / 1000) + 1
  // Before that, git would miss a change that leaves a file's size as it was.
  await wait(Math.max(0, nextSecond * 1000 - Date.now()))
  await utimes(index, nextSecond, nextSecond)
}

/** Git names each file that it couldn't write, which may be thousands, and seldom says why. */
const unwritten = (said: string): Error | undefined => {
  const [first, ...more] = Array.from(
    said.matchAll(/^error: unable to (?:write|create) file (.+)$/gm),
    ([, file]) => file,
  )
  if (first === undefined) return undefined
  const why = first.includes(': ') ? '' : ' The disk may be full.'
  return new Error(`Git couldn't write ${plural(more.length + 1, 'file')}, such as ${first}.${why}`)
}
