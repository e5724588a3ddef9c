/** Small questions about the repository that a folder is in. */
import { unique } from '../../shared/basics/lists'
import { repositoryOf } from '../files/gitSettings'
import { ClosedToGit, git, gitEntries, gitAgrees, tryGit } from './git'
import { localRef, originRef, plainName, promotedRef } from './names'
import { plainCommit, plainHead, surelyLacks } from './plainHead'

/**
 * The top of the repository that a folder is in, and the way down to it, as `root` and `pathFromRoot` give them; nothing
 * outside a repository. It fails for one that git won't touch because somebody else owns the folder, or the person
 * doesn't trust it: the message says what helps.
 */
export const placeInRepo = async (
  folder: string,
): Promise<{ readonly top: string; readonly below: string } | undefined> => {
  if (!repositoryOf(folder)) return undefined
  try {
    const said = await git(folder, ['rev-parse', '--show-prefix', '--show-toplevel'])
    // A folder's name may have line ends, too. The way down ends in a slash.
    const [, below = '', top = ''] = /^(|.*?\/)\r?\n(.*)$/s.exec(withoutLineEnd(said)) ?? []
    return { top, below }
  } catch (error) {
    if (error instanceof ClosedToGit || /dubious ownership|unsafe repository/.test(String(error))) throw error
    return undefined
  }
}

export const isRepo = async (folder: string): Promise<boolean> => Boolean(await placeInRepo(folder))

/** Fails, and says so, where git isn't installed: then no folder seems to be in a repository. */
export const needGit = async (folder: string): Promise<void> => {
  await git(folder, ['--version'])
}

/** The repository's top. It fails outside a repository. */
export const root = async (folder: string): Promise<string> =>
  withoutLineEnd(await git(folder, ['rev-parse', '--show-toplevel']))

/** The way from the repository's top down to a folder: "apps/shop/", and empty for the top itself. */
export const pathFromRoot = async (folder: string): Promise<string> =>
  withoutLineEnd(await git(folder, ['rev-parse', '--show-prefix']))

/**
 * The files in a folder that git knows or would take, or those in some of its places. One in a merge conflict is
 * listed more than once.
 */
export const projectFilesOf = async (
  folder: string,
  places: readonly string[] = [],
): Promise<readonly string[]> =>
  unique(
    await gitEntries(folder, [
      'ls-files',
      '-z',
      '--cached',
      '--others',
      '--exclude-standard',
      '--',
      ...places,
    ]),
  )

/** What git ignores in a folder. A folder that it ignores whole is one entry, which ends in "/". */
export const ignoredIn = (folder: string): Promise<readonly string[]> =>
  gitEntries(folder, ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory'])

/** The commit that a ref names, if there is such a ref. */
export const commitOf = async (folder: string, ref: string): Promise<string | undefined> => {
  const known = await plainCommit(folder, ref)
  if (known || (await surelyLacks(folder, ref))) return known
  return (await tryGit(folder, ['rev-parse', '--verify', '-q', plainName(ref)])).trim() || undefined
}

export const hasHead = async (folder: string): Promise<boolean> => Boolean(await commitOf(folder, 'HEAD'))

export const hasBranch = async (folder: string, branch: string): Promise<boolean> =>
  Boolean(await commitOf(folder, localRef(branch)))

/** The branch that is checked out; nothing when HEAD is detached. */
export const currentBranch = async (folder: string): Promise<string | undefined> =>
  (await plainHead(folder)).branch ??
  // Git's own short form is "heads/dev" when a tag has the same name.
  /^refs\/heads\/(.+)/.exec(await tryGit(folder, ['symbolic-ref', '-q', 'HEAD']))?.[1]

/** Whether git is in the middle of a merge, or of one commit that it brings from elsewhere or takes back. */
export const isMerging = async (folder: string): Promise<boolean> => {
  const begun = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'].map(ref => commitOf(folder, ref))
  return (await Promise.all(begun)).some(Boolean)
}

export const localBranches = async (folder: string): Promise<readonly string[]> =>
  (await tryGit(folder, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads']))
    .split('\n')
    .filter(Boolean)

/**
 * What origin calls its default, or else "main", "master" or what the person has new repositories begin with, where the
 * local branches have one.
 */
export const baseBranch = async (folder: string, locals?: readonly string[]): Promise<string | undefined> => {
  const head = 'refs/remotes/origin/HEAD'
  // Unlike "symbolic-ref", git's list leaves out a default that origin has renamed since.
  const named = (await surelyLacks(folder, head))
    ? ''
    : await tryGit(folder, ['for-each-ref', '--format=%(symref)', head])
  const ofOrigin = /^refs\/remotes\/origin\/(.+)/.exec(named)?.[1]
  if (ofOrigin) return ofOrigin
  for (const usual of ['main', 'master']) {
    if (locals ? locals.includes(usual) : await hasBranch(folder, usual)) return usual
  }
  const branches = locals ?? (await localBranches(folder))
  if (!branches.length) return undefined
  const own = (await tryGit(folder, ['config', 'init.defaultBranch'])).trim()
  return branches.includes(own) ? own : undefined
}

/**
 * The base as it is here and as origin has it, as far as there is either: each may have what the other lacks. What has
 * reached it by a squash is the third.
 */
export const baseRefs = async (folder: string, base: string): Promise<readonly string[]> => {
  const refs = [localRef(base), originRef(base), promotedRef(base)]
  const commits = await Promise.all(refs.map(ref => commitOf(folder, ref)))
  return refs.filter((_, at) => commits[at])
}

export const originUrl = async (folder: string): Promise<string | undefined> =>
  (await tryGit(folder, ['remote', 'get-url', 'origin'])).trim() || undefined

/** Whether all of one ref's history is in another's. It fails when git can't tell. */
export const isAncestor = async (folder: string, ref: string, of: string): Promise<boolean> =>
  gitAgrees(folder, ['merge-base', '--is-ancestor', plainName(ref), plainName(of)])

/** The two refs between which a branch's changes are shown. The checked-out one is held against origin's base. */
export const comparedRefs = async (
  folder: string,
  base: string,
  head: string | undefined,
): Promise<{ readonly from: string; readonly to: string }> => {
  const isCheckedOut = !head || head === 'HEAD'
  const ofOrigin = isCheckedOut && (await commitOf(folder, originRef(base)))
  const [from, to] = await Promise.all([
    ofOrigin ? originRef(base) : refOf(folder, base),
    isCheckedOut ? 'HEAD' : refOf(folder, head),
  ])
  return { from, to }
}

/** The commit at which one ref left another, or else the other itself: they may have nothing in common. */
export const forkPoint = async (folder: string, from: string, to: string): Promise<string> =>
  (await tryGit(folder, ['merge-base', from, to])).trim() || from

/** A name means a local branch before it means anything else. */
const refOf = async (folder: string, name: string): Promise<string> =>
  (await hasBranch(folder, name)) ? localRef(name) : name

/** A folder's name may end in a blank. */
const withoutLineEnd = (line: string): string => line.replace(/\r?\n$/, '')
