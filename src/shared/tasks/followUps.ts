/** Tells when new work follows up on work that is there already, by the words and the files they share. */
import type { BriefSections } from '../board/jobs'

/** A piece of work as it is compared. */
export type Work = {
  readonly title: string
  readonly text: string
  readonly files?: readonly string[]
}

/** A card or draft as it is compared: its description only counts while it has no problem of its own. */
export const workOf = ({
  title,
  description,
  problem,
  solution,
  files,
}: BriefSections & { readonly title: string; readonly description: string }): Work => ({
  title,
  text: [problem, solution, !problem && description].filter(Boolean).join(' '),
  files,
})

type Likeness = {
  /** The share of their words that both have, from 0 to 1. */
  readonly words: number
  /** How many files both name. */
  readonly files: number
}

export const likeness = (a: Work, b: Work): Likeness => {
  const [wordsA, wordsB] = [vocabulary(a), vocabulary(b)]
  const shared = common(wordsA, wordsB)
  const all = wordsA.size + wordsB.size - shared
  return { words: all && shared / all, files: common(pathsOf(a), pathsOf(b)) }
}

export const isFollowUp = (a: Work, b: Work): boolean => follows(likeness(a, b))

/** The closest of the existing pieces that the incoming one follows up on. */
export const findFollowUp = <Existing extends Work>(
  incoming: Work,
  existing: readonly Existing[],
): Existing | undefined =>
  existing
    .map(piece => ({ piece, like: likeness(incoming, piece) }))
    .filter(({ like }) => follows(like))
    .toSorted((a, b) => b.like.files - a.like.files || b.like.words - a.like.words)[0]?.piece

const follows = ({ words, files }: Likeness) => words >= 0.6 || (files > 0 && words >= 0.25)

/** The words of a piece. They are kept, because one piece is compared with a whole board. */
const vocabulary = (work: Work) => {
  const words = vocabularies.get(work) ?? wordsOf(`${work.title} ${work.text}`)
  vocabularies.set(work, words)
  return words
}

const vocabularies = new WeakMap<Work, ReadonlySet<string>>()

/** The words that say what a text is about, in lower case. */
export const wordsOf = (text: string): ReadonlySet<string> =>
  new Set(
    text
      .toLowerCase()
      .match(/[a-z0-9]{3,}/g)
      ?.filter(word => !STOP_WORDS.has(word)),
  )

/** Those of two and fewer letters never count anyway. */
const STOP_WORDS = new Set(
  (
    'and the for with from its this that these those into onto out not does make makes add adds use uses ' +
    'when then than via per each all any'
  ).split(' '),
)

/** Folders and patterns are too broad to say that two pieces of work overlap. */
export const pathsOf = ({ files = [] }: Pick<Work, 'files'>): ReadonlySet<string> =>
  new Set(
    files
      .map(path => path.trim().replace(/^\.\//, ''))
      .filter(path => path && !path.endsWith('/') && !path.includes('*')),
  )

/** How many things two sets share. */
export const common = (a: ReadonlySet<string>, b: ReadonlySet<string>): number =>
  [...a].filter(each => b.has(each)).length
