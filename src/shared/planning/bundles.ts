/** Bundles: small cards on the same files, which run together in the task of the first one. */
import { cutText } from '../basics/cutText'
import { unique } from '../basics/lists'
import type { BoardCard } from '../board/board'
import { cardsById } from '../board/cardIndex'
import { isPerson } from '../board/people'
import { lastPart } from '../board/touches'
import type { AutopilotRun, PlanBundle, PlanEntry } from './autopilot'
import type { BundleSuggestion } from './consolidation'
import { mergedAway } from './merges'
import { entriesOf } from './run/runRules'
import { isLargeCard } from './splits'
import { findLoop } from './waitLoops'

/**
 * Counts the first card too.
 */
const MOST_CARDS = 3
const LONGEST_OUTCOME = 200

export type BundledRun = Pick<AutopilotRun, 'plan' | 'merges' | 'bundles'>

/** The bundles of a run. One that the person split stays split, and none is made that would wait on itself. */
export const findBundles = (run: BundledRun, board: readonly BoardCard[]): readonly PlanBundle[] => {
  const cards = cardsById(board)
  const entries = entriesOf(run.plan)
  // Joins the plan's order with the board's own blocks, since either can make a card wait.
  const waitsOn = (id: string) => [...(entries.get(id)?.after ?? []), ...(cards.get(id)?.blockedBy ?? [])]
  const split = run.bundles?.filter(bundle => bundle.split) ?? []
  // Cards that no new bundle may take, so a card is never in a new bundle and a split one at once.
  const alone = new Set([...mergedAway(run), ...split.flatMap(({ cardIds }) => cardIds)])

  const groups: Group[] = []
  const groupOf = new Map<string, Group>()
  // Tries the group as if the newcomer were in it already, without changing anything. Each group
  // counts as one card, because its cards run as one task: if a and c were together while b waits
  // on a and c on b, the task would wait on b and b on the task.
  const wouldWaitOnItself = (group: Group, newcomer: string): boolean => {
    // A group goes by its first card's id; a card in no group yet stands for itself.
    const head = (id: string) => (id === newcomer ? group : groupOf.get(id))?.first.cardId ?? id
    const members = (id: string) => [
      ...(groupOf.get(id)?.cardIds ?? [id]),
      ...(id === group.first.cardId ? [newcomer] : []),
    ]
    // Waits between cards of the same group drop out here, as both ends have the same head. So b
    // may join a even when it comes after a.
    const waitsOutside = (id: string) =>
      members(id)
        .flatMap(waitsOn)
        .map(head)
        .filter(other => other !== id)
    return findLoop([group.first.cardId], waitsOutside) !== undefined
  }

  // Goes through the plan in order and never moves a card once placed, so an earlier card decides
  // which group later ones find.
  for (const entry of run.plan) {
    const card = cards.get(entry.cardId)
    if (!card || alone.has(card.id) || !mayJoin(entry, card)) continue
    const areas = areasOf(card)
    // The first group that fits and makes no loop wins. A card that is refused by one group can
    // still join a later one, or else opens its own.
    const found = groups.find(group => fits(group, entry, areas) && !wouldWaitOnItself(group, card.id))
    const group = found ?? { first: entry, cardIds: [], areas: new Set<string>() }
    if (!found) groups.push(group)
    group.cardIds.push(card.id)
    // The group's areas grow with each card, so a newcomer may share files with a later member and
    // not with the first.
    for (const area of areas) group.areas.add(area)
    groupOf.set(card.id, group)
  }
  // A group of one is just a card that runs alone. The id comes from the first card, so a group
  // that starts with "a" is "b-a".
  const bundles = groups
    .filter(({ cardIds }) => cardIds.length > 1)
    .map(({ first, cardIds }) => ({ id: `b-${first.cardId}`, cardIds }))
  return [...bundles, ...split]
}

/** The bundles of a run whose cards still run together. */
export const activeBundles = ({ bundles = [] }: Pick<AutopilotRun, 'bundles'>): readonly PlanBundle[] =>
  bundles.filter(({ split, cardIds }) => !split && cardIds.length > 1)

/** The bundles that Optimize offers among the cards in To do. */
export const boardBundles = (
  board: readonly BoardCard[],
  agentName: (agentId: string) => string = id => id,
): readonly BundleSuggestion[] => {
  // Takes in both the card that leads a bundle and those that run with it; an empty `runsWith`
  // makes no bundle.
  const bundled = new Set(board.flatMap(({ id, runsWith }) => (runsWith?.length ? [id, ...runsWith] : [])))
  const free = board.filter(
    card => card.column === 'todo' && !isPerson(card.assignee) && !bundled.has(card.id) && !isLargeCard(card),
  )
  // Stands in for a run's plan, so the same rules apply here. Cards without a phase share the
  // empty one and can meet; a card without an assignee is turned away by `mayJoin`.
  const plan = free.map(({ id, sprintId = '', assignee }): PlanEntry => ({
    cardId: id,
    sprintId,
    tag: 'auto',
    agentId: assignee,
  }))
  // Gets the whole board, not just the free cards, so that a wait that leads through any other
  // card is still seen.
  return findBundles({ plan }, board).map(({ id, cardIds }) => {
    const cards = free.filter(card => cardIds.includes(card.id))
    const names = unique(cards.flatMap(({ files = [] }) => files.map(lastPart)))
    // Names three at most: a.ts, ui, b.ts and c.ts become "a.ts, ui, b.ts and 1 more".
    const shown = names.slice(0, 3).join(', ') + (names.length > 3 ? ` and ${names.length - 3} more` : '')
    // The cards of a bundle share one agent, so the first one's assignee speaks for all.
    const agent = agentName(cards[0]?.assignee ?? '')
    return {
      id,
      cardIds,
      reason: `Small cards for ${agent} on the same files (${shown}): one session reads them once.`,
    }
  })
}

/**
 * `first` sets the agent and phase that the others must match, and its card is also the first of
 * `cardIds`. Both collections are filled while the plan is walked.
 */
type Group = { readonly first: PlanEntry; readonly cardIds: string[]; readonly areas: Set<string> }

/**
 * The cards must start together as one task, so one that has left To do or has a task already
 * can't join. Without files there is nothing to tell an overlap by.
 */
const mayJoin = ({ tag, agentId, excluded, skipped }: PlanEntry, card: BoardCard): boolean =>
  tag === 'auto' &&
  Boolean(agentId) &&
  !excluded &&
  !skipped &&
  card.column === 'todo' &&
  !card.taskId &&
  card.difficulty !== 'hard' &&
  Boolean(card.files?.length)

/**
 * Areas must be equal as text, and a file brings only its nearest folder: "src/a/x.ts" has
 * "src/a/" and doesn't meet "src/y.ts", which has "src/".
 */
const fits = (group: Group, { agentId, sprintId }: PlanEntry, areas: readonly string[]): boolean =>
  group.first.agentId === agentId &&
  group.first.sprintId === sprintId &&
  group.cardIds.length < MOST_CARDS &&
  areas.some(area => group.areas.has(area))

/** Where a card works: its files, and their folders below the top. Cards that share one of these overlap. */
const areasOf = ({ files = [] }: BoardCard): readonly string[] =>
  files
    .map(path => path.trim().replace(/^\.\//, ''))
    .filter(path => !path.includes('*'))
    .flatMap(path => [path, path.slice(0, path.lastIndexOf('/') + 1)])
    .filter(Boolean)

type BundledWork = { readonly id: string; readonly title: string; readonly brief: string }

/** The brief of a task that does several cards. */
export const bundleBrief = (cards: readonly BundledWork[]): string =>
  cards.map(({ title, brief }) => `## ${title}\n\n${brief.trim()}`).join('\n\n')

/** What an agent is told of the cards in such a brief. */
export const bundleRules = (cards: readonly Pick<BundledWork, 'id' | 'title'>[]): string =>
  [
    `This task covers ${cards.length} small cards on the same files. They run together in one session so the files are read once. Do all of them.`,
    cards.map(({ id, title }) => `- Card ${id}: ${title}`).join('\n'),
    'At the end of your report, add one line per card, exactly: "<card id>: <what you did, in one line>".',
  ].join('\n\n')

/** What the report on a bundle says of one of its cards. */
export const bundleOutcome = (report: string, cardId: string): string => {
  // The first line that names the card and says something counts; a line with nothing after the
  // colon is passed over.
  for (const line of report.split('\n')) {
    // Agents may write the lines as a list, so bullets and indents go first.
    const said = line.replace(/^[\s*-]+/, '')
    const name = [cardId, `\`${cardId}\``].find(each => said.startsWith(each))
    // The colon has to follow the id directly, so a line for "a12" isn't taken for card "a1": what
    // is left, "2: …", doesn't match.
    const outcome = name && /^\s*:\s*(.+)/.exec(said.slice(name.length))?.[1]?.trim()
    if (outcome) return cutText(outcome, LONGEST_OUTCOME)
  }
  // Reached when the report has no usable line for the card, so the caller always gets a text to
  // show.
  return 'Done in the bundled task.'
}
