/** Commit messages and the texts of pull requests, written by a cheap model from the diff. */
import { cutText } from '../../shared/basics/cutText'
import type { BranchDiff } from '../../shared/channels/branches'
import type { PrText } from '../../shared/channels/github'
import { sideCall, type SideQuestion } from '../accounts/sideCall'
import { branchDiff } from './branchDiff'
import { gitDiff, PLAIN_DIFF } from './fileDiff'
import { beginningOf, tryGit } from './git'
import { comparedRefs, hasHead, root } from './repository'
import { isStaged, isUntracked, statusEntries } from './status'

/**
 * The prompt is built first, so a folder without changes rejects before a model is asked.
 */
export const generateCommitMessage = async (folder: string, asked?: SideQuestion): Promise<string> => {
  const { top, prompt } = await commitMessagePrompt(folder)
  const role = 'You write concise, accurate git commit messages.'
  return cleanCommitMessage(await sideCall('commit message', role, prompt, { folder: top, ...asked }))
}

export const commitMessagePrompt = async (
  folder: string,
): Promise<{ readonly top: string; readonly prompt: string }> => {
  const top = await root(folder)
  // Git has no log to give before the first commit. The prompt then says "(none yet)", and the
  // diff is described all the same.
  const [diff, subjects] = await Promise.all([
    diffToCommit(top),
    tryGit(top, ['log', '-8', '--no-show-signature', '--format=%s']),
  ])
  if (!diff.trim()) throw new Error('There are no changes to describe.')
  const prompt = `Write a git commit message for this diff.

Rules:
- First line: imperative summary under 72 characters, no trailing period.
- Then, only if the change needs it, a blank line and 1-5 short bullet points on what changed and why.
- Match the style of the recent subjects below if there are any.
- Output only the message: no quotes, no code fences, no preamble.

Recent commit subjects:
${subjects.trim() || '(none yet)'}

Diff:
${shortened(diff, '…(diff truncated)')}`
  return { top, prompt }
}

/** A word after the fence names a language only when the line ends with it. */
const cleanCommitMessage = (text: string): string =>
  text
    .trim()
    .replaceAll(/^```(?:\w*\r?\n)?|```$/g, '')
    .trim()

/** A title and a description for what the checked-out branch adds to a base. */
export const generatePr = async (folder: string, base: string, asked?: SideQuestion): Promise<PrText> => {
  const { top, diff, prompt } = await prPrompt(folder, base)
  const role = 'You write clear, accurate pull request descriptions.'
  // The first listed commit lends its subject as the title when the reply has no TITLE line. That
  // there is one has been checked while building the prompt.
  return parsePr(
    await sideCall('pull request', role, prompt, { folder: top, ...asked }),
    diff.commits[0]?.subject ?? '',
  )
}

const prPrompt = async (
  folder: string,
  base: string,
): Promise<{ readonly top: string; readonly diff: BranchDiff; readonly prompt: string }> => {
  const top = await root(folder)
  // The two refs are joined with three dots below, so the patch starts where the branch left its
  // base, and what the base has gained since doesn't show up as the branch's work.
  const [diff, { from, to }] = await Promise.all([branchDiff(top, base), comparedRefs(top, base, undefined)])
  if (!diff.commits.length) throw new Error(`This branch has no commits beyond ${diff.base} yet.`)
  const prompt = `Write a GitHub pull request title and description for these changes.

Output exactly this shape and nothing else:
TITLE: <under 72 characters, imperative>
<blank line>
<markdown description: a 1-2 sentence summary, then a "## Changes" bullet list, then "## Testing" with how to check it if that's clear from the diff>

Commits:
${diff.commits.map(({ subject }) => `- ${subject}`).join('\n')}

Diff:
${shortened(await patchOf(top, `${from}...${to}`), '…(truncated)')}`
  return { top, diff, prompt }
}

export const parsePr = (text: string, fallbackTitle: string): PrText => {
  // What precedes TITLE is dropped. Without a match both defaults apply, so the whole reply
  // becomes the body. A reply of just "TITLE: Add it" does match, and its body is empty rather
  // than the text again.
  const [, title = fallbackTitle, body = text] = /TITLE:\s*(\S[^\n]*)(?:\n|$)(.*)/s.exec(text) ?? []
  return { title: title.trim(), body: body.trim() }
}

/**
 * Each new file takes a diff of its own, one after the other. Those past this number are left out
 * without a mark.
 */
const MOST_NEW_FILES = 30

/** What is staged, or everything when nothing is: a commit takes the same. */
const diffToCommit = async (top: string): Promise<string> => {
  const entries = await statusEntries(top)
  if (entries.some(isStaged)) return patchOf(top, '--cached')
  // Before the first commit there is no HEAD to compare with, and naming it would make git fail.
  const diffs = [(await hasHead(top)) ? await patchOf(top, 'HEAD') : await patchOf(top)]
  // Git's own diff passes over untracked files, so they are added one by one.
  for (const { path } of entries.filter(isUntracked).slice(0, MOST_NEW_FILES))
    diffs.push(await gitDiff(top, path, false))
  return diffs.join('\n')
}

/**
 * Git prints the stat ahead of the patch, so the list of changed files comes before the part that
 * a cut takes away. The closing "--" keeps a ref from being read as a path.
 */
const patchOf = (top: string, ...sides: readonly string[]): Promise<string> =>
  beginningOf(top, [...PLAIN_DIFF, '--stat', '--patch', ...sides, '--'])

const LONGEST_DIFF = 80_000

/**
 * The limit holds for the diff alone: the mark and the rest of the prompt come on top of it. A
 * diff of exactly 80,000 characters stays whole.
 */
const shortened = (diff: string, mark: string): string =>
  diff.length > LONGEST_DIFF ? `${cutText(diff, LONGEST_DIFF)}\n${mark}` : diff
