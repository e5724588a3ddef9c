/** Bringing the work branch's commits to the base once its checks have passed, by a merge or a pull request. */
import type { Promoted, PromoteInfo } from '../../shared/channels/branches'
import { cardsInCommits, promoteGate, promoteText } from '../../shared/git/promote'
import { commitsBetween } from '../git/branchDiff'
import { catchUp } from '../git/catchUp'
import { LandConflict } from '../git/checkouts/errors'
import { lockWorktree } from '../git/checkouts/lock'
import { learnPromoted } from '../git/github/promoted'
import type { BranchPr } from '../git/github/pullRequests'
import { joinNewest } from '../git/joinOrigin'
import { mergeIntoBase, refuseOverEdits } from '../git/mergeIntoBase'
import { localRef } from '../git/names'
import { pushCommit } from '../git/origin'
import { baseRefs, commitOf } from '../git/repository'
import { repoState } from '../git/repoState'
import { forgetPromoteChecks, promoteChecksOf, type PromoteSettings } from './promoteChecks'

/** What a promote would bring, and whether it may run now. */
export const promoteInfo = async (
  folder: string,
  settings: PromoteSettings,
  cards: PromoteInfo['cards'],
): Promise<PromoteInfo> => {
  const state = await repoState(folder, settings.workBranch)
  const work = settings.workBranch || state.current || ''
  const base = state.base ?? 'main'
  const headSha = state.work?.exists ? await commitOf(folder, localRef(work)) : undefined
  if (state.canPr && state.work?.ahead) await learnPromoted(folder, work, base)
  const ahead =
    headSha && state.work?.ahead ? await commitsBetween(folder, await baseRefs(folder, base), headSha) : []
  const commits = ahead.map(({ hash, subject }) => ({ sha: hash, subject }))
  const checksCommand = settings.checks.command.trim()
  const standing = {
    work,
    base,
    ...(headSha && { headSha }),
    checksCommand,
    ...promoteChecksOf(folder, checksCommand),
  }
  return {
    ...standing,
    commits,
    cards: cardsInCommits(cards, commits),
    via: state.canPr ? 'pr' : 'merge',
    gate: promoteGate({ ...standing, ahead: commits.length }),
  }
}

/** What goes to the base is the commit that the gate saw, whatever has landed since. `openPr` gives gh's output. */
export const promote = async (
  folder: string,
  settings: PromoteSettings,
  cards: PromoteInfo['cards'],
  openPr: (pr: BranchPr) => Promise<string>,
  via?: PromoteInfo['via'],
): Promise<Promoted> => {
  const promoted = await lockWorktree(folder, async (): Promise<Promoted> => {
    const info = await promoteInfo(folder, settings, cards)
    const { gate, work, base, headSha } = info
    if (!gate.ok || !headSha) throw new Error(gate.reason)
    const text = promoteText(info)
    if ((via ?? info.via) === 'pr') {
      await pushCommit(folder, headSha, work)
      const said = await openPr({ ...text, base, head: work })
      return { prUrl: said.trim().split('\n').at(-1) ?? '' }
    }
    // Others merge there too, and origin would take the promote only on top of that.
    await refuseOverEdits(folder, base)
    const missed = await joinNewest(folder, base)
    if (missed)
      throw new Error(
        `${base} can't take in what ${missed.base} has, so nothing was promoted.\n${missed.why}`,
      )
    await mergeIntoBase(folder, { work, commit: headSha, base, message: text.title }).catch(
      (error: unknown) => {
        if (!(error instanceof LandConflict)) throw error
        throw new Error(
          `${error.message}\nNothing was merged. Merge ${base} into ${work}, resolve it there, and promote again.`,
          { cause: error },
        )
      },
    )
    forgetPromoteChecks(folder)
    return { merged: true }
  })
  // Otherwise it would be behind by the merge itself.
  if ('merged' in promoted && settings.workBranch)
    await catchUp(folder, settings.workBranch).catch(() => undefined)
  return promoted
}
