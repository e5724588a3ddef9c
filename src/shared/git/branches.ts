/** Reading git's list of branches, and naming branches and repositories. */
import type { View } from '../app/view'
import type { Branch } from '../channels/branches'

type Distance = { readonly ahead: number; readonly behind: number }

/** The listing that `parseBranches` reads: one branch a line. */
export const BRANCH_FORMAT = '%(HEAD)%00%(refname)%00%(upstream:short)%00%(upstream:track)'

/** The checked-out branch, the other local ones, and then the remote ones that have no local one yet. */
export const parseBranches = (out: string): readonly Branch[] => {
  const locals: Branch[] = []
  const remotes: Branch[] = []
  for (const line of out.split('\n')) {
    const [marker, ref = '', upstream, track = ''] = line.split('\0')
    const [, kind, name = ''] = /^refs\/(heads|remotes)\/(.+)/.exec(ref) ?? []
    if (kind === 'heads') {
      const current = marker === '*'
      locals.push({ name, remote: false, current, ...parseTrack(track), ...(upstream && { upstream }) })
    } else if (kind && !name.endsWith('/HEAD')) {
      remotes.push({ name, remote: true, current: false, ahead: 0, behind: 0 })
    }
  }
  const localNames = new Set(locals.map(branch => branch.name))
  const byName = (one: Branch, other: Branch): number => one.name.localeCompare(other.name)
  return [
    ...locals.toSorted((one, other) => Number(other.current) - Number(one.current) || byName(one, other)),
    ...remotes.filter(({ name }) => !localNames.has(name.slice(name.indexOf('/') + 1))).toSorted(byName),
  ]
}

/** Reads a tracking text such as "[ahead 2, behind 1]". */
export const parseTrack = (track: string): Distance => ({
  ahead: Number(/ahead (\d+)/.exec(track)?.[1] ?? 0),
  behind: Number(/behind (\d+)/.exec(track)?.[1] ?? 0),
})

/** Reads what `rev-list --left-right --count base...work` prints. */
export const parseAheadBehind = (out: string): Distance => {
  const [behind, ahead] = out.trim().split(/\s+/)
  return { ahead: Number(ahead) || 0, behind: Number(behind) || 0 }
}

/** "owner/name" when the remote's address ends so, or else the folder's name. */
export const repoLabel = (folder: string, remoteUrl = ''): string =>
  /[:/]([^:/]+\/[^:/]+?)(?:\.git)?\/?$/.exec(remoteUrl.trim())?.[1] ??
  folder.split(/[/\\]/).findLast(Boolean) ??
  folder

/** What is wrong with a name for a new branch, as a sentence; empty when nothing is. */
export const branchNameProblem = (typed: string): string => {
  const name = typed.trim()
  if (!name) return 'Give the branch a name.'
  if (/\s/.test(name)) return "Branch names can't have spaces."
  return /\.\.|[~^:?*[\\]|@\{|\/\/|^[-/.]|[/.]$|\.lock$|^@$/.test(name)
    ? "That isn't a valid branch name."
    : ''
}

/** The Focused view says what a branch is for. */
export const branchLabel = (
  view: View,
  branch: string,
  { work, base }: { readonly work?: string | undefined; readonly base?: string | undefined },
): string => {
  if (view === 'developer') return branch
  if (branch === base) return `Released (${branch})`
  return branch === work ? `Work in progress (${branch})` : branch
}
