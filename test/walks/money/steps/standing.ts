/** What else decides whether a card waits for the person, for other cards or for nobody. */
import { disk } from '../../core/disk'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

/** Without room or its drive, the settings say that they can't be saved. */
const maySet = ({ isOpen }: Shop): boolean => isOpen && !disk.isFull && !disk.isAway

export const STANDING_STEPS: readonly Step<Shop>[] = [
  step(
    ({ turns }) => turns,
    async ({ computer }, turn) => {
      // Isn't awaited: the tool needs the person's word, which is a step of its own below, so
      // waiting here could keep the walk from ever getting there.
      void turn.use('Bash', { command: 'brew install jq' }, () => undefined)
      await computer.settle()
      return `${turn.call.asker?.name} wants to install a tool.`
    },
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? [...computer.office.permissions.values()] : []),
    async ({ act, office }, { request: { id, agentId } }) => {
      await act({ type: 'permission_decision', id, allow: true })
      return `The person lets ${office.nameOf(agentId)} go on.`
    },
    2,
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? computer.office.state.taskInbox : []),
    async ({ act, ledger }, { id, title, taskId }) => {
      // The ledger knows the report by its task, the inbox by its own id.
      ledger.putAway(taskId)
      await act({ type: 'inbox_dismiss', id })
      return `The person puts away what was reported of “${title}”.`
    },
  ),
  step(
    shop => (maySet(shop) ? (['off', 'agent', 'agent+human'] as const) : []),
    async ({ computer }, reviewMode) => {
      // The mode that is set already is among the choices too, so this may change nothing.
      computer.set({ reviewMode })
      await computer.settle()
      return `From now on, finished work is reviewed so: ${reviewMode}.`
    },
  ),
  step(
    shop => (maySet(shop) ? (['card', 'none'] as const) : []),
    async ({ computer }, autopilotCheckpoints) => {
      computer.set({ autopilotCheckpoints })
      await computer.settle()
      return `From now on, a run stops for a look: ${autopilotCheckpoints}.`
    },
  ),
  step(
    shop => {
      // At least one other card has to be in To do or Doing, as a lone card has nothing to come
      // after. With one card in each, the one in To do is offered.
      const cards = shop.cardsIn('todo', 'doing')
      return cards.filter(({ column, taskId }) => column === 'todo' && !taskId && cards.length > 1)
    },
    async (shop, { id, title }) => {
      // A card that already waits for this one is passed over, or the two would wait for each
      // other. If b is blocked by a, then a can't come after b.
      const before = shop
        .cardsIn('todo', 'doing')
        .find(card => card.id !== id && !card.blockedBy?.includes(id))
      if (!before) return 'Nothing.'
      await shop.act({ type: 'card_save', card: { id, blockedBy: [before.id] } })
      return `The person has “${title}” come after “${before.title}”.`
    },
    2,
  ),
]
