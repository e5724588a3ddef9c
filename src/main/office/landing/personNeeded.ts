/** Why GitHub doesn't merge a card's pull request until the person does something about it. */
import { changesAsked } from '../../../shared/landing/onGitHub'

const WHY = {
  closed: {
    reason: 'its pull request was closed on GitHub',
    advice: 'Open another one, or send the card back.',
  },
  checks: {
    reason: 'its checks failed on GitHub',
    advice: 'Send them to its agent from the pull request on its card, or have GitHub run them again.',
  },
  signIn: {
    reason: 'GitHub wants you to sign in again',
    advice: 'Run “gh auth login” in a terminal. It then goes on by itself.',
  },
} as const

export class PersonNeeded extends Error {
  /** As the end of a sentence. */
  readonly reason: string

  constructor(why: keyof typeof WHY | 'changes', by: readonly string[] = []) {
    const { reason, advice } =
      why === 'changes'
        ? { reason: changesAsked(by), advice: 'Send the card back, or approve it all the same.' }
        : WHY[why]
    super(advice)
    this.reason = reason
  }
}
