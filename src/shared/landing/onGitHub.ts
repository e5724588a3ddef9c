/** How a card's pull request stands on GitHub, as far as anybody here is told. */
import type { Timestamp } from '../basics/timestamp'
import { andList } from '../basics/words'

/**
 * What a pull request waits for before it merges: a reviewer, its checks, its turn in the queue, its author to call it
 * ready, the card before it, another of the repository's rules, or GitHub itself, which doesn't answer.
 */
export type PrWait = 'approval' | 'checks' | 'queue' | 'draft' | 'turn' | 'rules' | 'answer'

/** A review that asks for changes, and whose it is. */
export type ChangeWish = { readonly id: string; readonly by: string }

export type PrStanding = {
  readonly isClosed?: true | undefined
  readonly waitsFor?: PrWait | undefined
  /** GitHub would merge it, and nobody has looked at it yet, here or there. */
  readonly isUnseen?: true | undefined
  /** The reviews that have asked for changes since the work was last sent there. */
  readonly wishes?: readonly ChangeWish[] | undefined
  /** Its agent has been at it again since, so what they asked for is answered with the next push. */
  readonly isNewRound?: true | undefined
  /** Since when its agent is at it again. Nobody has told the agent what reviewers ask for from then on. */
  readonly workedSince?: Timestamp | undefined
  /** What its agent said of work that came back to it for a conflict before anybody there could see it. */
  readonly reports?: readonly string[] | undefined
  /** The reviews that speak of an earlier round. */
  readonly spent?: readonly string[] | undefined
  /** The commit with which it is in GitHub's queue, or was until something took it out. */
  readonly queued?: string | undefined
}

/** In the words that stand on the card. */
export const PR_WAITS: Readonly<Record<PrWait, string>> = {
  approval: 'Waits for its approval on GitHub',
  checks: 'Waits for its checks on GitHub',
  queue: "Waits in GitHub's merge queue",
  draft: 'Waits on GitHub as a draft',
  turn: 'Waits for the card before it to merge',
  rules: 'Waits for GitHub to let it merge',
  answer: 'Waits for GitHub to answer',
}

export const changesAsked = (wishes: readonly ChangeWish[]): string =>
  `${andList(wishes.map(({ by }) => by || 'Somebody'))} asked for changes on GitHub`

/** Git's short name for what a card's branch stands on. */
export const baseName = ({
  base,
  remote,
}: {
  readonly base: string
  readonly remote?: string | undefined
}): string => (remote ? `${remote}/${base}` : base)
