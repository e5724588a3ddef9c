/** Where a task works, and the code navigation that runs there for it. */
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import { isWithin } from '../../files/isWithin'
import { topOf } from '../../git/checkouts/places'
import type { Office } from '../office'

export const taskFolderMethods = {
  /** The folder that a task works in: its card's own checkout, or else its agent's folder. */
  taskFolder(this: Office, { id, agentId }: Task): string {
    const checkout = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')
    return checkout?.path ?? this.agents.get(agentId)?.config.cwd ?? this.folder
  },

  /** Whether a folder is in a card's own checkout. */
  isInCheckout(this: Office, folder: string): boolean {
    return [...this.state.worktrees.values()].some(record => isWithin(topOf(record), folder))
  },

  /** Ends the code navigation in a task's folder, unless another task still works there. */
  stopCodenavFor(this: Office, task: Task): void {
    const folder = this.taskFolder(task)
    const isShared = this.state.tasks.list.some(
      other => other.id !== task.id && isActiveTask(other.status) && this.taskFolder(other) === folder,
    )
    if (!isShared) void this.codenav.stop(folder)
  },
}
