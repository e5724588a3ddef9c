/** What the agents do in their turns. */
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

/**
 * Begins a sentence. The comma after the title closes the aside, so a turn of Ada's on the task
 * “Post” reads “Ada, at “Post”, is done.” Without an asker, it is “Somebody”.
 */
const whose = ({ call }: Shop['turns'][number]): string => {
  const { name = 'Somebody', task } = call.asker ?? {}
  return task ? `${name}, at “${task.title}”,` : name
}

export const TURN_STEPS: readonly Step<Shop>[] = [
  step(
    ({ computer }) => [...computer.checks],
    async ({ computer, isOpen, office, ledger }, end) => {
      // The first of two is the one that fails.
      const isOk = computer.checks.size === 1
      // Told before the check ends, while the cards are still listed as being checked. With two
      // checks open, this one fails and the last one left passes.
      if (isOpen && !isOk) for (const id of office.checking.keys()) ledger.because(id, 'failed checks')
      end(isOk)
      await computer.settle()
      return `The project's checks ${isOk ? 'pass' : 'fail'}.`
    },
    2,
  ),
  step(
    ({ turns }) => turns,
    async ({ computer }, turn) => {
      const { item } = turn.call.asker ?? {}
      const isWeek = item?.prompt.startsWith('[Plan the week]')
      // A turn that reviews a card answers with a verdict, here a pass. Other turns just say that
      // they are done.
      turn.reply(item?.reviewCardId ? 'VERDICT: PASS' : 'Done.')
      await computer.settle()
      return `${whose(turn)} ${isWeek ? 'finds nothing to plan' : 'is done'}.`
    },
    6,
  ),
  step(
    ({ turns }) => turns,
    async ({ computer }, turn) => {
      await turn.work(10)
      await computer.settle()
      return `${whose(turn)} works for a while ($${turn.call.usd.toFixed(2)} so far).`
    },
    3,
  ),
  step(
    ({ cardTurns }) => cardTurns,
    async ({ computer, ledger }, turn) => {
      ledger.ask(turn.call)
      await turn.callTool('workspace', 'ask_user', { question: 'Which colour?' })
      await computer.pass(2000)
      return `${whose(turn)} asks the person which colour.`
    },
  ),
  step(
    ({ cardTurns }) => cardTurns,
    async (shop, turn) => {
      // The number makes title and file unique and picks who gets the card: 3 gives “Idea 3” in
      // idea3.md for ada, 4 goes to ben.
      shop.cards += 1
      const title = `Idea ${shop.cards}`
      await turn.callTool('workspace', 'board_add_card', {
        title,
        problem: `${title} is missing.`,
        solution: `Make ${title}.`,
        doneWhen: `${title} is there.`,
        files: [`idea${shop.cards}.md`],
        assignee: shop.cards % 2 ? 'ada' : 'ben',
        newCard: true,
      })
      await shop.computer.settle()
      return `${whose(turn)} notes “${title}” for later.`
    },
  ),
  step(
    ({ turns, cardTurns }) => {
      const lead = turns.find(
        ({ call: { asker } }) => asker?.agentId === 'lead' && asker.item.source === 'user',
      )
      // Spreading the asker and then naming its card again drops turns without one, and lets the
      // type say that it is there.
      const workers = cardTurns.flatMap(({ call: { asker } }) =>
        asker?.card ? { ...asker, card: asker.card } : [],
      )
      return lead ? workers.map(worker => ({ lead, ...worker })) : []
    },
    async ({ computer, ledger }, { lead, agentId, card: { id, title } }) => {
      // An agent is stopped by its own id, a card held by the card's. Both come before the tool
      // call that gives the card to the person.
      ledger.stop(agentId)
      ledger.hold([id], 'does themselves')
      await lead.callTool('workspace', 'board_update_card', { id, assignee: 'me' })
      await computer.settle()
      return `The lead hears that the person does “${title}” themselves.`
    },
  ),
]
