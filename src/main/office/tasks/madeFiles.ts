/** Files that an agent's commands wrote: its edits are recorded, but a spreadsheet or a PDF is made by a program. */
import { lstat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Task } from '../../../shared/tasks/tasks'
import { filesNow } from '../../files/projectFiles'
import type { Office } from '../office'

export const madeFilesMethods = {
  /**
   * Notes on a task what its commands wrote into the project's folder. Others may work there at the same time, so only
   * those files count that its report or its commands name. A card's own checkout shows its changes itself.
   */
  async noteMadeFiles(this: Office, { id, createdAt }: Task, report: string): Promise<void> {
    const commands = this.state.commands.flatMap(({ taskId, command }) => (taskId === id ? command : []))
    const isApart = this.state.worktrees.has(this.worktreeCardFor(id) ?? '')
    if (!commands.length || isApart || this.runner()) return
    const edited = new Set(this.changedBy(id))
    // A proposal may have waited for days.
    const since = Math.max(createdAt, this.cardForTask(id)?.startedAt ?? 0)
    const made = await filesNamedIn([report, ...commands].join('\n'), this.folder, since)
    const madeFiles = made.filter(file => !edited.has(file))
    const task = this.taskById(id)
    if (task && madeFiles.length) this.updateTask(task, { madeFiles })
  },
}

const filesNamedIn = async (text: string, folder: string, since: Timestamp): Promise<readonly string[]> => {
  const named = (await filesNow(folder)).filter(file => {
    const name = basename(file)
    return name.includes('.') && text.includes(name)
  })
  const times = await Promise.all(
    named.map(file =>
      lstat(join(folder, file)).then(
        ({ ctimeMs }) => ctimeMs,
        () => 0, // It is gone.
      ),
    ),
  )
  return named.filter((_, at) => (times[at] ?? 0) >= since)
}
