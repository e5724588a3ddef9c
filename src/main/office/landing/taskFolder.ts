/** Where a task works, and the code navigation that runs there for it. */
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'

export const taskFolderMethods = {
  /** The folder that a task works in: its card's own checkout, or else its agent's folder. */
  taskFolder(this: Office, { id, agentId }: Task): string {
    const checkout = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')
    return checkout?.path ?? this.agents.get(agentId)?.config.cwd ?? this.folder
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
