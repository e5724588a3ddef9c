/** How a handoff gets from one person's copy of a project to another's. */
import type { Handoff } from '../../shared/agents/handoffs'
import { repositoryOf } from '../files/gitSettings'
import { handoffPath } from '../files/project/handoffFiles'
import { switchBranch } from './branches'
import { lockIndex, lockWorktree } from './checkouts/lock'
import { git, gitCommitting, tryGit } from './git'
import { literal, plainName } from './names'
import { gitFetch, gitPush } from './remote'
import { currentBranch, root } from './repository'

/** The person's name, as their teammates know it from git. */
export const gitUser = (folder: string): Promise<string> =>
  repositoryOf(folder) ? askName(folder) : (nameElsewhere ??= askName(folder))

/** Git gives the same everywhere outside a repository, so all projects there ask once. */
let nameElsewhere: Promise<string> | undefined

const askName = async (folder: string): Promise<string> =>
  (await tryGit(folder, ['config', 'user.name'])).trim() || process.env.USER || 'me'

/** Commits the handoff's file alone, whatever else is staged, and pushes. */
export const shareHandoff = async (folder: string, { id, agentName, title }: Handoff): Promise<void> => {
  const file = literal(handoffPath(id))
  await lockIndex(folder, async () => {
    await git(folder, ['add', '--', file])
    await gitCommitting(folder, ['commit', '-m', `Hand off ${agentName}: ${title}`, '--', file])
  })
  await gitPush(folder)
}

/** Puts the project on a branch that a teammate's file names, so it may be anything but a branch's name. */
export const switchToBranch = async (folder: string, branch: string): Promise<void> => {
  const top = await root(folder)
  if ((await currentBranch(top)) === branch) return
  // Git accepts "@{-1}" too, and then answers with the branch that it stands for.
  if ((await tryGit(top, ['check-ref-format', '--branch', plainName(branch)])).trim() !== branch) {
    throw new Error(`“${branch}” isn't a valid branch name.`)
  }
  await gitFetch(top)
  // A landing counts on the branch that it found here.
  await lockWorktree(folder, () => switchBranch(folder, branch))
}
