/** Splits: when a card is too large, how a model is asked to part it, and what its answer must keep. */
import { unique } from '../basics/lists'
import { recordsIn, textOf } from '../basics/modelAnswers'
import { isRecord, listOf } from '../basics/shapes'
import type { BoardCard } from '../board/board'
import { doneWhenItems } from '../board/briefs'
import { overlap } from '../board/touches'
import { cardBlock, numberedItems, oneLine } from './cardLines'
import { isConsolidatable, type SplitChild, type SplitSuggestion } from './consolidation'

/**
 * The limits are inclusive: 6 files or 6 items are still fine, 7 make a card large.
 */
const MOST_FILES = 6
const MOST_ITEMS = 6
const LONGEST_TEXT = 600

/** Nearly all work touches these beside its own area. */
const GLUE: ReadonlySet<string> = new Set(['tests', 'docs', 'src/shared', ''])

type Sized = Pick<BoardCard, 'difficulty' | 'files' | 'doneWhen'>

/** Why a card is too large to run well; nothing when it isn't. */
export const largeReasons = ({ difficulty, files = [], doneWhen }: Sized): readonly string[] => {
  // Folders in GLUE are dropped before counting, so src/main/a.py with tests/c.py is one area,
  // while src/main/a.py with scripts/b.sh is two.
  const areas = unique(files.map(areaOf)).filter(area => !GLUE.has(area))
  const items = doneWhenItems(doneWhen).length
  // A test that doesn't apply leaves an empty text, which the filter removes. One reason is enough
  // to make the card large.
  return [
    difficulty === 'hard' ? 'rated hard' : '',
    files.length > MOST_FILES ? `touches ${files.length} files` : '',
    areas.length > 1 ? `spans ${areas.map(area => area.replace(/^src\//, '')).join(' and ')}` : '',
    items > MOST_ITEMS ? `${items} Done when items` : '',
  ].filter(Boolean)
}

export const isLargeCard = (card: Sized): boolean => largeReasons(card).length > 0

/** The only cards that a split is ever offered for. */
export const splittable = (board: readonly BoardCard[]): readonly BoardCard[] =>
  board.filter(card => isConsolidatable(card) && !card.taskId && isLargeCard(card))

/**
 * soundChildren enforces the countable rules below: 2 to 4 children, items covered once, files
 * kept, order and links. Change the two together, or sound answers get dropped. Note that "covers"
 * counts from 1 and "after" from 0.
 */
export const splitPrompt = (cards: readonly BoardCard[]): string =>
  `These cards on a software team's board are too large to run well: they take long, touch many files (which blocks other work from running beside them) and run out of turns. Split each into 2 to 4 smaller cards.

The rules:
- Each smaller card has its own "title", "problem" and "solution", and a narrow "files" list: only the files it changes.
- "covers" gives the numbers of the large card's Done when items that this card delivers. Every item goes to exactly one card: none left out, none twice.
- Every file of the large card goes to at least one smaller card.
- "after" gives the 0-based indexes, in your list, of the smaller cards that this one needs done first. A card can only come after cards listed before it.
- Two smaller cards that touch the same file must be linked: the later one lists the earlier one in "after".
- Split along the work's natural seams (engine and UI, data and display), so that as many cards as possible can run at the same time.

Answer with JSON only: {"splits": [{"cardId": "...", "children": [{"title", "problem", "solution", "covers": [1, 2], "files": [...], "after": []}]}]}.

Cards:
${cards.map(largeCardBlock).join('\n')}`

/** The splits of an answer that keep every rule. One that breaks any is dropped whole. */
export const checkSplits = (
  answer: string,
  board: readonly BoardCard[],
  hot?: readonly string[],
): readonly SplitSuggestion[] => {
  // Holds the cards that may still get a split. An accepted split removes its card, so a second
  // one for it is ignored; a rejected split leaves the card open for a later one in the same
  // answer.
  const open = new Map(splittable(board).map(card => [card.id, card]))
  return recordsIn(answer, 'splits').flatMap(split => {
    const card = open.get(textOf(split.cardId))
    const children = card && soundChildren(card, listOf(split.children), hot)
    if (!card || !children) return []
    open.delete(card.id)
    return {
      id: `s-${card.id}`,
      cardId: card.id,
      reason: `Large: ${largeReasons(card).join(', ')}.`,
      children,
    }
  })
}

/**
 * The folder that a path counts toward: two levels deep below src, otherwise one.
 * './src/main/a.py' gives 'src/main', 'src/index.py' gives 'src', 'scripts/b.sh' gives 'scripts',
 * and a file at the root gives ''.
 */
const areaOf = (path: string): string => {
  const parts = path.trim().replace(/^\.\//, '').split('/').filter(Boolean)
  if (parts.length < 2) return ''
  return parts.slice(0, parts[0] === 'src' && parts.length > 2 ? 2 : 1).join('/')
}

const largeCardBlock = (card: BoardCard): string =>
  cardBlock(card, {
    problem: oneLine(card.problem || card.description, LONGEST_TEXT) || '(none)',
    solution: oneLine(card.solution, LONGEST_TEXT),
    'done when': numberedItems(card) || '\n    (none)',
    files: card.files?.join(', '),
  })

/**
 * Turns the model's children into split children, or gives undefined as soon as one rule is
 * broken. Nothing is repaired, except that duplicate files and links are merged and unusable
 * entries are left out.
 */
const soundChildren = (
  card: BoardCard,
  answered: readonly unknown[],
  hot: readonly string[] | undefined,
): readonly SplitChild[] | undefined => {
  if (answered.length < 2 || answered.length > 4 || !answered.every(isRecord)) return undefined
  const items = doneWhenItems(card.doneWhen)
  const covered = answered.flatMap(({ covers }) => wholeNumbers(covers))
  // Equal length and every number present together mean that each item is covered exactly once.
  // For three items, 1, 2, 2, 3 fails on length and 0, 2, 3 fails on the missing 1.
  if (covered.length !== items.length || !items.every((_, index) => covered.includes(index + 1)))
    return undefined

  // The Done when text is put together from the card's own items, in the card's order, so the
  // model can only hand items out and never reword them.
  const children = answered.map(child => ({
    title: textOf(child.title),
    problem: textOf(child.problem),
    solution: textOf(child.solution),
    doneWhen: items
      .flatMap((item, index) => (wholeNumbers(child.covers).includes(index + 1) ? `- ${item}` : []))
      .join('\n'),
    files: unique(listOf(child.files).map(textOf).filter(Boolean)),
    after: unique(wholeNumbers(child.after)),
  }))
  // Links may only point to earlier children, which rules out circles. An empty Done when passes
  // only if the card had no items itself.
  const whole = children.every(
    ({ title, problem, solution, doneWhen, after }, index) =>
      title && problem && solution && (doneWhen || !items.length) && after.every(on => on >= 0 && on < index),
  )
  // Paths are compared as whole texts: a card's 'src/' isn't kept by a child on 'src/a.py'.
  // Children may name files that the card doesn't.
  const keepsFiles = (card.files ?? []).every(file => children.some(({ files }) => files.includes(file)))
  // The order matters: overlapsAreLinked follows links recursively and would not end on a child
  // that waits for itself, so whole has to be checked first.
  return whole && keepsFiles && overlapsAreLinked(children, hot) ? children : undefined
}

/** Whether each child waits, directly or through others, for every earlier one that it can't run beside. */
const overlapsAreLinked = (children: readonly SplitChild[], hot: readonly string[] | undefined): boolean => {
  // With child 2 after 1 and child 1 after 0, ancestors(2) is [1, 0].
  const ancestors = (index: number): readonly number[] =>
    children[index]?.after?.flatMap(on => [on, ...ancestors(on)]) ?? []
  return children.every((child, index) =>
    children
      .slice(0, index)
      .every((earlier, at) => ancestors(index).includes(at) || !overlap(earlier.files, child.files, { hot })),
  )
}

/**
 * Drops everything that isn't a whole number, such as "1" or 1.5. A cover lost this way then fails
 * the count in soundChildren.
 */
const wholeNumbers = (field: unknown): readonly number[] =>
  listOf(field).filter((each): each is number => Number.isInteger(each))
