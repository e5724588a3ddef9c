/** What is said of a landing: to the person, to the card's agent, and on its pull request. */
import { fenced } from '../basics/cutText'
import { plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import { hasOwnSections, publicBrief } from '../board/briefs'
import type { Task } from '../tasks/tasks'
import { IDLE_DAYS, type SweepReason } from './rules'

/** Why a card waits in Review, when that is no conflict. The files are the person's, and in the way. */
export const landErrorReason = (
  files: readonly string[] = [],
  {
    staged = false,
    hasPr = false,
    titleRefused = false,
    because,
  }: {
    readonly staged?: boolean
    readonly hasPr?: boolean
    readonly titleRefused?: boolean | undefined
    readonly because?: string | undefined
  } = {},
): string => {
  if (titleRefused) return "Your project's rule for commit messages refuses this card's title."
  const opening = "Couldn't add this to your project"
  // A card's face has little room, and this is its cause.
  if (because) return `Not merged: ${because}.`
  if (files.length && staged)
    return `${opening}: you have staged ${plural(files.length, 'file')} without committing ${files.length === 1 ? 'it' : 'them'}.`
  if (files.length === 1) return `${opening}: you have unsaved edits to a file it changes too.`
  if (files.length) return `${opening}: you have unsaved edits to ${files.length} of the same files.`
  return hasPr
    ? `${opening}: GitHub didn't merge it.`
    : `${opening}. It tries again by itself, or you can try now.`
}

/** Git's name, in a card's checkout, for the commit of the base on which the card's own work began. */
export const CARD_START = 'refs/worktree/start'

/** The same for the commit up to which the card's pull request has its work. */
export const CARD_SENT = 'refs/worktree/sent'

/** What puts a card's own commits on its base, and leaves behind what the person has taken out of there. */
export const rebaseCommand = (base: string, since = CARD_START): string =>
  `git rebase --onto ${base} ${since}`

/** A card's brief for when it goes back to its agent: what conflicts now takes the place of an earlier conflict. */
export const withConflict = (
  description: string,
  base: string,
  said: string,
  tries: number,
  since?: string,
): string =>
  [description.replaceAll(CONFLICT_SECTION, '').trim(), conflictBrief(base, said, tries, since)]
    .filter(Boolean)
    .join('\n\n')

const conflictBrief = (base: string, said: string, tries: number, since: string | undefined): string =>
  [
    `## Merge conflict (try ${tries})`,
    `This branch doesn't land cleanly on ${base}. Rebase it on ${base} (\`${rebaseCommand(base, since)}\`), resolve the conflicts keeping what both changes meant to do, rerun the checks, and finish again.`,
    fenced(conflictLines(said)),
  ].join('\n\n')

/** What the person has added below it stays. */
const CONFLICT_SECTION = /\n*^## Merge conflict \(try \d+\)\n+This branch .*\n+(`{3,}).*\n[^]*?\n\1$/gm

/** What a card asks that is to go on here, while what was done on it is on another computer. */
export const WORK_ELSEWHERE =
  "Its work isn't on this computer. If another one has it, it can go on there. Start again does all of it anew on this one, which costs as much again."

/** The answers to that. */
export const ELSEWHERE_OPTIONS = ['Leave it as it is', 'Start again'] as const

/** The lines of git's account that say what conflicted. */
export const conflictLines = (said: string): string => {
  const lines = said.split(/\r\n|[\r\n]/).filter(line => !ADVICE.test(line))
  const telling = lines.filter(line => /conflict|both modified|merge/i.test(line))
  return (telling.length ? telling : lines).slice(0, 8).join('\n')
}

/** What git says to whoever is in the middle of a merge. By the time that it is read, the merge has been taken back. */
const ADVICE = /^(?:hint: |Auto-merging |Automatic merge failed)/

/** What origin says as it refuses a push, in its own words where it has any; nothing when it didn't refuse one. */
export const originsRefusal = (said: string): string | undefined => {
  const [, summary] = /\[remote rejected\].*\((.+)\)/.exec(said) ?? []
  if (!summary) return undefined
  const words = Array.from(said.matchAll(/^remote: *(?:error: *)?(.*?) *$/gim), ([, line = '']) => line)
  // Git adds a line of its own, which says no more than the summary.
  return words.filter(line => /\w/.test(line) && !line.startsWith('hook declined')).join('\n') || summary
}

/** Whether that is about what commits are called. Each server has words of its own for it. */
export const isAboutMessages = (refusal: string): boolean =>
  /\b(?:messages?|subjects?|tickets?|issue (?:key|number|id)s?|jira)\b/i.test(refusal)

/** Why origin didn't take the branch on which cards land, and what the person can do about it. */
export const pushProblem = (base: string, said: string): string => {
  const refusal = originsRefusal(said)
  if (refusal) {
    const advice = isAboutMessages(refusal)
      ? `Reword what it names on ${base}, and give cards titles that it takes.`
      : `Allow pushes to ${base} there, or choose a pull request per card or another work branch in the project's settings.`
    return `origin refuses it: ${refusal.replaceAll('\n', ' ').replace(/\.?$/, '.')} ${advice}`
  }
  // Git names the place first where it got that far.
  const line = said.split('\n').find(each => each.trim() && !each.startsWith('To ')) ?? ''
  const why = line.replace(/^(?:(?:fatal|error|remote): |\s*! )+/i, '').replace(/\.?\s*$/, '.')
  return `${why} The next merge tries again.`
}

export const mergedNote = (base: string | undefined): string => `Done · merged into ${base || 'its base'}`

/**
 * What a card's pull request is called. An issue's title names the fault and not the change, so there it is the newest of
 * the agent's own commits.
 */
export const prTitle = (
  { title, issueUrl }: Pick<BoardCard, 'title' | 'issueUrl'>,
  subjects: readonly string[],
): string => {
  if (!issueUrl) return title
  const ofAgent = subjects.find(subject => subject !== title && subject !== `Card ${title}`)
  return ofAgent ?? title.replace(/^(#\d+|[A-Z]+-\d+) /, 'Resolve $1: ')
}

/** The body of a card's pull request. Whoever reads it finds an issue's own words there. */
export const prBody = (
  { description, issueUrl }: Pick<BoardCard, 'description' | 'issueUrl'>,
  { result, checks }: Pick<Task, 'result' | 'checks'> = {},
): string =>
  [
    (!issueUrl || hasOwnSections(description)) && publicBrief(description),
    result?.trim() && `## Report\n\n${result.trim()}`,
    issueUrl && `Closes ${issueUrl}`,
    checks && `Checks: \`${checks.command}\` ${checks.ok ? 'passed' : 'failed'}.`,
  ]
    .filter(Boolean)
    .join('\n\n')

/** What a later round adds to that; empty when its agent said nothing. */
export const roundNote = ({ result }: Pick<Task, 'result'> = {}): string =>
  result?.trim() ? `${ROUND_HEADING}\n\n${result.trim()}` : ''

const ROUND_HEADING = '## What changed since'

/** A reviewer agent's verdict, as it stands on a card's pull request. */
export const verdictNote = (reviewer: string, passed: boolean, notes: string): string =>
  `${reviewer}: ${passed ? 'passed' : 'changes needed'}.${notes && `\n\n${notes}`}`

/** Whether a remark on a pull request is one of these. Its agents have read them. */
export const isOwnRemark = (text: string): boolean =>
  text.startsWith(ROUND_HEADING) || /^[^\n]+: (?:passed|changes needed)\.(?:\n\n|\s*$)/.test(text)

/** A checkout that a sweep has closed. */
export type Swept = {
  readonly title?: string | undefined
  readonly branch: string
  readonly reason: SweepReason
  /** The branch that has its work now. */
  readonly savedAs?: string | undefined
}

export const sweepNote = (closed: readonly Swept[]): string =>
  [
    `Cleaned up ${plural(closed.length, 'leftover checkout')}. Nothing was lost:`,
    ...closed.map(({ title, branch, reason, savedAs }) => {
      const saved = savedAs ? ` Its work is saved on the branch ${savedAs}.` : ''
      return `- ${title === undefined ? branch : `“${title}”`}: ${WHY_SWEPT[reason]}${saved}`
    }),
  ].join('\n')

const WHY_SWEPT: Readonly<Record<SweepReason, string>> = {
  landed: 'already merged, so its checkout and branch are gone.',
  noCard: 'its card was deleted.',
  idle: `untouched for ${IDLE_DAYS} days.`,
}
