/** What is remembered of an agent's program while that runs, and of a turn on it. None of it is saved. */
import type { AcpAgent } from '../../../runtimes/acp/acpAgent'
import type { AcpServer, AcpUsage, Choices } from '../../../runtimes/acp/protocol'
import type { AcpCall } from './acpCall'

export type LiveAcp = {
  readonly agent: AcpAgent
  /** The runtime and the agent's own command line. Under another key the agent needs another process. */
  readonly key: string
  /** It began with another account of the person, and would stay with that. */
  isFormerAccount?: true
  /** What each session that is open in this process offers and has chosen, by its id. */
  readonly sessions: Map<string, Choices>
  /** The model that each of them had by itself, before the app chose another. */
  readonly usualModels: Map<string, string>
  /** The names of models that it doesn't offer, as the chat says already. */
  readonly unknownModels: Set<string>
  readonly servers: readonly AcpServer[]
  /** Closes all the ways by which the program reaches the app. */
  readonly unmount: () => void
}

/** A turn on one session. It may take several prompts. */
export type AcpRun = {
  readonly sessionId: string
  /** The prompt that waits for its answer. What the program sends without one is its past, or another session's. */
  open?: OpenPrompt | undefined
  /** The program has taken a prompt of this turn. */
  isHeard?: true
  /** What was streamed since the last message in the chat, and the program's id of that. */
  text: string
  messageId?: string | undefined
  thought: string
  replied?: true
  /** Its answers so far, where the person then added something. */
  readonly said: string[]
  readonly calls: Map<string, AcpCall>
  finishedCalls: number
  /** The session's dollars in all, as it said last. */
  cost?: number
  readonly usage: AcpUsage[]
}

export type OpenPrompt = {
  /** Fires when the prompt has ended, or the turn is stopped. */
  readonly signal: AbortSignal
  madeCall?: true
  /** A step of its was carried out. */
  gotOn?: true
  /** How many of its steps wait for a decision. */
  undecided: number
  /** The model's service failed, with what the program has said since. */
  failure?: string
  /** Why a step was refused, until the agent goes on by itself. */
  refusal?: string | undefined
}
