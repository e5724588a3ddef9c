/** How a card's pull request stands on GitHub, as far as anybody here is told. */
import { andList } from '../basics/words'

/**
 * What a pull request waits for before it merges: a reviewer by the repository's rules, somebody who looks at it at all, there
 * or here, its checks, its turn in the queue, its author to call it ready, another of the rules, or GitHub itself, which
 * doesn't answer. Before there is one, it may wait for the person to say whether work is pushed.
 */
export type PrWait = 'approval' | 'look' | 'checks' | 'queue' | 'draft' | 'rules' | 'answer' | 'push'

/** What GitHub said at the last look. */
export type PrStanding = {
  readonly isClosed?: true | undefined
  readonly waitsFor?: PrWait | undefined
  /** Who asks for changes. */
  readonly objectors?: readonly string[] | undefined
  /** The commit with which it is in GitHub's queue, or was until something took it out. */
  readonly queued?: string | undefined
}

/** In the words that stand on the card. */
export const PR_WAITS: Readonly<Record<PrWait, string>> = {
  approval: 'Waits for its approval on GitHub',
  look: 'Waits for its approval on GitHub',
  checks: 'Waits for its checks on GitHub',
  queue: "Waits in GitHub's merge queue",
  draft: 'Waits on GitHub as a draft',
  rules: 'Waits for GitHub to let it merge',
  answer: 'Waits for GitHub to answer',
  push: "Waits for your answer in the lead's chat",
}

export const changesAsked = (objectors: readonly string[]): string =>
  `${andList(objectors)} asked for changes on GitHub`

/** Git's short name for what a card's branch stands on. */
export const baseName = ({
  base,
  remote,
}: {
  readonly base: string
  readonly remote?: string | undefined
}): string => (remote ? `${remote}/${base}` : base)
