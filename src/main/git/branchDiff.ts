/** What a branch adds on top of a base. Without a head it is the checked-out one; only committed work counts. */
import type { BranchCommit, BranchDiff } from '../../shared/channels/branches'
import type { FileChange } from '../../shared/channels/git'
import { PLAIN_DIFF } from './fileDiff'
import { tryGit } from './git'
import { numstat } from './lineCounts'
import { literal, originRef } from './names'
import { comparedRefs, root } from './repository'
import { changeLetter, counted } from './status'

export const branchDiff = async (folder: string, base: string, head?: string): Promise<BranchDiff> => {
  const top = await root(folder)
  const { from, to } = await comparedRefs(top, base, head)
  const [commits, lines, names] = await Promise.all([
    commitsBetween(top, from, to),
    tryGit(top, ['diff', '--numstat', '-z', `${from}...${to}`, '--']).then(numstat),
    tryGit(top, ['diff', '--name-status', '-z', `${from}...${to}`, '--']),
  ])
  return {
    base: from === originRef(base) ? `origin/${base}` : base,
    files: parseNames(names).map(file => ({ ...file, ...counted(lines.get(file.path)) })),
    commits,
  }
}

export const branchFileDiff = async (
  folder: string,
  base: string,
  file: string,
  head?: string,
): Promise<string> => {
  const top = await root(folder)
  const { from, to } = await comparedRefs(top, base, head)
  return tryGit(top, [...PLAIN_DIFF, `${from}...${to}`, '--', literal(file)])
}

/** The commits of one ref that another lacks, newest first. */
export const commitsBetween = async (
  folder: string,
  from: string | readonly string[],
  to: string,
): Promise<readonly BranchCommit[]> => {
  const format = '--format=%h%x00%s%x00%an%x00%ar'
  const lines = (
    await tryGit(folder, ['log', '--no-show-signature', format, to, '--not', ...[from].flat(), '--'])
  ).split('\n')
  return lines.filter(Boolean).map(line => {
    const [hash = '', subject = '', author = '', when = ''] = line.split('\0')
    return { hash, subject, author, when }
  })
}

const parseNames = (out: string): readonly Pick<FileChange, 'path' | 'from' | 'status'>[] =>
  Array.from(
    out.matchAll(/(?:([RC])\d*\0([^\0]+)|([A-Z])\d*)\0([^\0]+)\0/g),
    ([, moved, from, letter, path = '']) => ({
      path,
      ...(from && { from }),
      status: changeLetter(moved ?? letter ?? ''),
    }),
  )
