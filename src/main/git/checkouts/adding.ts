import { messageOf } from '../../../shared/basics/messageOf'
import { plural } from '../../../shared/basics/words'
import { git, WITH_HOOKS } from '../git'
import { isIntact } from './places'

/**
 * Has git make a checkout. When a hook fails afterwards, as one does that looks for a program which isn't installed, git
 * fails too, but the checkout is there.
 */
export const addCheckout = async (folder: string, top: string, what: readonly string[]): Promise<void> => {
  try {
    await git(folder, ['worktree', 'add', '--quiet', ...what], WITH_HOOKS)
  } catch (error) {
    if (isIntact({ path: top })) return
    throw unwritten(messageOf(error)) ?? error
  }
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
