/**
 * The work that the judgement of one step may take. All else in the engine waits meanwhile, so whatever grows with a
 * step's text pays here as it goes. Work is counted, not timed: a busy computer comes to the same verdict.
 */
export class Allowance {
  private left = WHOLE

  get isSpent(): boolean {
    return this.left < 0
  }

  /** Pays for work. When too little is left, the work ends here: `within` takes over. */
  spend(work: keyof typeof COSTS, count = 1): void {
    this.left -= COSTS[work] * count
    if (this.left < 0) throw SPENT
  }

  /** Ends the work in the same way, over something that no allowance would be enough for. */
  giveUp(): never {
    this.left = -1
    throw SPENT
  }

  /** What some work comes to, or else what counts for the unknown. Half an answer is never taken for a whole one. */
  within<Answer>(work: () => Answer, unknown: Answer): Answer {
    if (this.isSpent) return unknown
    try {
      return work()
    } catch (error) {
      if (error === SPENT) return unknown
      throw error
    }
  }
}

/** Why something isn't known when the allowance is spent, as a sentence about a program. */
export const TOO_MUCH = "it's too much to read through"

const SPENT = new Error(TOO_MUCH)

const WHOLE = 5000

/** Roughly in microseconds, and for the worst text of each kind. `npm run bench stepTime` shows whether they hold. */
const COSTS = {
  /** One pass over one character. */
  character: 0.004,
  /** One try of a pattern, or one look into a table. */
  glance: 0.06,
  /** What all checks together do with a command, and with each of its words, short of following paths. */
  command: 5,
  word: 0.4,
  wordCharacter: 0.022,
  /** Making a path whole and comparing it with the known places. */
  path: 0.8,
  pathCharacter: 0.012,
  /** One call to the file system. */
  question: 3,
  /** All tests of a program's text. */
  program: 20,
  programCharacter: 0.014,
  /** Taking a package's file apart. */
  jsonCharacter: 0.04,
  /** Reading a file, or looking through a lock file for the few places that count. */
  fileCharacter: 0.001,
} as const
