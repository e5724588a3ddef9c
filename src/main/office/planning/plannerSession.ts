/**
 * How a planner runs: one session on the lead's model, outside every chat, which answers by calling a tool. A call that
 * is refused lets it try again; one that is accepted ends it.
 */
import type { HookCallback, SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'
import { isRecord } from '../../../shared/basics/shapes'
import { claudeExecutable, connectionProblem } from '../../accounts/claudeProgram'
import { sideEnv } from '../../accounts/connection'
import { metered } from '../../accounts/metering'
import { guarded } from '../../agents/builtInPrompts'
import { after } from '../../basics/timers'
import { startClaudeCode } from '../../runtimes/agentProcesses'
import { agentSdk } from '../../runtimes/agentSdk'
import { EVERY_SESSION } from '../../runtimes/claudeCode'
import { REFUSED_MESSAGE } from '../../steps/places/privatePlaces'
import { PROTECTED_MESSAGE } from '../../steps/places/protectedPaths'
import { sceneForStep } from '../../steps/sceneForStep'
import type { Office } from '../office'
import type { Tool } from '../tools/tool'

type Planner = {
  /** What its cost is recorded under. */
  readonly name: string
  readonly role: string
  readonly prompt: string
  /** Its own tool server. The lead counts as the caller of these tools. */
  readonly server: string
  readonly tools: readonly Tool[]
  /** Whether one of them has accepted an answer. */
  readonly isAnswered: () => boolean
  /** It may read and search the project's files. */
  readonly readsCode?: true
  readonly maxTurns: number
  readonly maxBudgetUsd?: number
  readonly signal: AbortSignal
}

/** How long a stopped planner has to end by itself and to say what it cost. */
const STOP_MS = 2000

const READ_TOOLS = ['Read', 'Grep', 'Glob']

export const plannerSessionMethods = {
  /**
   * Runs a planner to its end and counts what it cost. Gives why it failed; nothing when it answered, was stopped, or
   * merely ended without an answer.
   */
  async runPlannerSession(this: Office, planner: Planner): Promise<string | undefined> {
    const problem = await converse(this, planner).catch((error: unknown) =>
      error instanceof Error && error.message ? error.message : 'The planner stopped.',
    )
    return planner.isAnswered() || planner.signal.aborted ? undefined : problem
  },

  /** Counts a session outside the agents' turns toward today's budget. */
  addSideSpend(this: Office, usd: number): void {
    this.countSpend(usd)
    this.persist()
  },
}

const converse = async (office: Office, planner: Planner): Promise<string | undefined> => {
  const { name, role, prompt, server, tools, isAnswered, readsCode, maxTurns, maxBudgetUsd, signal } = planner
  const problem = connectionProblem()
  if (problem) return problem
  const [{ query }, { toolServer }] = await Promise.all([agentSdk(), import('../tools/tool')])
  const isOver = (): boolean => signal.aborted || office.disposed
  if (isOver()) return undefined

  const caller = { office, agent: office.mustGet(office.leadId) }
  const guard = () => (isOver() ? 'This planning was stopped, so nothing was changed.' : undefined)
  const builtIn = readsCode ? READ_TOOLS : []
  const abortController = new AbortController()
  // An abort wouldn't keep the next request from going out, and the session's cost would never be reported.
  const endOnceAnswered: HookCallback = async () => (isAnswered() ? { continue: false } : {})
  const session = query({
    prompt,
    options: {
      ...office.leadModel(),
      systemPrompt: guarded(role),
      tools: builtIn,
      mcpServers: { [server]: toolServer(server, tools, caller, guard) },
      allowedTools: [...builtIn, `mcp__${server}__*`],
      disallowedTools: [...office.neverAllowed()],
      hooks: { PreToolUse: [{ hooks: [judgeReads(office)] }], PostToolUse: [{ hooks: [endOnceAnswered] }] },
      maxTurns,
      maxBudgetUsd,
      // Others’ texts in it may name any file with "@".
      verbatimPrompts: true,
      persistSession: false,
      settingSources: [],
      ...EVERY_SESSION,
      cwd: office.folder,
      env: sideEnv(),
      pathToClaudeCodeExecutable: claudeExecutable(),
      spawnClaudeCodeProcess: startClaudeCode,
      abortController,
    },
  })
  let cancel = (): void => undefined
  // Killed right away, it would never say what it had cost.
  const stop = (): void => {
    cancel = after(STOP_MS, () => abortController.abort(), { keepAlive: false })
    session.interrupt().catch(() => abortController.abort())
  }
  signal.addEventListener('abort', stop)
  try {
    const costs = { of: office.ofProject(), spent: (usd: number) => office.addSideSpend(usd) }
    for await (const message of metered(name, session, costs)) {
      if (message.type === 'result') return problemOf(message)
    }
    return undefined
  } finally {
    cancel()
    signal.removeEventListener('abort', stop)
  }
}

/** A sign-in that fails comes as a success that is marked as an error. */
const problemOf = (result: SDKResultMessage): string | undefined => {
  if (result.subtype !== 'success') return `The planner stopped (${result.subtype}).`
  return result.is_error ? result.result || 'The planner stopped.' : undefined
}

/** In either view a planner reads only what the Focused view lets an agent read unasked: nobody is there to ask. */
const judgeReads =
  (office: Office): HookCallback =>
  async call => {
    if (call.hook_event_name !== 'PreToolUse' || !READ_TOOLS.includes(call.tool_name)) return {}
    const why = whyNotRead(office, call.tool_name, isRecord(call.tool_input) ? call.tool_input : {})
    if (!why) return {}
    return {
      hookSpecificOutput: {
        hookEventName: 'PreToolUse',
        permissionDecision: 'deny',
        permissionDecisionReason: why,
      },
    }
  }

const whyNotRead = (
  office: Office,
  tool: string,
  input: Readonly<Record<string, unknown>>,
): string | undefined => {
  try {
    const otherProjects = office.otherProjects()
    const known = { trusts: () => false, ownServers: new Set<string>(), otherProjects }
    const scene = sceneForStep([office.folder], known)
    if (office.readsAppFiles(tool, input, scene)) return PROTECTED_MESSAGE
    const verdict = office.judgeRead(tool, input, scene)
    if (!verdict) return undefined
    return 'refused' in verdict ? REFUSED_MESSAGE : "That lies outside the project's folder. Plan without it."
  } catch (error) {
    console.error("A planner's step couldn't be checked", error)
    return "This step couldn't be checked, so it didn't run."
  }
}
