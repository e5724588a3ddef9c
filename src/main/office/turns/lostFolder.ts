/**
 * The project's folder isn't there, as on a drive that isn't connected. Work waits for it and then goes on by itself. Only
 * who writes in a chat is told at once that it can't be done.
 */
import { existsSync } from 'node:fs'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'

export const lostFolderMethods = {
  /** Whether a step has to wait for the project's folder, after which it is taken. Of one name the last counts. */
  waitsForFolder(this: Office, name: string, step: () => unknown): boolean {
    if (existsSync(this.folder)) return false
    if (!this.afterFolder.size) {
      this.tell(`The folder ${this.folder} isn't there. The work goes on by itself once it is.`, 'error')
    }
    this.afterFolder.set(name, step)
    return true
  },

  /** The folder may be back. */
  goOnInFolder(this: Office): void {
    if (!this.afterFolder.size || !existsSync(this.folder)) return
    const steps = [...this.afterFolder.values()]
    this.afterFolder.clear()
    for (const step of steps) this.soon(step)
  },

  /** Takes the next turn off the queue that doesn't wait for the folder. */
  turnWithoutFolder(this: Office, agent: LiveAgent): QueueItem | undefined {
    const at = agent.queue.findIndex(({ source, taskId }) => source === 'user' && !taskId)
    if (at >= 0) return agent.queue.splice(at, 1)[0]
    this.waitsForFolder('queues', () => this.wakeQueues())
    return undefined
  },
}
