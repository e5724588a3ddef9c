/** The question with which a card's agent stops its own turn. */
import type { BoardCard } from '../../../shared/board/board'
import { shortTool } from '../../../shared/permissions/tools'
import { after } from '../../basics/timers'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

/** How long an agent's program may take to pass on a tool's reply. */
const REPLY_MS = 1000

export const agentAsksMethods = {
  /** Has an agent's card wait for the person's answer to a question, and ends the turn once the agent knows. */
  askUser(this: Office, agent: LiveAgent, question: string, options: readonly string[] = []): ToolReply {
    const work = this.turnWork(agent)
    if (!work) return refusal('ask_user is for a task on a card. In a chat, just ask the user in your reply.')
    const { task, card } = work
    if (this.hasParked(agent)) return waitsAlready(card)
    const asked = question.trim()
    if (!asked) return refusal('ask_user needs the question for the user.')
    const whole = { question: asked, options }
    if (this.askGoesToManager(agent, task, whole)) this.managerFirstAsk(agent, task, card, whole)
    else agent.pendingPark = { reason: 'asked', question: asked, ...(options.length && { options }) }
    this.endTurnAfter(agent, 'ask_user')
    const text = `Asked the user. “${card.title}” waits for their answer; this turn ends now, and you'll get the answer in a new turn on this card.`
    return { text }
  },

  /** Whether an agent's turn has stopped its card already. The first thing it stops for is what the card waits for. */
  hasParked(this: Office, { pendingPark, turn }: LiveAgent): boolean {
    return pendingPark !== undefined || this.taskById(turn?.taskId)?.status !== 'running'
  },

  /** Ends an agent's turn when it has the reply to its latest call of a tool. */
  endTurnAfter(this: Office, { turn, abort }: LiveAgent, toolName: string): void {
    if (!turn) return
    const calls = [...turn.calls].filter(([, call]) => shortTool(call.split(' ', 1)[0] ?? '') === toolName)
    turn.lastCall = calls.at(-1)?.[0]
    after(REPLY_MS, () => abort?.abort(), { keepAlive: false })
  },
}

export const waitsAlready = ({ title }: BoardCard): ToolReply => ({
  text: `“${title}” waits already, so this changed nothing. End your turn.`,
})
