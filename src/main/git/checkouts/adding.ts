import { git, WITH_HOOKS } from '../git'
import { isIntact } from './places'

/**
 * Has git make a checkout. When a hook fails afterwards, as one does that looks for a program which isn't installed, git
 * fails too, but the checkout is there.
 */
export const addCheckout = async (folder: string, top: string, what: readonly string[]): Promise<void> => {
  try {
    await git(folder, ['worktree', 'add', ...what], WITH_HOOKS)
  } catch (error) {
    if (!isIntact({ path: top })) throw error
  }
}
