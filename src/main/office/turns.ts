/** Each agent's queue, and the loop that runs one turn of it at a time. */
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { startClaudeCode } from '../agentProcesses'
import type { LiveAgent, QueueItem, TurnResult } from './liveAgent'
import type { Office } from './office'

export const turnsMethods = {
  /** Queues a turn and starts the agent when it is idle. */
  enqueue(this: Office, agent: LiveAgent, item: QueueItem): void {
    if (this.disposed) return
    agent.queue.push(item)
    // What the person said has to be heard even after a restart.
    this.persist()
    if (!agent.running) void this.drain(agent)
  },

  /** Runs the agent's queued turns until none is left. */
  async drain(this: Office, agent: LiveAgent): Promise<void> {
    agent.running = true
    while (!this.disposed && !this.held) {
      const item = agent.queue.shift()
      if (!item) break
      this.setStatus(agent, 'working')
      this.markInFlight(agent.info.id, item)
      await this.runTurn(agent, item).catch((error: unknown) => {
        const stopped = agent.abort?.signal.aborted
        const text = stopped ? 'Stopped.' : `Error: ${error instanceof Error ? error.message : String(error)}`
        this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text })
      })
      this.markInFlight(agent.info.id)
    }
    agent.running = false
    agent.abort = undefined
    this.setStatus(agent, 'idle')
  },

  /** Runs one turn on the person's Claude and shows it as it comes. */
  async runTurn(this: Office, agent: LiveAgent, item: QueueItem): Promise<TurnResult> {
    const abort = new AbortController()
    agent.abort = abort
    const { query } = await import('@anthropic-ai/claude-agent-sdk')
    const { sessionId } = agent.info
    const stream = query({
      prompt: item.prompt,
      options: {
        cwd: agent.config.cwd,
        abortController: abort,
        spawnClaudeCodeProcess: startClaudeCode,
        includePartialMessages: true,
        settingSources: ['user', 'project', 'local'],
        permissionMode: 'acceptEdits',
        systemPrompt: { type: 'preset', preset: 'claude_code', append: agent.config.prompt },
        ...(sessionId && { resume: sessionId }),
      },
    })
    agent.stream = stream
    let result: TurnResult = { ok: false, text: '' }
    try {
      for await (const message of stream) result = this.handleSdkMessage(agent, message) ?? result
    } finally {
      agent.stream = undefined
      this.emit({ type: 'delta_clear', agentId: agent.info.id })
    }
    return result
  },

  /** Takes one message of a running turn; gives the turn's result when it is the last. */
  handleSdkMessage(this: Office, agent: LiveAgent, message: SDKMessage): TurnResult | undefined {
    const agentId = agent.info.id
    switch (message.type) {
      case 'system':
        if (message.subtype === 'init') {
          agent.info = { ...agent.info, sessionId: message.session_id }
          this.saveAgent(agentId, { sessionId: message.session_id })
        }
        return undefined
      case 'stream_event': {
        const { event } = message
        const text =
          event.type === 'content_block_delta' && event.delta.type === 'text_delta' && event.delta.text
        if (text) this.emit({ type: 'delta', agentId, text })
        return undefined
      }
      case 'assistant':
        for (const block of message.message.content) {
          if (block.type !== 'text' || !block.text.trim()) continue
          this.emit({ type: 'delta_clear', agentId })
          this.addMessage(agentId, { kind: 'assistant', text: block.text })
        }
        return undefined
      case 'result': {
        const text = message.subtype === 'success' ? message.result : message.errors.join('; ')
        return { ok: !message.is_error, text }
      }
      default:
        return undefined
    }
  },
}
