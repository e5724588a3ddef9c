/** What a card's checkout has taken in from its base while it was worked on. */
import { tryGit } from '../git'
import { baseRef } from '../names'
import { leftAt } from '../repository'
import { topOf } from './places'
import { type Based, differingPaths } from './work'

type TakenIn = {
  /** The newest commit of the base that the checkout has. */
  readonly to: string
  /** The files that came with it, from the repository's top. One that wasn't there, or isn't any more, has no text. */
  readonly texts: ReadonlyMap<string, { readonly before: string; readonly now: string }>
}

/** Since the checkout stood on a commit, of some files. Nothing where it has the same base as then. */
export const takenInSince = async (
  checkout: Based,
  commit: string,
  paths: readonly string[],
): Promise<TakenIn | undefined> => {
  const top = topOf(checkout)
  const base = baseRef(checkout)
  const [from, to] = [await leftAt(top, base, commit), await leftAt(top, base, 'HEAD')]
  if (from === to) return undefined
  const changed = await differingPaths(top, from, to)
  // With the line ends that a checkout gives them.
  const textAt = (id: string, path: string): Promise<string> =>
    tryGit(top, ['cat-file', '--filters', `${id}:${path}`])
  const texts = paths
    .filter(path => changed.includes(path))
    .map(async path => [path, { before: await textAt(from, path), now: await textAt(to, path) }] as const)
  return { to, texts: new Map(await Promise.all(texts)) }
}
