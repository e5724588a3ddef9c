/** Why nothing becomes of a card's pull request until the person does something about it. */
import { messageOf } from '../../../shared/basics/messageOf'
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
  queue: {
    reason: "GitHub's merge queue took it out",
    advice: 'Its pull request says why. Send the card back, or try again to have it queued once more.',
  },
  signIn: {
    reason: 'GitHub wants you to sign in again',
    advice: 'Run “gh auth login” in a terminal. It then goes on by itself.',
  },
  home: {
    reason: 'the project has no repository on GitHub for its pull requests',
    advice: 'Add one, or have finished cards merge here, in the project settings under Parallel work.',
  },
  program: {
    reason: "GitHub's program gh isn't installed",
    advice: 'Install it, and run “gh auth login” in a terminal. It then goes on by itself.',
  },
} as const

export class PersonNeeded extends Error {
  /** As the end of a sentence. */
  readonly reason: string
  /** It holds up the pull requests of all cards, and the person is asked once. */
  readonly isForAll: boolean

  constructor(why: keyof typeof WHY | 'changes', objectors: readonly string[] = []) {
    const { reason, advice } =
      why === 'changes'
        ? { reason: changesAsked(objectors), advice: 'Send the card back, or approve it all the same.' }
        : WHY[why]
    super(advice)
    this.reason = reason
    this.isForAll = why === 'signIn' || why === 'home' || why === 'program'
  }
}

/** What a failure of gh asks of the person; the failure itself when that is nothing, or more than is known. */
export const askedBy = (error: unknown): unknown => {
  const said = messageOf(error)
  const why = SAID.find(([, words]) => words.test(said))?.[0]
  return why ? new PersonNeeded(why) : error
}

/** In this order: gh advises a sign-in where it knows no host, too. */
const SAID: readonly (readonly [keyof typeof WHY, RegExp])[] = [
  ['home', /known GitHub host|no git remotes|no remote repository/i],
  ['program', /^gh isn't installed/],
  ['signIn', /HTTP 401|Bad credentials|gh auth login/i],
]
