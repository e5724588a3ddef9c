/** What the planner of a run is asked, and what code finds out about the cards before that. */
import { cutText } from '../../basics/cutText'
import { type BoardCard, type BoardColumn, byPlace, isUnstartedColumn } from '../../board/board'
import { isFollowUp, workOf } from '../../tasks/followUps'
import { AUTOPILOT_NEEDS, type RunPhase } from '../autopilot'
import { oneLine } from '../cardLines'

/**
 * Both requests below that name a tool, autopilot_plan and autopilot_recheck, count on this: their
 * outcome comes back as one tool call, not as prose.
 */
export const PLANNER_ROLE =
  "You plan this project's Autopilot runs: order the cards, group them into phases, tag what needs the user and estimate costs. You answer only by calling the tool you're asked to call, once."

/** A card that looks like work which is done or under way. */
type CoveredCard = {
  readonly cardId: string
  readonly matchId: string
  readonly matchTitle: string
  readonly column: BoardColumn
}

type DuplicatePair = { readonly a: string; readonly b: string }

/**
 * Gives at most one match for each card to plan, and no entry for a card without one. The result
 * is meant for `covered` in the planner's context, where it's offered as something to check and
 * drops no card by itself.
 */
export const alreadyCovered = (
  cards: readonly BoardCard[],
  board: readonly BoardCard[],
): readonly CoveredCard[] => {
  // A card that is planned while it's already in a started column would otherwise be compared with
  // itself and be reported as its own earlier work.
  const planned = new Set(cards.map(({ id }) => id))
  const begun = withWork(board.filter(({ id, column }) => !isUnstartedColumn(column) && !planned.has(id)))
  return withWork(cards).flatMap(({ card, work }) => {
    // The search stops at the first match in the board's order, so further cards that look alike
    // go unreported.
    const match = begun.find(other => isFollowUp(work, other.work))?.card
    return match ? { cardId: card.id, matchId: match.id, matchTitle: match.title, column: match.column } : []
  })
}

/** The pairs of cards that look alike, the earlier one first. Pairs within those `planned` already are known. */
export const findDuplicates = (
  cards: readonly BoardCard[],
  planned: readonly BoardCard[] = [],
): readonly DuplicatePair[] => {
  // The planned cards have to come first, because the slice below tells new cards from them by
  // position alone. A card in both lists would be compared with itself.
  const all = withWork([...planned, ...cards])
  // Each pair needs a later card, and that one must be new. With x and y planned and one new card,
  // x and y both start at index 2 and meet only the new card, so x with y isn't looked at again.
  // The new card starts at 3 and meets nothing. The `index + 1` keeps new cards from meeting
  // themselves or giving a pair twice.
  return all.flatMap((a, index) =>
    all
      .slice(Math.max(index + 1, planned.length))
      .flatMap(b => (isFollowUp(a.work, b.work) ? { a: a.card.id, b: b.card.id } : [])),
  )
}

/**
 * What is left out or empty here leaves no trace in the prompt, not even a heading.
 */
type PlanContext = {
  readonly duplicates?: readonly DuplicatePair[]
  readonly covered?: readonly CoveredCard[]
  /** The names of the project's plan documents. */
  readonly planDocs?: readonly string[]
  readonly instructions?: string | undefined
}

/**
 * Sections are joined by a blank line, and an empty context is filtered out. The lists of cards
 * and team stay even when empty, and then say “(nothing)”.
 */
export const runPlanPrompt = (
  cards: readonly BoardCard[],
  board: readonly BoardCard[],
  team: readonly { readonly id: string; readonly name: string; readonly role: string }[],
  perCardUsd: number,
  context: PlanContext = {},
): string => {
  // Duplicates can name cards that are planned already and so aren't in `cards`, which is why the
  // board's titles are needed too. For an id in both, the board's title wins, as it's set last.
  const titles = new Map([...cards, ...board].map(({ id, title }) => [id, title]))
  // Sorting by place first makes the cut below keep the last ones in that order. `toSorted`
  // copies, so the caller's board keeps its order.
  const done = board.filter(({ column }) => column === 'done').toSorted(byPlace)
  // Cards that are being planned aren't left out here, unlike in `alreadyCovered`.
  const going = board.filter(({ column }) => column === 'doing' || column === 'review')
  return [
    '[Autopilot] The user wants the board run on Autopilot. Plan the run and call autopilot_plan once; the user approves it in one go, and then the cards run without asking.',
    list('Cards to plan:', cards.map(cardToPlan)),
    list(
      'Already done:',
      done.slice(-DONE_SHOWN).map(({ title }) => title),
    ),
    list(
      'In progress:',
      going.map(({ title, column }) => `${title} (${column})`),
    ),
    list(
      'Your team:',
      team.map(({ id, name, role }) => `${id}: ${name}, ${role}`),
    ),
    rules(perCardUsd),
    contextText(context, id => titles.get(id) ?? id),
  ]
    .filter(Boolean)
    .join('\n\n')
}

/**
 * Every part is guarded by a length or a trimmed text. An empty one becomes 0 or '', which the
 * filter removes, so no context at all gives '' and the prompt then ends with the rules.
 */
const contextText = (
  { duplicates = [], covered = [], planDocs = [], instructions = '' }: PlanContext,
  titleOf: (cardId: string) => string,
): string => {
  // The id goes along with the title because the planner has to name cards by id in its call.
  const named = (id: string): string => `${id} “${titleOf(id)}”`
  return [
    duplicates.length &&
      list(
        'Possible duplicates (if one is the same work as the other, list the pair in `duplicates`; the user decides whether to merge):',
        duplicates.map(({ a, b }) => `${named(a)} and ${named(b)}`),
      ),
    covered.length &&
      list(
        'Possibly already done or under way (check before planning them):',
        covered.map(
          ({ cardId, matchTitle, column }) => `${named(cardId)} looks like “${matchTitle}” (${column})`,
        ),
      ),
    planDocs.length && `Plans in docs/plan/: ${planDocs.join(', ')}`,
    instructions.trim() && `Project instructions:\n${cutText(instructions.trim(), 8000)}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** What follows the prompt when only new cards are to be placed. */
export const updateRequest = (phases: readonly RunPhase[]): string =>
  `${list(
    'This is an update of a plan already made; return only the cards above. Existing phases:',
    phases.map(({ id, goal }) => `${id}: ${goal}`),
  )}
Put each new card in an existing phase (set that phase's \`phaseId\`) or in a new one. Give each phase an aim, and a budget for the cards you add to it.`

/** Asks whether the cards after one still fit, now that its approach has changed. */
export const recheckRequest = (changedId: string, held: readonly BoardCard[]): string =>
  `${list(
    '[Autopilot] This report says the approach changed. These cards come after it and wait until you re-check their plans:',
    held.map(
      ({ id, title, description }) => `${id}: ${title}\n  Brief: ${oneLine(description, LONGEST_BRIEF)}`,
    ),
  )}
Call autopilot_recheck with cardId "${changedId}": no changes if they all still fit, or the new brief for each that doesn't (the user approves those).`

/**
 * Counted from the end of the sorted list: of 31 done cards, the first one is dropped.
 */
const DONE_SHOWN = 30
/**
 * Counted after the text is put on one line. It holds for the recheck request as well as for the
 * plan.
 */
const LONGEST_BRIEF = 600
const LONGEST_DONE_WHEN = 300

/** Each card's words are then worked out once, however many others it is compared with. */
const withWork = (cards: readonly BoardCard[]) => cards.map(card => ({ card, work: workOf(card) }))

/**
 * An empty list says so, which tells the planner that there is nothing, rather than leaving it to
 * wonder about a missing section. Only an item's first line gets the dash, so longer items indent
 * their other lines themselves.
 */
const list = (heading: string, items: readonly string[]): string =>
  [heading, ...(items.length ? items : ['(nothing)']).map(item => `- ${item}`)].join('\n')

/**
 * Gives, for instance, “a: Soup (after: b, c) (estimate: $2)” and then the indented brief. The
 * estimate is compared with undefined so that $0 is still shown. A missing brief reads “(none)”,
 * while a blank `doneWhen` leaves its line out.
 */
const cardToPlan = ({ id, title, assignee, blockedBy, estimate, description, doneWhen }: BoardCard): string =>
  [
    `${id}: ${title}`,
    assignee && ` (assigned: ${assignee})`,
    blockedBy?.length && ` (after: ${blockedBy.join(', ')})`,
    estimate?.usd !== undefined && ` (estimate: $${estimate.usd})`,
    `\n  Brief: ${oneLine(description, LONGEST_BRIEF) || '(none)'}`,
    doneWhen?.trim() && `\n  Done when: ${oneLine(doneWhen, LONGEST_DONE_WHEN)}`,
  ]
    .filter(Boolean)
    .join('')

/**
 * The two tags must stay spelled as the run's rules compare them, since a card runs by itself only
 * when tagged "auto". The needs come from the shared list, but their explanation in brackets is
 * written by hand and has to be kept in step with it. The limit is only told to the planner here,
 * not enforced.
 */
const rules = (perCardUsd: number): string => `For each card:
- Order the cards by what depends on what, and give each its \`after\` cards by id.
- Check its brief against what is done and in progress. Say in \`reason\` when it is stale, duplicated or already done.
- Tag it "auto" or "needs-you". It needs the user when it needs one of: ${AUTOPILOT_NEEDS.join(', ')} (a sign-in, a key or secret, a payment, a manual step, a decision only the user can make, or something outside this project). Then give the \`need\` and the \`reason\`.
- Pick its agent by id. Keep cards on the same area with the same agent, back to back.
- Estimate its cost in dollars. The limit for one card is $${perCardUsd}.
- Give its difficulty: light (a small copy, style or one-spot fix), standard, or hard (a large or core change). That picks the model it starts on.
- Give its specific \`files\` when it names none, or only folders. Cards whose files don't overlap run at the same time, and a card with no files runs alone.
- List cards that are the same work, even in other words, in \`duplicates\`: which to keep, which to drop and why. Keep both in the phases, because the user decides whether they merge.
Group the cards into phases in the order they run, each with a short aim, its cards in order and a budget. A phase starts when the one before it has nothing left to run, and ends when its cards are done, not by time. Don't start any work yourself.`
