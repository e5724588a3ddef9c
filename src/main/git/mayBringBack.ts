/** Whether a folder that is gone from a checkout is only away. */
import { git, gitAgrees, gitEntries, tryGit } from './git'
import { literal } from './names'

/** Whether a stash or a branch has it, and git would refuse to bring it back over new files. */
export const mayBringBack = async (folder: string, path: string): Promise<boolean> => {
  // Git itself takes no file away that it goes on with, and writes over it.
  if ((await gitEntries(folder, ['ls-files', '-z', '--', literal(path)])).length) return false
  // A stash also has all that it left as it was.
  const adding = ['log', '--walk-reflogs', '--first-parent', '-m', '--diff-filter=A', '--format=%H']
  if (await tryGit(folder, [...adding, 'refs/stash', '--', literal(path)])) return true
  // What wasn't tracked is in a commit of its own.
  const stashes = (await tryGit(folder, ['stash', 'list', '--format=%H^3'])).split('\n').filter(Boolean)
  if (await isInAny(folder, path, stashes)) return true
  // A switch writes over ignored files.
  if (await gitAgrees(folder, ['check-ignore', '--quiet', path])) return false
  const branches = await git(folder, ['for-each-ref', '--format=%(objectname)', 'refs/heads', 'refs/remotes'])
  return await isInAny(folder, path, branches.split('\n').filter(Boolean))
}

const isInAny = async (folder: string, path: string, commits: readonly string[]): Promise<boolean> => {
  if (!commits.length) return false
  const input = commits.map(commit => `${commit}:./${path}\n`).join('')
  return / tree \d+$/m.test(await git(folder, ['cat-file', '--batch-check'], { input }))
}
