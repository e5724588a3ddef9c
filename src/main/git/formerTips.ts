/** Where a branch has stood. Git remembers it for some months, and forgets it with the branch. */
import { git, tryGit } from './git'
import { localRef } from './names'

type FormerTip = {
  readonly commit: string
  /** How it came to stand there: "commit: Add soup", "merge dev: Fast-forward". */
  readonly how: string
}

/** The newest first. `ref` is the branch's full name. */
export const formerTips = async (folder: string, ref: string): Promise<readonly FormerTip[]> => {
  const said = await tryGit(folder, ['log', '-g', '--no-show-signature', '--format=%H %gs', ref, '--'])
  return Array.from(said.matchAll(/^([\da-f]+) (.*)$/gm), ([, commit = '', how = '']) => ({ commit, how }))
}

/** What a missing branch is called since somebody gave it another name, which takes what git remembers of it along. */
export const nameNow = async (folder: string, branch: string): Promise<string | undefined> => {
  const entry = ['--fixed-strings', `--grep-reflog=renamed ${localRef(branch)} to `]
  const said = await tryGit(folder, ['log', '-g', '-1', '--format=%gD', ...entry, '--branches', '--'])
  return /^(?:refs\/heads\/)?(.+)@\{/.exec(said)?.[1]
}

/** Whether a branch took a commit over from elsewhere, rather than that it was made there. */
export const cameFromElsewhere = ({ commit, how }: FormerTip): boolean =>
  /^(?:branch: |reset: |(?!commit\b).*fast-forward)/i.test(how) || how.endsWith(` onto ${commit}`)

/**
 * What a ref still has of a branch that isn't in there any more, because somebody has amended, dropped or reset it: the
 * newest first, and only where the branch has stood. `known` has such places that git may have forgotten.
 */
export const droppedFrom = async (
  folder: string,
  branch: string,
  ref: string,
  known: readonly (string | undefined)[] = [],
): Promise<readonly string[]> => {
  const ahead = (await git(folder, ['rev-list', '--topo-order', `${branch}..${ref}`]))
    .split('\n')
    .filter(Boolean)
  if (!ahead.length) return []
  const former = new Set([...known, ...(await formerTips(folder, branch)).map(({ commit }) => commit)])
  return ahead.filter(commit => former.has(commit))
}

/** The newest commit of a ref that was in a branch once, also below where that has stood, and isn't any more. */
export const newestDropped = async (
  folder: string,
  branch: string,
  ref: string,
): Promise<string | undefined> => {
  const list = async (without: readonly string[]): Promise<readonly string[]> => {
    const input = [ref, `^${branch}`, ...without.map(commit => `^${commit}`)].join('\n')
    return (await git(folder, ['rev-list', '--topo-order', '--ignore-missing', '--stdin'], { input })).split(
      '\n',
    )
  }
  const former = (await formerTips(folder, branch)).map(({ commit }) => commit)
  const [ahead, never] = [await list([]), new Set(await list(former))]
  return ahead.find(commit => commit !== '' && !never.has(commit))
}
