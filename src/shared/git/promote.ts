/** When the work branch may be promoted to the base, and what the promote is called. */
import { plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import type { PromoteChecks, PromoteInfo } from '../channels/branches'
import type { PrText } from '../channels/github'

type Standing = Pick<PromoteInfo, 'work' | 'base' | 'checksCommand'> & {
  /** The commits that the base lacks. */
  readonly ahead: number
  readonly checks?: Pick<PromoteChecks, 'sha' | 'ok'> | undefined
  readonly headSha?: string | undefined
  readonly running?: boolean | undefined
}

export const promoteGate = (standing: Standing): PromoteInfo['gate'] => {
  const reason = closedBecause(standing)
  return reason ? { ok: false, reason } : { ok: true }
}

type Landed = PromoteInfo['cards'][number] & Pick<BoardCard, 'landedAs'>

/**
 * The cards that some commits landed: each lands as one commit, mostly under its title. GitHub takes the title of a
 * branch's only commit, and adds the pull request's number.
 */
export const cardsInCommits = (
  cards: readonly Landed[],
  commits: PromoteInfo['commits'],
): PromoteInfo['cards'] => {
  const subjects = new Set(
    commits.flatMap(({ subject }) => [
      subject.trim(),
      subject.replaceAll(/^Card (?=#)|\(#\d+\)\s*$/g, '').trim(),
    ]),
  )
  const isIn = ({ title, landedAs }: Landed): boolean =>
    subjects.has(title.trim()) || commits.some(({ sha }) => sha && landedAs?.startsWith(sha))
  return cards.filter(isIn).map(({ id, title }) => ({ id, title }))
}

export const promoteText = ({ work, base, commits, cards, checks }: PromoteInfo): PrText => {
  const list = (heading: string, lines: readonly string[]): string =>
    lines.length ? [heading, ...lines.map(line => `- ${line}`)].join('\n') : ''
  const titles = cards.map(card => card.title)
  const subjects = commits.map(commit => commit.subject)
  const blocks = [
    list('Cards:', titles),
    list('Commits:', subjects),
    checks && `Checks: \`${checks.command}\` passed on ${checks.sha.slice(0, 7)}.`,
  ]
  return {
    title: `Promote ${work} to ${base}: ${plural(commits.length, 'commit')}`,
    body: blocks.filter(Boolean).join('\n\n'),
  }
}

const closedBecause = ({
  ahead,
  work,
  base,
  checksCommand,
  checks,
  headSha,
  running,
}: Standing): string | undefined => {
  if (work === base) return `Agents' work lands straight on ${base}, so there's nothing to promote.`
  if (ahead <= 0) return `${work} has nothing ${base} doesn't.`
  if (!checksCommand.trim()) return undefined
  if (running) return 'The checks are running.'
  if (!checks || checks.sha !== headSha) return `Run the checks on ${work} first.`
  return checks.ok ? undefined : `The checks failed on ${work}. Fix them before promoting.`
}
