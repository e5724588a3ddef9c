/*
 * Brings the base's new commits into a work branch by a merge that GitHub makes itself, while
 * local git fetches both branches, compares them and, after a failure, counts what is missing.
 */
import { messageOf } from '../../../shared/basics/messageOf'
import { followsBase, type MissedNews } from '../../../shared/git/workBranch'
import { tryGit } from '../git'
import { baseRef } from '../names'
import { baseBranch, isAncestor, root } from '../repository'
import { gh } from './gh'
import { fetchBase, homeOf } from './home'

/** The same for a work branch that only changes on GitHub, which merges what is new on the base. Says what couldn't be. */
export const catchUpOnGitHub = async (folder: string, work: string): Promise<readonly MissedNews[]> => {
  if (!followsBase(work)) return []
  const top = await root(folder)
  const base = await baseBranch(top)
  const { host, owner, name, remote, fork } = await homeOf(top)
  if (!base || base === work || fork) return []
  await Promise.all([work, base].map(branch => fetchBase(top, { base: branch, remote })))
  const [into, from] = [work, base].map(branch => baseRef({ base: branch, remote }))
  // When the base's tip is an ancestor of the work branch, there is nothing to merge, so GitHub
  // isn't asked.
  if (!into || !from || (await isAncestor(top, from, into))) return []
  try {
    const merge = [`repos/${owner}/${name}/merges`, '-f', `base=${work}`, '-f', `head=${base}`]
    await gh(top, ['api', '--hostname', host, ...merge])
    await fetchBase(top, { base: work, remote })
    return []
  } catch (error) {
    // Counts the commits that the base has and the work branch lacks: with A-B-C against A-D, that
    // is 2.
    const behind = Number(await tryGit(top, ['rev-list', '--count', from, '--not', into]))
    return [{ base, behind, why: messageOf(error) }]
  }
}
