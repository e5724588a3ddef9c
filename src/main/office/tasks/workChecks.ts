/** The project's checks of a task's work, before the task ends: its agent fixes what fails, a few times. */
import { endOfText, fenced } from '../../../shared/basics/cutText'
import type { Task, TaskChecks } from '../../../shared/tasks/tasks'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

const LONGEST_OUTPUT = 6000

export const workChecksMethods = {
  /**
   * Runs the checks where a task works, if the project or its team wants that of finished work. They end early when the
   * agent is stopped or the task is over, and then count for nothing.
   */
  async checkWork(
    this: Office,
    agent: LiveAgent,
    { id, status, checks: before }: Task,
    stop: AbortSignal | undefined,
  ): Promise<TaskChecks | undefined> {
    const { auto, command: set } = this.settings.checks
    const command = set.trim()
    if (!command || !(auto || this.workspace?.requireChecks)) return undefined
    // A pass ends a series of tries.
    const attempt = before && !before.ok ? before.attempt + 1 : 1
    this.updateTask(
      { id },
      { checks: { ok: false, output: '', command, at: Date.now(), attempt, running: true } },
    )
    this.setActivity(agent, 'tool', `Checks: ${command}`)

    const over = new AbortController()
    this.checking.set(id, over)
    const signal = stop ? AbortSignal.any([stop, over.signal]) : over.signal
    const checkout = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')
    const checks = await this.runChecks(checkout?.path ?? this.folder, attempt, signal)
    this.checking.delete(id)

    // What the project's end cuts off is done again when it opens.
    const task = this.disposed ? undefined : this.taskById(id)
    if (!task) return undefined
    const counts = !signal.aborted && task.status === status
    this.updateTask(task, { checks: counts && checks ? checks : before })
    if (!counts || !checks) return undefined
    const { ok } = checks
    const text = `Checks ${ok ? 'passed' : 'failed'}: ${checks.command}`
    this.addMessage(agent.info.id, { kind: 'note', tone: ok ? 'info' : 'error', text, technical: true })
    if (ok && attempt > 1) {
      const { block = {} } = task
      this.updateTask(task, { blockProgress: true, block: { ...block, checks: (block.checks ?? 0) + 1 } })
    }
    return checks
  },

  /** Has an agent fix what the checks found, or its card ask the person; false when neither can be. */
  fixOrPark(this: Office, agent: LiveAgent, { id }: Task, checks: TaskChecks): boolean {
    const { attempt, command } = checks
    const { maxFixes } = this.settings.checks
    if (attempt <= maxFixes) {
      const prompt = fixPrompt(checks, maxFixes + 1)
      this.enqueue(agent, { prompt, source: 'task', taskId: id, purpose: 'fix' })
      return true
    }
    if (!this.cardForTask(id)) return false
    const question = `The checks still fail after ${attempt} tries (\`${command}\`).`
    this.parkInput(id, { reason: 'checks', question })
    return true
  },
}

const fixPrompt = ({ command, attempt, output }: TaskChecks, tries: number): string =>
  [
    `The project's checks failed after your changes: \`${command}\` (attempt ${attempt} of ${tries}).`,
    'Fix the cause, not the check, and then say what you changed.',
    `Output (end):\n${fenced(endOfText(output, LONGEST_OUTPUT))}`,
  ].join('\n\n')
