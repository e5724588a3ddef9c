/** The buttons that answer what needs the person, and those that change what comes next. */
import { parkChoice } from '../../../../src/shared/board/board'
import type { OfficeAction } from '../../../../src/shared/channels/actions'
import { withAmount } from '../../../../src/shared/focused/needs/blockers'
import { raisedCap } from '../../../../src/shared/planning/runLines'
import { runBlockers } from '../../../../src/shared/planning/runWords'
import { trayRows } from '../../../../src/shared/tasks/trayRows'
import { standingsOf } from '../../../../src/window/app/state/standings'
import { officeNeeds } from '../../../../src/window/focused/needs/officeNeeds'
import { step, type Step } from '../../core/walk'
import { inWindow } from '../screens'
import type { Shop } from '../shop'

/** The cards that a press has go on. */
const goOn = ({ office }: Shop, action: OfficeAction): readonly string[] => {
  // An action that isn't named here has no card go on as far as the ledger knows. One that starts
  // work on a card needs a case of its own, or that work looks as if nobody asked for it.
  switch (action.type) {
    case 'card_answer':
    case 'card_delegate':
    case 'wait_stop':
      return [action.id]
    case 'cards_delegate':
      return action.ids
    case 'blocker_retry':
      return [action.cardId]
    case 'task_retry':
    case 'task_promote': {
      // The action names a task while the ledger holds cards, and a task may have no card.
      const card = office.cardForTask(action.taskId)
      return card ? [card.id] : []
    }
    case 'autopilot_fix':
      // For `card:c3` the match is cut down to `c3`. A blocker of the whole run doesn't match and
      // gives no card; `resumes` deals with that one.
      return /^card:(.+)/.exec(action.blockerId)?.slice(1) ?? []
    default:
      return []
  }
}

/** Whether it has the whole run go on. */
const resumes = (action: OfficeAction): boolean =>
  action.type === 'autopilot_resume' ||
  (action.type === 'autopilot_fix' && !action.blockerId.startsWith('card:'))

/**
 * Such a press answers what was asked and yet has the card rest. `press` must therefore ask this
 * before it notes a start.
 */
const putsOff = (action: OfficeAction): boolean =>
  (action.type === 'autopilot_fix' && action.fix === 'skip') ||
  (action.type === 'card_answer' && /^(?:Back|Stop)/.test(parkChoice(action.answer) ?? ''))

/**
 * Notes what a press means for each card, then does it. All of that is read from the office first,
 * since the action may change or remove what is looked up: a dismissed report, for one, is needed
 * for its task's id.
 */
const press = async (shop: Shop, action: OfficeAction): Promise<void> => {
  const { ledger, office } = shop
  const cardIds = goOn(shop, action)
  if (putsOff(action)) ledger.hold(cardIds, 'put off')
  else {
    ledger.start(cardIds)
    for (const id of cardIds) ledger.because(office.board.get(id)?.taskId, 'started again')
  }
  // The whole run goes on, so this takes all its open cards and not only those that the action
  // names.
  if (resumes(action)) ledger.goOn(office.openRunCards().map(({ card }) => card.id))
  if (action.type === 'inbox_dismiss') {
    const report = office.state.taskInbox.find(({ id }) => id === action.id)
    if (report) ledger.putAway(report.taskId)
  }
  // The same cards may be put to the manager again.
  if (action.type === 'send') ledger.askAgain(/^Nobody on the team can do/)
  await shop.act(action)
}

/** Tasks that wait for their turn. */
const queued = ({ isOpen, computer }: Shop) =>
  isOpen ? computer.office.state.tasks.list.filter(({ status }) => status === 'queued') : []

/**
 * Rows without a blocker are dropped. What each agent is doing plays no part here, so the function
 * that would tell it gives nothing.
 */
const blockedRows = (shop: Shop) =>
  shop.isOpen
    ? trayRows(standingsOf(inWindow(shop)), () => undefined).flatMap(({ card, blocked }) =>
        blocked ? { card, blocked } : [],
      )
    : []

/**
 * What needs the person is answered in one of two ways: in the simple view by the buttons that it
 * shows, in the developer view by the blockers of the run. The steps further down don't depend on
 * the view.
 */
export const BUTTON_STEPS: readonly Step<Shop>[] = [
  step(
    shop =>
      shop.isOpen && shop.view === 'simple'
        ? officeNeeds(inWindow(shop)).items.flatMap(({ title, buttons, story }) =>
            [...buttons, ...(story?.primary ? [story.primary] : [])].flatMap(({ label, action }) =>
              // A hire is a project of its own.
              action && action.type !== 'recommend_team' ? { title, label, action } : [],
            ),
          )
        : [],
    async (shop, { title, label, action }) => {
      // The new cap is worked out before the press, from the window's copy, which is where the
      // buttons come from too.
      const { autopilot, board } = inWindow(shop)
      await press(shop, withAmount(action, raisedCap(autopilot, board)))
      return `The owner presses “${label}” at “${title}”.`
    },
    4,
  ),
  step(
    shop =>
      shop.isOpen && shop.view === 'developer'
        ? runBlockers(shop.office.state.autopilot).filter(({ askerId }) => !askerId)
        : [],
    async (shop, { id: blockerId, title, primary: { fix }, options = [] }) => {
      const { autopilot, board } = inWindow(shop)
      // Amount and answer go along with every fix, whichever it is, so that one step covers all
      // kinds of blockers.
      const more = { usd: raisedCap(autopilot, board), answer: options[0] ?? 'Blue' }
      await press(shop, { type: 'autopilot_fix', blockerId, fix, ...more })
      return `The person answers what holds up the run (${fix}): “${title}”.`
    },
    2,
  ),
  step(queued, async (shop, { id: taskId, title }) => {
    await press(shop, { type: 'task_promote', taskId })
    return `The person has “${title}” done before all else.`
  }),
  step(
    shop => queued(shop).filter(({ paused }) => !paused),
    async (shop, { id: taskId, title }) => {
      // This doesn't go through `press`, which knows no hold for taking a task off the queue. The
      // card has to be found while the task is still there.
      const card = shop.office.cardForTask(taskId)
      if (card) shop.ledger.hold([card.id], 'took off the queue')
      await shop.act({ type: 'task_remove', taskId })
      return `The person takes “${title}” off the queue.`
    },
  ),
  step(
    shop => blockedRows(shop).filter(({ blocked }) => !blocked.asks),
    async (shop, { blocked: { cardId, title } }) => {
      await press(shop, { type: 'blocker_retry', cardId })
      return `The person has “${title}” go on, for which others wait.`
    },
  ),
  step(blockedRows, async (shop, { blocked: { cardId, title } }) => {
    // The id is that of the card in the way, not of the one that waits for it. The first is held
    // as done, while the second is now free to go on.
    shop.ledger.hold([cardId], 'called done')
    await shop.act({ type: 'blocker_done', cardId })
    return `The person calls “${title}” done, for which others wait.`
  }),
  step(
    shop => shop.cardsIn('todo', 'doing', 'review').filter(({ waiting }) => waiting),
    async (shop, { id, title }) => {
      await press(shop, { type: 'wait_stop', id })
      return `The person has “${title}” wait no longer.`
    },
  ),
  step(
    shop => shop.cardsIn('todo', 'backlog'),
    async (shop, { id, title, assignee }) => {
      // Ada's cards go to Ben and all others to Ada, also those that the person had or nobody did,
      // so the card always changes hands.
      const agentId = assignee === 'ada' ? 'ben' : 'ada'
      await press(shop, { type: 'card_delegate', id, agentId })
      return `The person hands “${title}” to ${shop.office.nameOf(agentId)}.`
    },
  ),
  step(
    shop => shop.cardsIn('todo', 'doing', 'review'),
    async (shop, { id, title }) => {
      // Held before it is gone, so that nothing may go on with it. The word boundary in the
      // pattern below keeps “Card 1” from also matching “Card 12”, whose question must not be
      // allowed again.
      shop.ledger.hold([id], 'deleted')
      // Another card of that name is asked about in the same words.
      shop.ledger.askAgain(new RegExp(`^Turn this board card[^]*${title}\\b`))
      await shop.act({ type: 'card_delete', id })
      return `The person deletes “${title}”.`
    },
  ),
]
