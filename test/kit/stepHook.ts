/** The hook that judges an agent's steps, called as Claude Code calls it. */
import { randomUUID } from 'node:crypto'
import type { LiveAgent } from '../../src/main/office/agents/liveAgent'
import type { Office } from '../../src/main/office/office'
import { stepChecks } from '../../src/main/office/permissions/stepHooks'

/** Gives the agent a turn, and what the hook says to each step of it: "runs", "ask", or why it is refused. */
export const judgeOf = (
  office: Office,
  agent: LiveAgent,
  taskId?: string,
  cwd = office.folder,
): ((tool: string, input: unknown) => Promise<string>) => {
  agent.turn = {
    id: 'turn',
    taskId,
    cwd,
    startedAt: 1,
    runtime: 'claude',
    files: new Map(),
    calls: new Map(),
    allowedCalls: new Set(),
  }
  const judge = stepChecks(office, agent, agent.turn).hooks?.PreToolUse?.[0]?.hooks[0]
  if (!judge) throw new Error('No hook judges the steps.')
  const { signal } = new AbortController()
  return async (tool_name, tool_input) => {
    const tool_use_id = randomUUID()
    const call = { session_id: '', transcript_path: '', cwd, tool_name, tool_input, tool_use_id }
    const answer = await judge({ ...call, hook_event_name: 'PreToolUse' }, tool_use_id, { signal })
    const verdict = 'hookSpecificOutput' in answer ? answer.hookSpecificOutput : undefined
    if (verdict?.hookEventName !== 'PreToolUse') return 'runs'
    return verdict.permissionDecisionReason ?? verdict.permissionDecision ?? 'runs'
  }
}
