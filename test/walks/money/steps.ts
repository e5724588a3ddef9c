/*
 * Gives the walk its moves on the shop, each as a pair: one function lists what can be acted on
 * now, the other acts on one of those and tells of it in a sentence. An empty list leaves nothing
 * to act on, so a closed app can be started, but not written to, waited on or quit. Turns are
 * listed without a look at whether the app is open.
 */
import { MINUTE } from '../../../src/shared/basics/durations'
import { step, type Step } from '../core/walk'
import type { Shop } from './shop'

const agents = ({ isOpen, computer }: Shop) => (isOpen ? [...computer.office.agents.values()] : [])
const turns = ({ computer }: Shop) => computer.turns

export const STEPS: readonly Step<Shop>[] = [
  step(agents, async ({ computer }, { info }) => {
    await computer.act({ type: 'send', agentId: info.id, text: 'How is it going?' })
    return `The person asks ${info.name} how it is going.`
  }),
  step(
    turns,
    async ({ computer }, turn) => {
      turn.reply('Done.')
      await computer.settle()
      return `${turn.call.asker?.agentId} replies.`
    },
    3,
  ),
  step(
    ({ isOpen }) => [MINUTE, 60 * MINUTE].filter(() => isOpen),
    async ({ computer }, ms) => {
      await computer.pass(ms)
      return `${ms / MINUTE} minutes pass.`
    },
  ),
  step(
    ({ isOpen }) => ['quits', 'kills'].filter(() => isOpen),
    async ({ computer }, how) => {
      await (how === 'quits' ? computer.quit() : computer.kill())
      return `The person ${how} the app.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen ? [] : [true]),
    async ({ computer }) => {
      await computer.open()
      return 'The app starts.'
    },
    3,
  ),
]
