/** The project's own checks: the command that says whether finished work holds. */
import type { TaskChecks } from '../../../shared/tasks/tasks'
import type { Office } from '../office'

export const checksMethods = {
  /** Runs the checks in a folder; nothing when the project has none. */
  async runChecks(
    this: Office,
    cwd: string,
    attempt: number,
    signal?: AbortSignal,
  ): Promise<TaskChecks | undefined> {
    const command = this.settings.checks.command.trim()
    if (!command) return undefined
    const { ok, output } = await this.checkShell(cwd, command, undefined, signal)
    return { ok, output, command, at: Date.now(), attempt }
  },

  /** The person has a card's work checked. That costs its agent none of its tries. */
  async checkCard(this: Office, cardId: string): Promise<void> {
    const task = this.taskById(this.board.get(cardId)?.taskId)
    const command = this.settings.checks.command.trim()
    if (!task || !command) return
    const before = task.checks ?? { ok: false, output: '', command, at: 0, attempt: 0 }
    this.updateTask(task, { checks: { ...before, running: true } })
    const checkout = this.state.worktrees.get(this.worktreeCardFor(task.id) ?? '')
    // A pass has ended the series that its number was from.
    const attempt = before.ok ? 0 : before.attempt
    const checks = await this.runChecks(checkout?.path ?? this.folder, attempt)
    const checked = this.taskById(task.id)
    if (checked && !this.disposed) this.updateTask(checked, { checks: checks ?? task.checks })
  },
}
