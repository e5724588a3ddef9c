/** The project's checks of a task's work, before the task ends: its agent fixes what fails, a few times. */
import { endOfText, fenced } from '../../../shared/basics/cutText'
import type { Task, TaskChecks } from '../../../shared/tasks/tasks'
import { type CardInput, OLD_FAILURE_OPTIONS } from '../../../shared/board/board'
import { failedBefore, sameFailure, withoutPlace } from '../../checks/earlierFailure'
import { branchFiles, hasUncommitted } from '../../git/checkouts/work'
import { baseRef, localRef } from '../../git/names'
import { forkPoint } from '../../git/repository'
import { changedSince, commitBefore } from '../../git/since'
import { NOT_TRUSTED, programsMayRun } from '../../runtimes/ownPrograms'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

const LONGEST_OUTPUT = 6000

export const workChecksMethods = {
  /**
   * Runs the checks where a task works, if the project or its team wants that of finished work and there is any. They end
   * early when the agent is stopped or the task is over, and then count for nothing.
   */
  async checkWork(
    this: Office,
    agent: LiveAgent,
    task: Task,
    stop: AbortSignal | undefined,
  ): Promise<TaskChecks | undefined> {
    const { auto, command: set } = this.settings.checks
    const command = set.trim()
    const { id, status, checks: before } = task
    if (!command || !(auto || this.workspace?.requireChecks) || !(await this.hasWork(task))) return undefined
    const place = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')?.path ?? this.folder
    const mayRun = await programsMayRun(place)
    if (this.disposed || this.taskById(id)?.status !== status) return undefined
    if (!mayRun) {
      const text = `Checks didn't run: ${command}. ${NOT_TRUSTED}`
      this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text })
      return undefined
    }
    // A pass ends a series of tries.
    const attempt = before && !before.ok && !before.isOld ? before.attempt + 1 : 1
    this.updateTask(
      { id },
      { checks: { ok: false, output: '', command, at: Date.now(), attempt, running: true } },
    )
    this.setActivity(agent, 'tool', `Checks: ${command}`)

    const over = new AbortController()
    this.checking.set(id, over)
    const signal = stop ? AbortSignal.any([stop, over.signal]) : over.signal
    const run = await this.runChecks(place, attempt, signal)
    const isOld = run && !run.ok && !signal.aborted && (await this.isOldFailure(task, run, signal))
    const checks = isOld ? { ...run, isOld } : run
    this.checking.delete(id)

    // What the project's end cuts off is done again when it opens.
    const now = this.disposed ? undefined : this.taskById(id)
    if (!now) return undefined
    const counts = !signal.aborted && now.status === status
    this.updateTask(now, { checks: counts && checks ? checks : before })
    if (!counts || !checks) return undefined
    const { ok } = checks
    if (ok) this.knownFailure = undefined
    const result = `Checks ${ok ? 'passed' : 'failed'}: ${checks.command}`
    const text = isOld
      ? `${result}. They fail without “${task.title}”, too, so its agent isn't asked to fix them.`
      : result
    this.addMessage(agent.info.id, { kind: 'note', tone: ok ? 'info' : 'error', text, technical: true })
    if (ok && attempt > 1) {
      const { block = {} } = now
      this.updateTask(now, { blockProgress: true, block: { ...block, checks: (block.checks ?? 0) + 1 } })
    }
    return checks
  },

  /** Whether a task has changed anything that can be checked; also where nobody can tell. */
  async hasWork(this: Office, { id, createdAt }: Task): Promise<boolean> {
    if (this.changedBy(id)) return true
    const checkout = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')
    try {
      if (!checkout) return await changedSince(this.folder, createdAt)
      return (await branchFiles(this.folder, checkout)).length > 0 || (await hasUncommitted(checkout))
    } catch {
      return true
    }
  },

  /** Whether the checks fail in the same way without what a task has changed. */
  async isOldFailure(
    this: Office,
    { id, createdAt }: Task,
    { command, output }: TaskChecks,
    signal: AbortSignal,
  ): Promise<boolean> {
    const checkout = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')
    const folder = checkout?.path ?? this.folder
    try {
      const commit = checkout
        ? await forkPoint(folder, baseRef(checkout), localRef(checkout.branch))
        : await commitBefore(folder, createdAt)
      const setup = this.settings.worktreeSetup
      const failed = commit && { folder, commit, command, output, setup }
      return failed ? await failedBefore(failed, this.checkShell, signal) : false
    } catch {
      // Nobody can tell, as in a folder without git.
      return false
    }
  },

  /** Has a card ask whether its work counts though nothing could check it; false where the person has said so. */
  parkOldFailure(this: Office, task: Task, { command, output }: TaskChecks, report: string): boolean {
    const card = this.cardForTask(task.id)
    const known = this.knownFailure
    const isKnown = known?.command === command && sameFailure(known.output, this.withoutPlace(task, output))
    if (!card || isKnown) return false
    this.updateTask(task, { heldReport: report })
    const question = `The checks failed before this work as well (\`${command}\`), so they can't tell whether it is sound.`
    // A stronger model, or another try, would find the same.
    this.askOnCard(
      card,
      task,
      { reason: 'checks', question, options: [...OLD_FAILURE_OPTIONS] },
      { quiet: false },
    )
    return true
  },

  /** The person's yes to that counts for all work with the same failure, until the checks pass. */
  acceptFailure(this: Office, task: Task, { question }: CardInput): void {
    const { command, output } = task.checks ?? {}
    if (command === undefined || output === undefined) return
    this.knownFailure = { command, output: this.withoutPlace(task, output) }
    for (const { id, needsInput } of this.board.list)
      if (needsInput?.question === question) this.answerCard(id, OLD_FAILURE_OPTIONS[0], { byItself: true })
  },

  /** What the checks of a task's work printed, without where that is. */
  withoutPlace(this: Office, { id }: Pick<Task, 'id'>, output: string): string {
    return withoutPlace(output, this.state.worktrees.get(this.worktreeCardFor(id) ?? '')?.path ?? this.folder)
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
