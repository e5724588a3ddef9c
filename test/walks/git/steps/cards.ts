/** What the person does with cards, and with the app itself. */
import { promote } from '../../../../src/main/checks/promote'
import { gitSync } from '../../../../src/main/git/remote'
import type { OfficeAction } from '../../../../src/shared/channels/actions'
import { BOARD_STEPS } from '../../core/cardSteps'
import { endApp, ENDS, startsApp } from '../../core/ends'
import { step, type Step } from '../../core/walk'
import { WORK, type Workshop } from '../workshop'

/** What the turns wrote that this undoes is taken out on purpose. Gives whether there were any. */
const undoes = async (shop: Workshop, action: OfficeAction): Promise<boolean> => {
  // Listed before the action, so that only turns which this action undid are counted, and not
  // those undone earlier. If 1 was undone before and 2 is undone now, the result is 2 alone.
  const open = shop.office.state.turns.filter(({ undone }) => !undone).map(({ id }) => id)
  await shop.computer.act(action)
  const undone = shop.office.state.turns.filter(turn => turn.undone && open.includes(turn.id))
  // Unless the journal hears of it, `rest` would report the words as lost.
  for (const { id } of undone) shop.undo(id)
  // What was staged stays so, until they unstage it.
  if (undone.length) await shop.run(shop.folder, 'git restore -q --staged .')
  return undone.length > 0
}

/**
 * The steps for turns, isolation, promoting, Sync and ends look at `isOpen` first, and have
 * nothing to act on while the app is closed.
 */
export const CARD_STEPS: readonly Step<Workshop>[] = [
  ...BOARD_STEPS,
  step(
    shop => shop.cardsIn('review').filter(({ landError }) => landError?.files),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_save_edits', id })
      return `The person has their edits saved for ${id}.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('todo', 'doing', 'review').filter(({ assignee }) => assignee !== 'me'),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_save', card: { id, assignee: 'me' } })
      return `The person takes ${id} on themselves.`
    },
  ),
  step(
    shop => shop.cardsIn('todo', 'doing', 'review').filter(({ assignee }) => assignee === 'me'),
    async ({ computer }, { id }) => {
      // Ben is one of the agents whose files the workshop starts with, so the card goes from the
      // person to an agent.
      await computer.act({ type: 'card_save', card: { id, assignee: 'ben' } })
      return `The person gives ${id} to Ben.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('todo', 'doing', 'review'),
    async ({ computer }, { id, column }) => {
      // `column` was read before the move, so the sentence names where the card came from.
      await computer.act({ type: 'card_move', id, column: 'done' })
      return `The person moves ${id} from ${column} to Done.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('doing', 'review'),
    async ({ computer }, { id, column }) => {
      // Assignee and column change in one action here, while the steps above change them one at a
      // time.
      await computer.act({ type: 'card_save', card: { id, assignee: 'me', column: 'done' } })
      return `The person takes ${id} from ${column}, and has done it.`
    },
  ),
  step(
    shop => shop.cardsIn('doing', 'review'),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_move', id, column: 'todo' })
      return `The person moves ${id} back to To do.`
    },
  ),
  step(
    shop => shop.cardsIn('doing', 'review', 'done'),
    async (shop, { id }) => {
      // Has to be read before the action: a branch that was there and is gone afterwards is how
      // the step knows that the card was set aside.
      const hadBranch = shop.office.state.worktrees.has(id)
      const isUndone = await undoes(shop, { type: 'card_revert', id })
      const isSetAside = hadBranch && !shop.office.state.worktrees.has(id)
      // Comes after `undoes`, whose words are then marked as taken out and stay so, because
      // `putAway` changes only those that still count as written. What is set aside must still be
      // somewhere, or `rest` reports it.
      if (isSetAside) shop.putAway(id, 'been set aside')
      return `The person undoes ${id}${isSetAside || isUndone ? '' : ', which is refused'}.`
    },
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? computer.office.state.turns.filter(({ undone }) => !undone) : []),
    async (shop, { id, agentId }) => {
      const isUndone = await undoes(shop, { type: 'turn_undo', turnId: id })
      return `The person undoes a turn of ${agentId}${isUndone ? '' : ', which is refused'}.`
    },
  ),
  step(
    ({ isOpen }) => [isOpen].filter(Boolean),
    async ({ computer, office }) => {
      // Flips the setting each time: the workshop starts with `worktree`, so the first time gives
      // `shared`, and the next goes back.
      const isolation = office.settings.isolation === 'shared' ? 'worktree' : 'shared'
      computer.set({ isolation })
      await computer.settle()
      const how = isolation === 'shared' ? 'everyone edits the same files' : 'each card gets a branch'
      return `From now on, ${how}.`
    },
  ),
  step(
    shop => (shop.isOpen && shop.depth(`refs/heads/${WORK}`) > 0 ? [shop] : []),
    async ({ office, folder, computer }) => {
      // The checks are changed in a copy, so the office's own settings stay as they are.
      const { checks, ...settings } = office.settings
      const unchecked = { ...settings, checks: { ...checks, command: '' } }
      // Runs outside `byHand`, so a word that got lost here would not count as taken out on
      // purpose. A failure becomes part of the sentence and doesn't end the step.
      const said = await promote(folder, unchecked, office.board.list, async () => '', 'merge').then(
        () => '',
        (error: unknown) => `, which fails: ${String(error)}`,
      )
      await computer.settle()
      return `The person promotes ${WORK}${said}.`
    },
  ),
  step(
    shop => (shop.isOpen && shop.isApart ? [shop] : []),
    async shop => {
      let said = ''
      // Catches its own error, because `byHand` does its bookkeeping after the act and would skip
      // it if the act threw.
      const sync = (): Promise<unknown> =>
        gitSync(shop.folder).catch((error: unknown) => {
          said = `, which fails: ${String(error)}`
        })
      // Counts as the person's doing: what the shared branches lose by it is noted as removed by
      // hand, and a work branch whose old tip is no longer below the new one as rewritten.
      await shop.byHand('person', 'Sync', sync)
      await shop.settle()
      return `The person presses Sync${said}.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen ? ENDS : []),
    ({ computer }, how) => endApp(computer, how),
  ),
  startsApp(),
]
