/**
 * A task works in blocks of model turns. One that gets on goes on by itself; one that doesn't is asked about, and then
 * stops for the person. docs/cards.md says where this stands in a card's run.
 */
import { clip } from '../../../shared/basics/cutText'
import type { ParkReason } from '../../../shared/board/board'
import type { ChatMessage } from '../../../shared/chat/chat'
import { looping, parseStatus, progressReason } from '../../../shared/tasks/progress'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import { headOf } from '../../git/headOf'
import type { Park, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { outOfTurnsPark } from '../turns/claude/turnResult'
import { BY_ITSELF } from './needs'

/** So many of an agent's turns in a row without a change are a loop. */
const IDLE_TURNS = 8

export const turnBlocksMethods = {
  /** The model turns that are left of a task's block. */
  turnsLeft(this: Office, taskId: string): number {
    const { turnsUsed = 0, turnsFrom = 0 } = this.taskById(taskId) ?? {}
    return Math.max(1, this.settings.maxTurns - (turnsUsed - turnsFrom))
  },

  /** The question with which a task stops before its next turn: its block is used up, or it gets nowhere. */
  runaway(this: Office, taskId: string): Park | undefined {
    const { maxTurns } = this.settings
    const { turnsUsed = 0, turnsFrom = 0, idleTurns = 0 } = this.taskById(taskId) ?? {}
    if (turnsUsed - turnsFrom >= maxTurns) return outOfTurnsPark(maxTurns)
    return idleTurns >= IDLE_TURNS
      ? { reason: 'loop', question: `${IDLE_TURNS} turns in a row went by without it changing a file.` }
      : undefined
  },

  /** Counts what a turn did for its task. */
  async noteProgress(this: Office, { taskId, cwd, head, files, progressed }: TurnRecord): Promise<void> {
    const now = head && (await headOf(cwd))
    const task = this.taskById(taskId)
    if (!task) return
    const committed = Boolean(now) && now !== head
    const changed = files.size > 0 || committed
    const { block = {}, idleTurns = 0 } = task
    this.updateTask(task, {
      idleTurns: changed || progressed ? 0 : idleTurns + 1,
      ...(changed && {
        block: { ...block, files: (block.files ?? 0) + files.size, ...(committed && { commit: true }) },
        blockProgress: true,
      }),
    })
  },

  /**
   * Gives a task another block of turns, and with `queue` its next turn. `status` is what the agent said of its work
   * when it was asked.
   */
  carryOn(
    this: Office,
    task: Task,
    { queue, status }: { readonly queue: boolean; readonly status?: string },
  ): void {
    const { id, agentId, block = {}, autoBlocks = 0 } = task
    this.resolveNeeds(id, BY_ITSELF)
    const wasAsked = status !== undefined
    const said = status ? `it says “${status}”` : "it says it's getting somewhere"
    const reason = wasAsked ? said : (progressReason(block) ?? 'still making progress')
    this.updateTask(task, { ...newBlock(task), autoBlocks: autoBlocks + 1, checkedIn: wasAsked })
    const title = this.cardForTask(id)?.title ?? task.title
    const text = `“${title}”: Carried on: ${reason}.`
    this.addMessage(agentId, { kind: 'note', tone: 'info', text })
    const agent = this.agents.get(agentId)
    if (!queue || !agent) return
    this.updateTask(task, { status: 'queued' })
    const { maxTurns } = this.settings
    const prompt = `You used a block of ${maxTurns} turns on “${title}” and are still making progress, so you have ${maxTurns} more. Carry on where you left off.`
    this.enqueueNext(agent, { prompt, source: 'task', taskId: id })
  },

  /** Asks how a task is doing that used its turns without a visible change; it carries on, or stops with `park`. */
  async checkIn(
    this: Office,
    task: Task,
    park: Park,
    { quiet = false, stop }: { readonly quiet?: boolean; readonly stop?: AbortSignal | undefined },
  ): Promise<void> {
    const { id, block = {} } = task
    this.updateTask(task, { checkedIn: true })
    const answer = looping(block)
      ? ''
      : await this.onSide(this.statusAsk)(this.statusPrompt(task)).catch(() => '')
    const now = this.taskById(id)
    // It was stopped, or the person gave it another block, meanwhile.
    if (this.disposed || !now?.checkedIn || !isActiveTask(now.status)) return
    if (stop?.aborted) return this.endStopped(now)
    const { progress, status } = parseStatus(answer) ?? {}
    if (progress) this.carryOn(now, { queue: true, status: status ?? '' })
    else this.parkInput(id, park, { quiet })
  },

  statusPrompt(this: Office, { id, agentId, title, brief }: Task): string {
    const steps = this.chatOf(agentId).list.slice(-LAST_MESSAGES).flatMap(stepLines)
    return [
      `An agent has used ${this.settings.maxTurns} turns on the task “${this.cardForTask(id)?.title ?? title}” without changing a file, changing its test results or making new output. Is it still making progress, or going in circles?`,
      `## The task\n${clip(brief, LONGEST_BRIEF)}`,
      `## Its last steps\n${steps.join('\n') || '(none)'}`,
      "Answer with exactly two lines:\nSTATUS: <one line on what it's doing>\nPROGRESS: yes or no",
    ].join('\n\n')
  },

  /** Gives a task back what it ran out of, for another go. With `attempt`, its checks count on from there. */
  freshStart(this: Office, task: Task, reason: ParkReason, attempt?: number): void {
    if (reason === 'loop') this.failures.delete(task.id)
    const reset = FRESH[reason]?.(task, attempt)
    if (reset) this.updateTask(task, reset)
  },
}

const newBlock = ({ turnsUsed }: Task): Partial<Task> => ({
  turnsFrom: turnsUsed,
  blockProgress: undefined,
  block: undefined,
})

const FRESH: Readonly<Partial<Record<ParkReason, (task: Task, attempt?: number) => Partial<Task>>>> = {
  budget: ({ costUsd }) => ({ budgetFrom: costUsd }),
  checks: ({ checks }, attempt) => ({
    checks: attempt === undefined ? undefined : checks && { ...checks, attempt },
  }),
  turns: task => ({ ...newBlock(task), autoBlocks: 0, checkedIn: undefined }),
  loop: () => ({ idleTurns: 0 }),
}

const LAST_MESSAGES = 40
const LONGEST_BRIEF = 1500
const LONGEST_REPLY = 300
const LONGEST_OUTPUT = 200

/** A step or a reply as the question how a task is doing names it. */
const stepLines = (message: ChatMessage): readonly string[] => {
  if (message.kind === 'assistant') return [`> ${clip(message.text, LONGEST_REPLY)}`]
  if (message.kind !== 'tool') return []
  const { name, summary, output, isError } = message
  const end = output?.trimEnd().split('\n').slice(-3).join(' / ')
  return [`- ${name}: ${summary}${end ? ` → ${clip(end, LONGEST_OUTPUT)}` : ''}${isError ? ' (failed)' : ''}`]
}
