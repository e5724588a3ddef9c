/** Autopilot runs and sprints. */
import { goActions, isAheadInWeek, planGoesOn, planSteps } from '../../../../src/shared/focused/plan'
import { planEstimate } from '../../../../src/shared/planning/estimates'
import { runLive } from '../../../../src/shared/planning/run/runRules'
import { disk } from '../../core/disk'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

/**
 * Gives the open shop as a list of one when its run has one of these statuses, otherwise an empty
 * list. Steps take their choices as lists, so an empty one leaves a step nothing to act on.
 */
const runs = (shop: Shop, ...statuses: readonly string[]): readonly Shop[] =>
  shop.isOpen && statuses.includes(shop.office.state.autopilot.status) ? [shop] : []

/** What a press of Start starts: the cards that the plan shows as chosen. */
const chosen = ({ office }: Shop): readonly string[] =>
  office.state.autopilot.plan.flatMap(({ cardId, excluded, skipped }) => (excluded || skipped ? [] : cardId))

/** What a run would start. One that only waits for others has begun, or was started by hand, and may finish. */
const open = ({ office }: Shop): readonly string[] =>
  office.openRunCards().flatMap(({ card }) => (card.column === 'todo' && !card.waiting ? card.id : []))

/**
 * The first function of a step lists what it can act on, the second gets the shop and one entry of
 * that list. Where a step tells the ledger something, it does so before the action, so that the
 * ledger already knows what to expect when the office reacts.
 */
export const RUN_STEPS: readonly Step<Shop>[] = [
  step(
    shop => (shop.cardsIn('todo').length ? runs(shop, 'idle', 'finished') : []),
    async ({ act, ledger }) => {
      ledger.askAgain(/^\[Autopilot\]/)
      await act({ type: 'autopilot_start' })
      return 'The person has a run planned for all of To do.'
    },
    3,
  ),
  step(
    shop => (runs(shop, 'awaiting').length ? shop.office.state.autopilot.plan : []),
    async ({ act, office }, { cardId, selected }) => {
      // A card counts as ticked unless selected is false, so undefined is ticked too: undefined or
      // true sends false, and false sends true.
      await act({ type: 'autopilot_select', cardId, selected: selected === false })
      return `The person ${selected === false ? 'ticks' : 'unticks'} “${office.titleOf(cardId)}” in the plan.`
    },
  ),
  step(
    // Start is dimmed while nothing is ticked.
    shop => runs(shop, 'awaiting').filter(({ office }) => planEstimate(office.state.autopilot).count),
    async shop => {
      // Read once, before the run begins, so that the ledger and the sentence name the same cards
      // even if the action changes the plan.
      const cards = chosen(shop)
      shop.ledger.start(cards)
      await shop.act({ type: 'autopilot_run' })
      return `The person starts the plan: ${cards.map(id => `“${shop.office.titleOf(id)}”`).join(', ')}.`
    },
    4,
  ),
  step(
    shop =>
      shop.isOpen && shop.view === 'simple' ? planSteps(shop.office.snapshot()).steps.slice(0, 1) : [],
    async ({ act, office, ledger }) => {
      const { steps } = planSteps(office.snapshot())
      // The plan names tasks while the ledger counts cards, so an id is turned into that of its
      // card. A task without a card keeps its own id.
      ledger.start(steps.map(({ id }) => office.cardForTask(id)?.id ?? id))
      ledger.askAgain(/^\[Autopilot\]/)
      // The actions are worked out once, from the state before the first of them, then done one
      // after the other.
      for (const action of goActions(office.snapshot())) await act(action)
      return `The owner says Go to the manager's plan: ${steps.map(({ title }) => `“${title}”`).join(', ')}.`
    },
    3,
  ),
  step(
    shop => (shop.isOpen && shop.view === 'simple' && planGoesOn(shop.office.snapshot()) ? [shop] : []),
    async ({ act, office, ledger }) => {
      const active = office.sprints.flatMap(({ id, status }) => (status === 'active' ? id : []))
      // A waiting card is left out first. Then a card needs to be in the run or in an active
      // sprint, and one that belongs to a standing job needs to be in the run itself: its sprint
      // alone isn't enough.
      const ahead = office.board
        .inColumn('todo')
        .filter(({ waiting }) => !waiting)
        .filter(({ id, sprintId = '' }) => office.isInRun(id) || active.includes(sprintId))
        // A standing job has its own days, also where its last card got into the plan.
        .filter(({ id, taskId }) => office.isInRun(id) || !office.taskById(taskId)?.routineId)
      const inWeek = office.state.tasks.list
        .filter(isAheadInWeek)
        .flatMap(({ id }) => office.cardForTask(id)?.id ?? [])
      ledger.hold([...ahead.map(({ id }) => id), ...inWeek], 'stopped with the plan')
      await act({ type: 'plan_stop' })
      return 'The owner stops the plan.'
    },
  ),
  step(
    shop => runs(shop, 'running', 'waiting'),
    async shop => {
      shop.ledger.hold(open(shop), 'paused')
      await shop.act({ type: 'autopilot_pause' })
      return 'The person pauses the run.'
    },
  ),
  step(
    shop => runs(shop, 'paused'),
    async shop => {
      // Worked out anew rather than remembered from the pause, so a card that has left To do since
      // then isn't in it.
      shop.ledger.goOn(open(shop))
      await shop.act({ type: 'autopilot_resume' })
      return 'The person has the run go on.'
    },
    2,
  ),
  step(
    shop => runs(shop, 'checkpoint'),
    async ({ act }) => {
      await act({ type: 'autopilot_continue' })
      return 'The person has the run go on after its phase.'
    },
    2,
  ),
  step(
    shop => (shop.isOpen && runLive(shop.office.state.autopilot) ? [shop] : []),
    async shop => {
      shop.ledger.hold(open(shop), 'stopped with the run')
      await shop.act({ type: 'autopilot_stop' })
      return 'The person stops the run.'
    },
  ),
  step(
    shop => (shop.cardsIn('todo').some(({ sprintId }) => !sprintId) ? [shop] : []),
    async shop => {
      const { office, computer } = shop
      // The counter is shared with the steps that add ideas and jobs, so a number isn't used
      // twice: after “Idea 4”, the next sprint is s5.
      shop.cards += 1
      const id = `s${shop.cards}`
      const cards = shop.cardsIn('todo').filter(({ sprintId }) => !sprintId)
      const cardIds = cards.map(card => card.id)
      office.sprints = [
        ...office.sprints,
        { id, goal: id, status: 'planning', createdAt: Date.now(), cardIds, burndown: [] },
      ]
      // The link goes both ways: the sprint lists its cards, and each card names its sprint. Both
      // have to be written, or one side wouldn't know of the other.
      for (const card of cards) office.saveCard({ id: card.id, sprintId: id })
      office.saveSprints()
      await computer.settle()
      return `The person plans a sprint with ${cards.map(({ title }) => `“${title}”`).join(', ')}.`
    },
  ),
  step(
    ({ isOpen, computer }) =>
      isOpen ? computer.office.sprints.filter(({ status }) => status === 'planning') : [],
    async ({ act, ledger, office }, { id }) => {
      // What was only planned for it begins now, without another word where the team may start work by itself.
      const due = office.board.inSprint(id).filter(({ column }) => column !== 'backlog')
      ledger.start(due.map(card => card.id))
      await act({ type: 'sprint_start', id })
      return `The person starts the sprint “${id}”.`
    },
    2,
  ),
  step(
    // Without room or its drive, the settings say that they can't be saved.
    ({ isOpen }) => [isOpen && !disk.isFull && !disk.isAway].filter(Boolean),
    async ({ computer, office }) => {
      const autoApproveTasks = !office.settings.autoApproveTasks
      computer.set({ autoApproveTasks })
      await computer.settle()
      return `From now on, the team ${autoApproveTasks ? 'starts work by itself' : 'asks before it starts work'}.`
    },
  ),
]
