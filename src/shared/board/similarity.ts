/** Whether two cards are the same work, by the words of their titles and the files they name. */
import { common, pathsOf } from '../tasks/followUps'
import { type BoardCard, isFinishedColumn } from './board'

type Titled = Pick<BoardCard, 'title' | 'files'>

type Similarity = {
  /** The share of their titles' words that both have, from 0 to 1. */
  readonly title: number
  /** How many words that is, and how many of those say what the work is about. */
  readonly words: number
  readonly subjects: number
  readonly files: number
}

export const similarity = (a: Titled, b: Titled): Similarity => {
  const [ours, theirs] = [marksOf(a), marksOf(b)]
  const shared = [...ours.words].filter(word => theirs.words.has(word))
  const all = ours.words.size + theirs.words.size - shared.length
  return {
    title: all && shared.length / all,
    words: shared.length,
    subjects: shared.filter(word => !TASK_VERBS.has(word)).length,
    files: common(ours.paths, theirs.paths),
  }
}

export const isLikelyDuplicate = (a: Titled, b: Titled): boolean => isDuplicate(similarity(a, b))

/** Whether cards are plausibly about one feature: each shares words with another. Files count for nothing. */
export const sameFeature = (cards: readonly Pick<BoardCard, 'title' | 'problem'>[]): boolean => {
  const words = cards.map(({ title, problem = '' }) => ({
    title: titleTokens(title),
    subject: titleTokens(`${title} ${problem}`),
  }))
  return words.every(a =>
    words.some(b => a !== b && (common(a.title, b.title) >= 1 || common(a.subject, b.subject) >= 2)),
  )
}

/** The open card that a new one most likely repeats. */
export const findSimilarCard = (
  card: Titled,
  board: readonly BoardCard[],
  exceptId?: string,
): BoardCard | undefined =>
  board
    .filter(({ id, column }) => !isFinishedColumn(column) && id !== exceptId)
    .map(other => ({ other, like: similarity(card, other) }))
    .filter(({ like }) => isDuplicate(like))
    .toSorted((a, b) => b.like.title - a.like.title || b.like.files - a.like.files)[0]?.other

const isDuplicate = ({ title, words, subjects, files }: Similarity): boolean =>
  (title >= 0.6 && words >= 2) || (files >= 1 && subjects >= 2 && title >= 0.3)

type Marks = { readonly words: ReadonlySet<string>; readonly paths: ReadonlySet<string> }

/** What a card is compared by. It is kept, because every card of a plan meets every other. */
const marksOf = (card: Titled): Marks => {
  const known = marks.get(card) ?? { words: titleTokens(card.title), paths: pathsOf(card) }
  marks.set(card, known)
  return known
}

const marks = new WeakMap<Titled, Marks>()

/** The words of a title, in lower case and without a plural's ending. */
const titleTokens = (title: string): ReadonlySet<string> =>
  new Set(
    title
      .toLowerCase()
      .match(/[a-z0-9]{3,}/g)
      ?.filter(word => !STOP_WORDS.has(word))
      .map(word => (word.length > 3 ? word.replace(/(?<![sui])s$/, '') : word)),
  )

const STOP_WORDS = new Set(
  'and the for with from its this that these those into out not make add use when then than via per each all any new'.split(
    ' ',
  ),
)

/** Titles begin with these, whatever they are about. */
const TASK_VERBS = new Set(
  'build create write update fix implement improve set show let get put move change finish start'.split(' '),
)
