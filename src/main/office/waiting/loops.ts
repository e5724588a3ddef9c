/** Whether a card's agent gets on or runs in circles, by what its tool calls bring. */
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { clip } from '../../../shared/basics/cutText'
import { isRecord, isText } from '../../../shared/basics/shapes'
import { HIDDEN_TOOL, shortTool } from '../../../shared/permissions/tools'
import { checkSignature, isCheckCommand, normalizeOutput } from '../../../shared/tasks/checkRuns'
import { progressReason } from '../../../shared/tasks/progress'
import type { TaskBlock } from '../../../shared/tasks/tasks'
import { homeFolder, loginName } from '../../../shell/folders'
import { isWithin } from '../../files/isWithin'
import { expandHome } from '../../steps/commandLine/paths'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { putLatest } from '../state/latest'

/** What a task's calls have brought so far. */
export type SeenCalls = {
  /** Each call with its output, as a short mark. */
  readonly calls: Map<string, true>
  /** What each check found when it ran last. */
  readonly runs: Map<string, string>
  /** Files made outside the project. */
  readonly outputs: Set<string>
}

/** How many tasks are remembered: an app may run for weeks. */
const MOST_TASKS = 100
const MOST_CALLS = 2000
const MOST_OUTPUTS = 20
/** So many equal failures are a loop. */
const LOOP = 3
const LONGEST_ERROR = 600

export const loopsMethods = {
  /** Takes a tool's result into account for whether its agent's task gets on. */
  noteCall(this: Office, { turn, abort }: LiveAgent, id: string, failed: boolean, output: string): void {
    const task = this.taskById(turn?.taskId)
    if (turn?.lastCall === id) setImmediate(() => abort?.abort())
    const key = turn?.calls.get(id)
    if (!turn || !task || key === undefined) return
    const seen = this.seen.get(task.id) ?? { calls: new Map(), runs: new Map(), outputs: new Set() }
    putLatest(this.seen, task.id, seen, MOST_TASKS)

    const mark = markOf(key, output)
    const isFresh = !seen.calls.has(mark)
    if (isFresh) putLatest(seen.calls, mark, true, MOST_CALLS)
    const outputs = this.newOutsideFiles(`${key}\n${output}`, turn, seen.outputs).length
    const brought = {
      checks: checkChanged(key, output, failed, seen) ? 1 : 0,
      outputs,
      notes: !failed && NOTES.test(callName(key)) ? 1 : 0,
    }
    const { block = {} } = task
    const counted = added(block, { calls: 1, fresh: isFresh ? 1 : 0, ...brought })
    if (Object.values(brought).some(Boolean)) turn.progressed = true
    this.updateTask(task, { block: counted, ...(progressReason(counted) && { blockProgress: true }) })
  },

  /** The files named in a text that a turn made outside the project, without those `counted` before. Adds them there. */
  newOutsideFiles(
    this: Office,
    text: string,
    { cwd, startedAt }: Pick<TurnRecord, 'cwd' | 'startedAt'>,
    counted: Set<string>,
  ): readonly string[] {
    const found: string[] = []
    for (const [token] of text.matchAll(PATHS)) {
      if (found.length >= MOST_OUTPUTS) break
      const path = resolve(expandHome(token, { home: homeFolder(), user: loginName() }))
      if (counted.has(path) || isWithin(cwd, path) || isWithin(this.folder, path)) continue
      if (!madeSince(path, startedAt - 1000)) continue
      counted.add(path)
      found.push(path)
    }
    return found
  },

  /** Stops a task's turn when the same call has failed three times. */
  countFailure(this: Office, agent: LiveAgent, id: string, failed: boolean, output: string): void {
    const { turn, abort } = agent
    const key = turn?.calls.get(id)
    if (!turn?.taskId || key === undefined || HIDDEN_TOOL.test(toolOf(key))) return
    const counts = this.failures.get(turn.taskId) ?? new Map<string, number>()
    putLatest(this.failures, turn.taskId, counts, MOST_TASKS)
    if (!failed) {
      for (const other of counts.keys())
        if (other === key || other.startsWith(`${key}\n`)) counts.delete(other)
      return
    }
    // A check that fails in another way than before is getting on.
    const failure = isCheck(key) ? `${key}\n${checkSignature(output, true)}` : key
    const count = (counts.get(failure) ?? 0) + 1
    counts.set(failure, count)
    if (count < LOOP || agent.pendingPark) return
    const error = clip(output.trim(), LONGEST_ERROR)
    agent.pendingPark = {
      reason: 'loop',
      question: `${shortTool(toolOf(key))} failed ${LOOP} times with the same input. Last error: ${error}`,
    }
    setImmediate(() => abort?.abort())
  },
}

/** Paths as tools print them. What stands before one is no part of it. */
const PATHS = /(?<=^|[\s"'`=(:])(?:~?\/|[a-z]:[\\/])[^\s"'`()<>|;,*]+/gi

const madeSince = (path: string, since: number) => {
  try {
    const file = statSync(path)
    return file.isFile() && Math.max(file.birthtimeMs, file.ctimeMs) >= since
  } catch {
    return false // It isn't there, or none of the agent's business.
  }
}

/** Counts that stay at nothing are left out. */
const added = (block: TaskBlock, more: Pick<TaskBlock, (typeof COUNTS)[number]>): TaskBlock =>
  COUNTS.reduce((sum, name) => (more[name] ? { ...sum, [name]: (sum[name] ?? 0) + more[name] } : sum), block)

const COUNTS = ['calls', 'fresh', 'checks', 'outputs', 'notes'] as const

const checkChanged = (key: string, output: string, failed: boolean, { runs }: SeenCalls) => {
  if (!isCheck(key)) return false
  const before = runs.get(key)
  const now = checkSignature(output, failed)
  runs.set(key, now)
  return before !== undefined && before !== now
}

const markOf = (key: string, output: string) =>
  createHash('sha1')
    .update(`${key}\n${normalizeOutput(output)}`)
    .digest('hex')
    .slice(0, 16)

/** A call is kept as its tool's name, a space, and its input as JSON. */
const toolOf = (key: string) => key.split(' ', 1)[0] ?? ''

const inputOf = (key: string): Readonly<Record<string, unknown>> => {
  try {
    const input: unknown = JSON.parse(key.slice(toolOf(key).length))
    return isRecord(input) ? input : {}
  } catch {
    return {}
  }
}

const isCheck = (key: string) => {
  const { command } = inputOf(key)
  const line = Array.isArray(command) ? command.join(' ') : command
  return isText(line) && isCheckCommand(line)
}

/** The name that says what a call does; other programs than Claude Code have it in the call's title. */
const callName = (key: string) => {
  const { title } = inputOf(key)
  return isText(title) && !toolOf(key).startsWith('mcp__') ? title : toolOf(key)
}

const NOTES = /(?:notes_write|doc_create|doc_update|board_update_card|TodoWrite|TaskCreate|TaskUpdate)$/
