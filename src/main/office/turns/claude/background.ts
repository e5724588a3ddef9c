/** A turn that has replied stays open for the commands that it left running, but not for long when others wait. */
import { summarizeTool } from '../../../../shared/chat/toolSummaries'
import type { LiveAgent, TurnRecord } from '../../agents/liveAgent'
import type { Office } from '../../office'
import type { BackgroundWork, ClaudeRun } from './claudeRun'

export const backgroundMethods = {
  /** Shows what an agent's turn waits for, if it does, and shortens the wait when it has more to do. */
  watchWait(this: Office, agent: LiveAgent): void {
    const run = agent.turn?.run
    if (!run?.awaited.length) return
    const names = run.awaited.map(work => this.nameOfWork(work))
    this.setActivity(agent, 'tool', `Waiting for: ${names.join(', ')}`)
    run.isUnfinished = this.isUnfinished(agent.turn)
    if (agent.queue.length && !run.isUnfinished) run.hurry(this.hurriedWaitMs)
  },

  /** A card's agent often ends its reply to wait for a build or a test. It says so itself when the card is done. */
  isUnfinished(this: Office, turn: TurnRecord | undefined): boolean {
    const task = this.taskById(turn?.taskId)
    return task !== undefined && !task.endedDone
  },

  /** Says what a turn ended because its wait was over. */
  tellAbandoned(this: Office, { info, queue }: LiveAgent, { abandoned }: ClaudeRun): void {
    const why = queue.length ? 'other work was waiting' : 'nothing had come of it for a long time'
    for (const work of abandoned) {
      const text = `Ended “${this.nameOfWork(work)}”, which still ran in the background: ${why}.`
      this.addMessage(info.id, { kind: 'note', tone: 'info', text })
    }
  },

  nameOfWork(this: Office, { callId, description }: BackgroundWork): string {
    const command = this.state.commands.findLast(({ id }) => id === callId)?.command
    return command ? summarizeTool({ command }) : description
  },
}
