/** What holds a live run up: a short list of root causes, each with the buttons that clear it. */
import { accountReason, accountRemedy, needsCredit } from '../../accounts/apiErrors'
import { clock } from '../../basics/clock'
import { dollars } from '../../basics/dollars'
import { unique } from '../../basics/lists'
import { capitalized, plural } from '../../basics/words'
import { type BoardCard, type CardInput, stoppedForOldFailure } from '../../board/board'
import { type Board, type CardLookup, lookupIn } from '../../board/cardIndex'
import { isStopPark } from '../../tasks/budgetStops'
import type { AccountPause, AutopilotRun, Blocker, CardRef, PlanEntry } from '../autopilot'
import { fix, inRun, SAVE, SKIP, TRY } from '../autopilotFixes'
import { awaitsApproval, depsOf, failureIn, runLive } from './runRules'

/** Why a run doesn't start the jobs of a sprint that is paused. */
export const SPRINT_PAUSED = "Its sprint's budget is used. Raise that on the board to go on."

/** Why it doesn't start one that was begun on another computer. */
export const GOES_ON_ELSEWHERE = "Its work isn't on this computer."

/** A new plan for the cards after one, which the person has yet to decide about. */
type OpenReplan = { readonly proposalId: string; readonly changedCardId: string }

/** Who waits in its chat for the person's answer. */
export type Asker = { readonly id: string; readonly name: string }

/**
 * The account first, then what holds the most cards. `landing` are the cards that move on by themselves right now, and
 * `askers` the agents that wait for an answer, by the cards they work on.
 */
export const blockers = (
  run: AutopilotRun,
  board: Board,
  landing: Pick<ReadonlySet<string>, 'has'> = new Set(),
  replans: readonly OpenReplan[] = [],
  askers: ReadonlyMap<string, Asker> = new Map(),
): readonly Blocker[] => {
  if (!runLive(run)) return []
  const { plan, account, pausedAtCap, budgetUsd } = run
  const cards = lookupIn(board)
  const open = openEntries(plan, cards)
  // Takes ids rather than cards, so an id that the board no longer has still counts and shows
  // itself as the title.
  const holding = (ids: readonly string[]): Pick<Blocker, 'unblocks' | 'waiting'> => ({
    unblocks: ids.length,
    waiting: ids.map((cardId): CardRef => ({ cardId, title: cards.get(cardId)?.title ?? cardId })),
  })
  // Used for what stops the whole run: each open card counts as held, whatever its links say.
  const everything = () => ({ secondary: [], ...holding(open.map(({ card }) => card.id)) })
  const heldBy = ({ agentIds }: AccountPause) => {
    // A pause that names agents holds just the cards assigned to them. Without agentIds it holds
    // all that is open.
    const own = open.flatMap(({ card }) => (agentIds?.includes(card.assignee ?? '') ? card.id : []))
    return agentIds ? { secondary: [], ...holding(own) } : everything()
  }

  const found = open.flatMap(({ entry, card }): readonly Blocker[] => {
    // What stopped at a cap of the run or the whole project goes on once that is raised.
    if (entry.skippedBy || isCapPark(card.needsInput) || isStopPark(card.needsInput)) return []
    // Kept as a function because it walks the plan again and again. Cards without a cause return
    // before it is called.
    const held = () => holding(waitingOn(card.id, plan, cards))
    const asker = askers.get(card.id)
    const cause = asker
      ? askerCause(asker)
      : causeOf(entry, card, landing.has(card.id), () => held().unblocks)
    if (!cause) return []
    // Order matters in this spread. A cause may replace the title and the Skip button, as a review
    // does with its empty `secondary`, while the counts come last and can't be replaced.
    return [
      { id: `card:${card.id}`, cardId: card.id, title: card.title, secondary: [SKIP], ...cause, ...held() },
    ]
  })
  const asked = replans.map(({ proposalId, changedCardId }): Blocker => {
    // These cards carry the changed card's id in `heldBy`. Whatever waits on them is held too, and
    // `unique` below counts a card once when it is reached both ways.
    const held = open.flatMap(({ entry, card }) => (entry.heldBy === changedCardId ? card.id : []))
    const behindThem = held.flatMap(id => waitingOn(id, plan, cards))
    const title = cards.get(changedCardId)?.title ?? changedCardId
    return { id: `replan:${proposalId}`, ...replanCause(title), ...holding(unique([...held, ...behindThem])) }
  })
  const cap = pausedAtCap && budgetUsd !== undefined ? [{ ...capCause(budgetUsd), ...everything() }] : []
  // The account stays outside the sort, so it leads even when it holds fewer cards. The sort is
  // stable: on equal counts the cap comes before the replans, and those before single cards, which
  // keep plan order.
  return [
    ...(account ? [{ ...accountCause(account), ...heldBy(account) }] : []),
    ...[...cap, ...asked, ...found].toSorted((a, b) => b.unblocks - a.unblocks),
  ]
}

/** The run's cards that wait on one, directly or through others, in the order found. */
const waitingOn = (cardId: string, plan: readonly PlanEntry[], board: Board): readonly string[] =>
  behind(cardId, plan, board, (entry, card) => [...depsOf(entry, card), entry.skippedBy ?? ''])

/** The same by their links alone. */
export const dependentsOf = (cardId: string, plan: readonly PlanEntry[], board: Board): readonly string[] =>
  behind(cardId, plan, board, depsOf)

/** What a card asks that stopped because the run is at its cap. */
export const capQuestion = (capUsd: number): string => `${CAP_OPENING}${dollars(capUsd)} cap is used.`

/**
 * Recognises the park by its opening words, so `capQuestion` has to go on starting with the same
 * constant. The amount after it may differ.
 */
export const isCapPark = (park: CardInput | undefined): boolean =>
  park?.reason === 'budget' && park.question.startsWith(CAP_OPENING)

/** Why a card stopped that may get one more go. */
export const RAN_OUT = {
  turns: 'It used all its turns before finishing',
  loop: 'It went several turns without getting anywhere',
} as const

const CAP_OPENING = "The Autopilot run's "
const CARRY_ON = fix('carry-on', 'Carry on')
const RAISE = fix('raise-budget', 'Raise budget')

/** The cards that are still to be done in the run. */
const openEntries = (plan: readonly PlanEntry[], cards: CardLookup) =>
  plan.flatMap(entry => {
    const card = cards.get(entry.cardId)
    return card && card.column !== 'done' && inRun(entry) ? { entry, card } : []
  })

/**
 * Collects all that waits on a card, through any number of links. `waitsOn` decides what counts as
 * a link. Only open cards take part, so a chain that runs through a finished card ends there.
 */
const behind = (
  cardId: string,
  plan: readonly PlanEntry[],
  board: Board,
  waitsOn: (entry: PlanEntry, card: BoardCard) => readonly string[],
): readonly string[] => {
  const open = openEntries(plan, lookupIn(board)).map(
    ({ entry, card }) => [card.id, waitsOn(entry, card)] as const,
  )
  const found = new Set([cardId])
  // Passes repeat until one adds nothing, since the plan may list a card before the one it waits
  // on. With c after b, b after a, and the plan in the order c, b: the first pass adds b, the
  // second c, the third nothing. Circular links end too, because the set only grows.
  for (let known = 0; known < found.size;) {
    known = found.size
    for (const [id, others] of open) if (others.some(other => found.has(other))) found.add(id)
  }
  // A set keeps insertion order, so the first element is the card that was asked about, which
  // doesn't wait on itself.
  return [...found].slice(1)
}

type Cause = Pick<Blocker, 'kind' | 'reason' | 'primary'> & Partial<Blocker>
type RunCause = Cause & Pick<Blocker, 'id' | 'title'>

const accountCause = ({
  reason,
  resumeAt,
  isUnreached,
  forPerson,
  agentIds,
  services,
}: AccountPause): RunCause => {
  const account = { id: 'account', kind: 'account' } as const
  // Comes before the look at `resumeAt`, so a lost connection never reads as a sign-in problem or
  // a usage limit.
  if (isUnreached) {
    const then = forPerson
      ? 'The run waits until you try again.'
      : 'The run goes on by itself as soon as it does.'
    return {
      ...account,
      title: forPerson ? 'Bad connection' : 'No connection',
      reason: `${reason} ${then}`,
      primary: fix('carry-on', 'Try now'),
      isUnreached,
      ...(forPerson && { forPerson }),
    }
  }
  // Without a time to resume at, the person has to act. Missing credit gets a button that tries
  // again, and the rest one that signs in.
  if (resumeAt === undefined) {
    const remedy = accountRemedy(reason)
    const what = agentIds ? 'These cards wait' : 'Nothing starts'
    const isUnpaid = needsCredit(reason)
    return {
      ...account,
      title: `${capitalized(remedy)} to carry on`,
      reason: `${accountReason(reason)} ${what} until you ${remedy}.`,
      primary: isUnpaid ? fix('carry-on', 'Try now') : fix('sign-in', 'Sign in'),
      ...(isUnpaid && { needsCredit: true }),
      ...(services && { ofService: true }),
    }
  }
  const resumes = `Resumes at ${clock(resumeAt)}`
  return {
    ...account,
    title: 'Usage limit reached',
    reason: `The account's usage limit is reached. ${resumes}.`,
    primary: fix('carry-on', resumes),
    resumesAt: resumeAt,
  }
}

const capCause = (capUsd: number): RunCause => ({
  id: 'budget',
  kind: 'budget',
  title: "The run's spending cap",
  reason: `The run has spent its ${dollars(capUsd)} cap.`,
  primary: RAISE,
})

const replanCause = (title: string): Omit<RunCause, 'id'> & Pick<Blocker, 'secondary'> => ({
  kind: 'replan',
  title: `“${title}” changed approach`,
  reason: 'The cards after it wait until you have decided about their new plan.',
  primary: fix('see-replan', 'See the new plan'),
  secondary: [],
})

const askerCause = ({ id, name }: Asker): Cause => ({
  kind: 'question',
  reason: `${name} waits for your answer in its chat.`,
  primary: fix('open-chat', 'Open chat'),
  secondary: [],
  askerId: id,
})

/**
 * The first match wins, so the order ranks the causes: a failure, being set aside, a question, a
 * landing error, being stuck, and last an approval. Undefined means that the card itself holds
 * nothing up.
 */
const causeOf = (
  entry: PlanEntry,
  card: BoardCard,
  moves: boolean,
  held: () => number,
): Cause | undefined => {
  const { skipped } = entry
  const { needsInput, landError } = card
  const failed = failureIn(entry, card)
  if (failed) return { kind: 'failed', reason: failed, primary: TRY }
  if (skipped) {
    // Conflict is tested first, so a text that names both a conflict and a budget counts as a
    // conflict. “Skipped: budget used” gives the kind budget and the reason “It was set aside:
    // budget used.”
    const kind = /conflict/i.test(skipped) ? 'conflict' : /budget/i.test(skipped) ? 'budget' : 'failed'
    return { kind, reason: `It was set aside: ${sentence(skipped.replace(/^Skipped:/, ''))}`, primary: TRY }
  }
  // Returns either way, so a parked card is never also looked at for a landing error or an
  // approval.
  if (needsInput) return moves || needsInput.manager === 'asking' ? undefined : parkCause(needsInput)
  if (landError) {
    const { reason, detail, files } = landError
    return {
      kind: 'merge',
      reason,
      detail,
      primary: TRY,
      ...(files?.length && { files, secondary: [SAVE, SKIP] }),
    }
  }
  const stuck = whyStuck(entry, card)
  if (stuck) return { kind: 'stuck', reason: stuck, primary: CARRY_ON }
  if (!awaitsApproval(card, moves)) return undefined
  // Counted only here, as no other cause puts the number in its text.
  const count = held()
  const reason = count
    ? `Approve to let ${plural(count)} continue.`
    : 'Finished and ready for you to approve.'
  return { kind: 'review', reason, primary: fix('approve', 'Approve'), secondary: [] }
}

const parkCause = (park: CardInput): Cause | undefined => {
  const { reason, question, options } = park
  const asked: Cause = {
    kind: 'question',
    reason: question,
    primary: fix('answer', 'Answer'),
    ...(options?.length && { options }),
  }
  // Has to precede the switch, which would otherwise choose by `reason` and could offer another
  // button than Answer.
  if (stoppedForOldFailure(park)) return asked
  switch (reason) {
    case 'usage-limit':
      return undefined // It goes on by itself.
    case 'turns':
    case 'loop':
      return { kind: 'out-of-turns', reason: `${RAN_OUT[reason]}.`, primary: CARRY_ON }
    case 'checks':
    case 'review':
      return { kind: 'failed', reason: question, primary: TRY }
    case 'conflict':
      return { kind: 'conflict', reason: question, primary: TRY }
    case 'budget':
      return { kind: 'budget', reason: question, primary: RAISE }
    default:
      return asked
  }
}

const whyStuck = ({ stalled }: PlanEntry, { column, waiting }: BoardCard): string | undefined => {
  if (column !== 'doing') return column === 'todo' ? stalled : undefined
  const reason = waiting?.blocked?.reason
  if (reason === 'loop') return "It waits on a card that can't be done before it."
  // Any other blocked reason needs `stalled` as well before it blames the card waited on. With no
  // blocked reason, `stalled` speaks for itself, or nothing is stuck.
  return reason === 'not running' || (reason && stalled) ? "It waits on a card that isn't running." : stalled
}

/**
 * Strips the full stops at the end before adding one, so a text that already has its own doesn't
 * end in two.
 */
const sentence = (text: string): string => `${text.trim().replace(/\.+$/, '')}.`
