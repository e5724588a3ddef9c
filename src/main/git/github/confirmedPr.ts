import { currentBranch } from '../repository'
import { ghJson } from './gh'

const MOVED = 'The folder is on another branch now.'

type Numbered = { readonly number: number; readonly url: string }

/** The checked-out branch's pull request, as long as it is the one that the person saw and said yes to. */
export const confirmedPr = async <Pr extends Numbered>(
  top: string,
  number: number,
  fields: string,
): Promise<Pr> => {
  const pr = await ghJson<Pr>(top, ['pr', 'view'], `number,${fields}`).catch((error: unknown) => {
    if (/no pull requests found/i.test(String(error))) return undefined
    throw error
  })
  if (pr?.number !== number) throw new Error(MOVED)
  return pr
}

/** Fails unless the branch that the person saw is still the one that is checked out. */
export const confirmBranch = async (top: string, branch: string): Promise<void> => {
  if ((await currentBranch(top)) !== branch) throw new Error(MOVED)
}
