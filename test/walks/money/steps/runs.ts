/** Autopilot runs and sprints. */
import { runLive } from '../../../../src/shared/planning/run/runRules'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

const runs = (shop: Shop, ...statuses: readonly string[]): readonly Shop[] =>
  shop.isOpen && statuses.includes(shop.office.state.autopilot.status) ? [shop] : []

/** What a press of Start starts: the cards that the plan shows as chosen. */
const chosen = ({ office }: Shop): readonly string[] =>
  office.state.autopilot.plan.flatMap(({ cardId, excluded, skipped }) => (excluded || skipped ? [] : cardId))

/** In the Advanced view, a plan for the whole board lets idle agents take what else lies in To do at that moment. */
const spare = (shop: Shop): readonly string[] => {
  const isWhole = shop.office.state.autopilot.plan.every(({ excluded }) => !excluded)
  const isFree = shop.view === 'developer' && isWhole
  return isFree ? shop.cardsIn('todo').flatMap(({ id, createdBy }) => (createdBy === 'me' ? id : [])) : []
}

const open = ({ office }: Shop): readonly string[] =>
  office.openRunCards().flatMap(({ card }) => (card.column === 'todo' ? card.id : []))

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
      await act({ type: 'autopilot_select', cardId, selected: selected === false })
      return `The person ${selected === false ? 'ticks' : 'unticks'} “${office.titleOf(cardId)}” in the plan.`
    },
  ),
  step(
    shop => runs(shop, 'awaiting'),
    async shop => {
      const cards = chosen(shop)
      shop.ledger.start([...cards, ...spare(shop)])
      await shop.act({ type: 'autopilot_run' })
      return `The person starts the plan: ${cards.map(id => `“${shop.office.titleOf(id)}”`).join(', ')}.`
    },
    4,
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
      shop.ledger.start(open(shop))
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
]
