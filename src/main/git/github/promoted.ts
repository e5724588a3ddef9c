import { MINUTE } from '../../../shared/basics/durations'
import { git } from '../git'
import { originRef, plainName, promotedRef } from '../names'
import { commitOf, isAncestor, root } from '../repository'
import { ghJson } from './gh'

type Merged = { readonly headRefOid: string; readonly mergeCommit: { readonly oid: string } | null }

/** The base's commit for which GitHub was asked, or until when it isn't asked again. */
const asked = new Map<string, { readonly tip: string; readonly until: number }>()

/**
 * Notes how much of the work branch has reached its base by a pull request. GitHub may have squashed that, and git finds
 * none of the branch's commits there. It is asked once for each commit of the base.
 */
export const learnPromoted = async (folder: string, work: string, base: string): Promise<void> => {
  const top = await root(folder)
  const tip = await commitOf(top, originRef(base))
  const place = `${top}\0${base}\0${work}`
  const before = asked.get(place)
  if (!tip || (before?.tip === tip && Date.now() < before.until)) return
  asked.set(place, { tip, until: Infinity })
  try {
    const args = ['pr', 'list', '--state', 'merged', '--base', plainName(base), '--head', plainName(work)]
    const [latest] = await ghJson<readonly Merged[]>(top, [...args, '--limit', '1'], 'headRefOid,mergeCommit')
    const { headRefOid, mergeCommit } = latest ?? {}
    if (!headRefOid || !mergeCommit || !(await commitOf(top, `${headRefOid}^{commit}`))) return
    // Somebody may have taken it back there.
    const isThere = await isAncestor(top, mergeCommit.oid, tip)
    await git(top, ['update-ref', ...(isThere ? [promotedRef(base), headRefOid] : ['-d', promotedRef(base)])])
  } catch {
    asked.set(place, { tip, until: Date.now() + MINUTE })
  }
}
