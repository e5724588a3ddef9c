/**
 * The project's folder isn't where it was. Renamed, it is found at once, and the project goes on there: the app opens it anew.
 * Otherwise, as on a drive that isn't connected, work waits for it and then goes on by itself. Only who writes in a chat is
 * told at once that it can't be done.
 */
import { existsSync } from 'node:fs'
import { takeTrustAlong } from '../../files/project/folderTrust'
import { holdsWorkOf } from '../../files/project/whoseWork'
import { isInPlace } from '../../files/projectPlace'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'

/** What a task says meanwhile. */
const WAITS = "The folder isn't there: waits until it is back"

export const lostFolderMethods = {
  /** Whether the project's folder is there. Where it isn't, or another one has its name, the app looks for it. */
  hasFolder(this: Office): boolean {
    const isThere = isInPlace(this.folder)
    if (!isThere) this.soonOnce('look for the folder', () => this.seekFolder())
    return isThere
  },

  /** Whether another folder that is in its place now holds the project's work. Then it is trusted as before. */
  takeOwnFolder(this: Office): boolean {
    const isOwn = holdsWorkOf(this.folder, () => [...this.board.ids])
    if (isOwn) takeTrustAlong(this.folder, this.folder)
    return isOwn
  },

  /** Has the app look for the folder. Where it finds it, this office has closed by the end of this step. */
  seekFolder(this: Office): void {
    if (this.disposed || isInPlace(this.folder)) return
    this.emit({ type: 'folder_lost' })
    if (!this.disposed) this.watch.awaitFolder()
  },

  /** Ends an agent's turn before it writes where the project's folder was. It goes on once there is one. */
  async endWithoutFolder(this: Office, agent: LiveAgent): Promise<void> {
    await this.settled
    this.seekFolder()
    if (!this.disposed) agent.abort?.abort(this.whereFolderIs())
  },

  /** What the person reads while the folder is lost. */
  whereFolderIs(this: Office): string {
    const { folder } = this
    const back = "The work goes on by itself once the project's folder is back."
    return existsSync(folder)
      ? `The folder ${folder} is another one now, so nothing is written there. ${back} If it has moved, or this one is right, add that folder again.`
      : `The folder ${folder} isn't there. ${back} If you moved it, add it again from its new place.`
  },

  /** Whether a step has to wait for the project's folder, after which it is taken. Of one name the last counts. */
  waitsForFolder(this: Office, name: string, step: () => unknown): boolean {
    if (this.hasFolder()) return false
    // Renamed, it is found in a moment, and this office has closed by then.
    if (!this.afterFolder.size) {
      this.soon(() => {
        if (this.afterFolder.size) this.tell(this.whereFolderIs(), 'error')
      })
    }
    this.afterFolder.set(name, step)
    for (const task of this.state.tasks.list) {
      if (task.status === 'queued' && task.waitsFor !== WAITS) this.updateTask(task, { waitsFor: WAITS })
    }
    return true
  },

  /** The folder may be back. */
  goOnInFolder(this: Office): void {
    if (!this.afterFolder.size || !this.hasFolder()) return
    const steps = [...this.afterFolder.values()]
    this.afterFolder.clear()
    for (const task of this.state.tasks.list) {
      if (task.waitsFor === WAITS) this.updateTask(task, { waitsFor: undefined })
    }
    for (const step of steps) this.soon(step)
  },

  /**
   * Takes the next turn off the queue that doesn't wait for the folder. What was cut off, or was to wait for a plan or a
   * budget, does: the person knows that it goes on by itself.
   */
  turnWithoutFolder(this: Office, agent: LiveAgent): QueueItem | undefined {
    const { queue, waitNoted } = agent
    const at = queue.findIndex(
      item => item.source === 'user' && !item.taskId && !item.resumes && !waitNoted?.includes(item),
    )
    if (at >= 0) return queue.splice(at, 1)[0]
    this.waitsForFolder('queues', () => this.wakeQueues())
    return undefined
  },
}
