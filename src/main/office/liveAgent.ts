import type { Query } from '@anthropic-ai/claude-agent-sdk'
import type { AgentConfig, AgentInfo } from '../../shared/agents'

/** An Office's entry for one agent, in memory only. */
export type LiveAgent = {
  config: AgentConfig
  info: AgentInfo
  /** What the agent is still to do, next first. */
  queue: QueueItem[]
  /** Its drain loop runs. */
  running: boolean
  /** Stops the current turn. */
  abort?: AbortController | undefined
  /** The current turn's live session. */
  stream?: Query | undefined
}

/** One entry of an agent's turn queue. */
export type QueueItem = {
  /** What the agent is told, before the context is put around it. */
  readonly prompt: string
  /** Who asked: the person, a card's task, news for a lead, or the app itself. */
  readonly source: 'user' | 'task' | 'update' | 'system'
}

/** What a turn gives back: the final reply, or why it failed. */
export type TurnResult = { readonly ok: boolean; readonly text: string }
