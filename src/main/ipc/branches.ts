/** The channels of branches: switching, turning version control on, and promoting the work branch. */
import { ADVANCED_ONLY_NOTICE } from '../../shared/app/view'
import type { BoardCard } from '../../shared/board/board'
import type { PromoteInfo } from '../../shared/channels/branches'
import { omittedText } from '../../shared/git/largeFiles'
import { DEFAULT_WORK_BRANCH } from '../../shared/git/workBranch'
import { folderOf, settingsOf } from '../app/projects/projects'
import { offices } from '../app/state'
import { appView } from '../basics/appView'
import { promote, promoteInfo } from '../checks/promote'
import { runPromoteChecks } from '../checks/promoteChecks'
import { branchDiff, branchFileDiff } from '../git/branchDiff'
import { bringBackEdits, checkoutBranch, createBranch, ensureWorkBranch, switchBranch } from '../git/branches'
import { lockWorktree } from '../git/checkouts/lock'
import { branchInfo, createPrForBranch } from '../git/github/pullRequests'
import { isRepo } from '../git/repository'
import { repoState } from '../git/repoState'
import { turnOnGit } from '../git/turnOn'
import { handle } from './channels'

/**
 * The project's folder and settings are looked up anew at each call, so a handler holds no state
 * of its own. What changes the checkout goes through `lockWorktree`, and works on the folder that
 * the lock hands it.
 */
export const registerBranches = (): void => {
  handle('git:repoState', id => repoState(folderOf(id), settingsOf(id).workBranch))
  handle('git:branchInfo', id => branchInfo(folderOf(id)))
  handle('git:branchDiff', (id, base, head) => branchDiff(folderOf(id), base, head))
  handle('git:branchFileDiff', (id, base, file, head) => branchFileDiff(folderOf(id), base, file, head))

  // A landing has looked at which branch the project's folder is on, and counts on that until it ends.
  handle('git:createBranch', (id, name) => lockWorktree(folderOf(id), folder => createBranch(folder, name)))
  handle('git:switchBranch', (id, name) => lockWorktree(folderOf(id), folder => switchBranch(folder, name)))
  handle('git:checkout', (id, name, keep) =>
    lockWorktree(folderOf(id), folder => checkoutBranch(folder, name, keep)),
  )
  handle('git:bringBackEdits', (id, stash) =>
    lockWorktree(folderOf(id), folder => bringBackEdits(folder, stash)),
  )
  handle('git:ensureWorkBranch', (id, name) => ensureWorkBranch(folderOf(id), name))

  handle('git:turnOn', id => lockWorktree(folderOf(id), folder => turnOn(id, folder)))
  // Answers true only if this very call turned version control on. A folder that already has it
  // gives false, and so does a failure, which goes to the log instead of the caller.
  handle('git:turnOnQuietly', id =>
    lockWorktree(folderOf(id), async folder => {
      try {
        // Asked inside the lock, so that a repository made while this call was waiting is seen.
        if (await isRepo(folder)) return false
        // Awaited here, as a promise merely returned would fail outside the `try`.
        await turnOn(id, folder, { ignoreMedia: true })
        return true
      } catch (error) {
        console.error(`Couldn't turn on version control for ${folder}`, error)
        return false
      }
    }),
  )

  handle('git:promoteInfo', promoteInfoOf)
  // The checks' own result isn't passed on: the window gets the promote info, read again after
  // they ran.
  handle('git:promoteChecks', async id => {
    await runPromoteChecks(folderOf(id), settingsOf(id))
    return promoteInfoOf(id)
  })
  handle('git:promote', (id, via) => {
    // The view is checked before anything else, so a refusal leaves the branches untouched.
    if (appView() === 'simple') throw new Error(ADVANCED_ONLY_NOTICE)
    const folder = folderOf(id)
    // Promoting gets a function for the pull request, already tied to this folder, and decides
    // itself whether to call it.
    return promote(folder, settingsOf(id), cardsOf(id), pr => createPrForBranch(folder, pr), via)
  })
}

/**
 * Turns version control on and makes sure of a work branch. The repository has to come first,
 * since a branch needs one. Answers the text on what was left out, if there is any, which an open
 * office is also told. Both callers hold the folder's lock.
 */
const turnOn = async (
  projectId: string,
  folder: string,
  options?: { readonly ignoreMedia: boolean },
): Promise<string | undefined> => {
  const omitted = omittedText(await turnOnGit(folder, options))
  const office = offices.get(projectId)
  if (omitted) office?.tellTechnical(omitted)
  // A work branch that was chosen before stays. Only an empty choice is filled with the default,
  // and only in an open office.
  if (office && !office.settings.workBranch)
    office.setSettings({ ...office.settings, workBranch: DEFAULT_WORK_BRANCH })
  // The settings are read again, as they may have changed just above. For a project that isn't
  // open nothing was set, and the default steps in here.
  await ensureWorkBranch(folder, settingsOf(projectId).workBranch || DEFAULT_WORK_BRANCH)
  return omitted
}

const promoteInfoOf = (projectId: string): Promise<PromoteInfo> =>
  promoteInfo(folderOf(projectId), settingsOf(projectId), cardsOf(projectId))

/**
 * A project that isn't open has no board at hand, and is treated as one without cards.
 */
const cardsOf = (projectId: string): readonly BoardCard[] => offices.get(projectId)?.board.list ?? []
