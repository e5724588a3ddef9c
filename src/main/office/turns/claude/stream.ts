/** The messages of a turn on Claude Code: what each one shows the person and has counted. */
import { resolve } from 'node:path'
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { familyOf } from '../../../../shared/accounts/ladder'
import { clip } from '../../../../shared/basics/cutText'
import { isRecord, isText } from '../../../../shared/basics/shapes'
import { ASK_USER_TOOL } from '../../../../shared/chat/askUser'
import type { ToolMessage } from '../../../../shared/chat/chat'
import { stepLine } from '../../../../shared/chat/stepLine'
import { prettyInput, resultText, summarizeTool } from '../../../../shared/chat/toolSummaries'
import type { CommandEntry, OutputEntry } from '../../../../shared/chat/work'
import { HIDDEN_TOOL, shortTool, WRITE_TOOLS } from '../../../../shared/permissions/tools'
import type { LiveAgent, TurnResult } from '../../agents/liveAgent'
import type { Office } from '../../office'

type MessageOf<Type extends SDKMessage['type']> = Extract<SDKMessage, { readonly type: Type }>
type SystemMessage<Subtype> = Extract<MessageOf<'system'>, { readonly subtype: Subtype }>
type AnswerBlock = MessageOf<'assistant'>['message']['content'][number]
type ToolUse = Extract<AnswerBlock, { readonly type: 'tool_use' }>

/**
 * Whether an answer came to its end. One that breaks off is paid for, and says nothing of the next: Claude Code gives it a
 * last event as well, but no reason for its stop.
 */
const endsWhole = (event: MessageOf<'stream_event'>['event']): boolean =>
  event.type === 'message_delta' && event.delta.stop_reason !== null

/** How much of a tool's input and output the chat keeps. */
export const MOST_INPUT = 4000
export const MOST_OUTPUT = 8000

const MOST_COMMANDS = 500
const MOST_OUTPUTS = 200

export const streamMethods = {
  /** Takes one message of an agent's running turn. The message that ends a run gives its result. */
  handleSdkMessage(this: Office, agent: LiveAgent, message: SDKMessage): TurnResult | undefined {
    const meter = agent.turn?.meter
    if (meter?.isNew(message)) this.chargeEarlierDay(agent)
    meter?.observe(message)
    if (asksAgain(message)) this.keepToBudgets(agent)
    // What a helper of the agent does shows only in what it costs.
    if ('parent_tool_use_id' in message && message.parent_tool_use_id) return undefined
    switch (message.type) {
      case 'system':
        if (message.subtype === 'init') this.startSession(agent, message)
        if (message.subtype === 'api_retry') this.showRetry(agent, message)
        if (message.subtype === 'compact_boundary') this.noteSummary(agent, message)
        return undefined
      case 'rate_limit_event': {
        const { status, resetsAt, rateLimitType } = message.rate_limit_info
        if (agent.turn && status === 'rejected' && resetsAt) {
          agent.turn.limit = { until: resetsAt * 1000, model: familyOf(rateLimitType) }
        }
        return undefined
      }
      case 'stream_event':
        if (agent.turn && message.event.type === 'message_start') agent.turn.answered ??= 'partly'
        if (agent.turn && endsWhole(message.event)) this.noteAnswered(agent.turn)
        this.showPart(agent, message.event)
        return undefined
      case 'assistant':
        this.takeAnswer(agent, message)
        return undefined
      case 'user':
        this.takeToolResults(agent, message)
        return undefined
      case 'result':
        return this.endRun(agent, message)
      default:
        return undefined
    }
  },

  /** A session begins or goes on. The agent's next turn in the same place resumes it. */
  startSession(this: Office, agent: LiveAgent, message: SystemMessage<'init'>): void {
    const { turn } = agent
    const { id: agentId } = agent.info
    const { session_id: sessionId, model: appliedModel, terminal_slash_commands: ofTerminals } = message
    const slashCommands = message.slash_commands.filter(command => !ofTerminals?.includes(command))
    // A card has a model of its own, and so has a review. The next message runs on neither.
    const isChats = !turn?.step && !turn?.cardId
    const applied = isChats ? { appliedModel, appliedEffort: turn?.effort } : {}
    agent.info = { ...agent.info, ...applied, slashCommands }
    this.saveAgent(agentId, { slashCommands })
    if (turn) {
      turn.sessionId = sessionId
      this.keepTaskSession(turn, sessionId)
    }
    const checkout = this.state.worktrees.get(turn?.wtCard ?? '')
    if (turn?.wtCard && checkout) {
      const sessions = { ...checkout.sessions, [agentId]: sessionId }
      this.state.worktrees.set(turn.wtCard, { ...checkout, sessions })
    } else if (!turn?.keepSession && !turn?.isApart && !agent.isCleared) {
      agent.info = { ...agent.info, sessionId }
      this.saveAgent(agentId, { sessionId })
    }
    this.noteTold(agent, sessionId)
    this.emitAgent(agent)
  },

  /** A summary takes the place of the conversation so far. The person hears of one that they asked for. */
  noteSummary(this: Office, agent: LiveAgent, message: SystemMessage<'compact_boundary'>): void {
    const { info } = agent
    this.forgetTold(agent, message.session_id)
    if (message.compact_metadata.trigger !== 'manual') return
    const text = `The conversation is summarized, and ${info.name} goes on from there.`
    this.addMessage(info.id, { kind: 'note', tone: 'info', text })
  },

  showRetry(this: Office, agent: LiveAgent, message: SystemMessage<'api_retry'>): void {
    if (agent.turn) agent.turn.apiError = message.error
    // An answer that broke off begins anew.
    this.emit({ type: 'delta_clear', agentId: agent.info.id })
    const why = RETRY_REASON.get(message.error) ?? 'Connection trouble'
    const seconds = Math.max(1, Math.round(message.retry_delay_ms / 1000))
    this.setActivity(agent, 'retrying', `${why}, retrying in ${seconds}s`)
  },

  /** Shows a piece of an answer that is being written. */
  showPart(this: Office, agent: LiveAgent, event: MessageOf<'stream_event'>['event']): void {
    if (agent.quiet) return this.streamRecommendation(agent, event)
    if (event.type === 'content_block_start' && event.content_block.type === 'thinking') {
      this.setActivity(agent, 'thinking', '')
    }
    if (event.type !== 'content_block_delta' || event.delta.type !== 'text_delta') return
    this.emit({ type: 'delta', agentId: agent.info.id, text: event.delta.text })
    this.setActivity(agent, 'writing', '')
  },

  /** Takes a whole message of the model: what it says, and the tools it uses. */
  takeAnswer(this: Office, agent: LiveAgent, { message, error }: MessageOf<'assistant'>): void {
    if (agent.turn) noteTrouble(agent.turn, error)
    // These words are Claude Code's own, and the run's result brings them again.
    if (error) return
    if (agent.turn) this.countAnswer(agent.turn, message.id)
    for (const block of message.content) {
      if (agent.turn && block.type === 'text') agent.turn.said = block.text
      if (block.type === 'tool_use') this.takeToolUse(agent, block)
      if (block.type === 'text' && block.text.trim() && !agent.quiet) {
        this.emit({ type: 'delta_clear', agentId: agent.info.id })
        this.addMessage(agent.info.id, { kind: 'assistant', text: block.text })
        this.setStep(agent, stepLine(undefined, block.text))
      }
    }
  },

  takeToolUse(this: Office, agent: LiveAgent, { id, name, input }: ToolUse): void {
    const { turn } = agent
    const { id: agentId } = agent.info
    if (turn) turn.said = undefined
    if (!HIDDEN_TOOL.test(name)) {
      const summary = summarizeTool(input)
      if (!agent.quiet) {
        const shown = clip(prettyInput(input), MOST_INPUT)
        this.addMessage(agentId, { kind: 'tool', name, summary, toolUseId: id, input: shown })
      }
      const step = stepLine(name, input)
      this.setActivity(agent, 'tool', name === ASK_USER_TOOL ? step : `${shortTool(name)}: ${summary}`)
      this.setStep(agent, step)
    }
    if (turn?.taskId) turn.calls.set(id, `${name} ${JSON.stringify(input)}`)
    if (!isRecord(input)) return
    if (name === 'Bash' && isText(input.command)) this.logCommand(agent, id, input.command)
    const file = input.file_path ?? input.notebook_path
    if (WRITE_TOOLS.has(name) && isText(file))
      turn?.writes?.set(id, { tool: name, file: resolve(turn.cwd, file) })
  },

  /** Shows what tools gave back, and has it judged whether the agent's task gets on. */
  takeToolResults(this: Office, agent: LiveAgent, { message }: MessageOf<'user'>): void {
    if (isText(message.content)) return
    for (const block of message.content) {
      if (block.type !== 'tool_result') continue
      const { tool_use_id: id, is_error: isError = false } = block
      const output = resultText(block.content)
      const write = agent.turn?.writes?.get(id)
      agent.turn?.writes?.delete(id)
      if (write && !isError) this.recordOutput(agent.info.id, write.tool, write.file)
      if (write && isError && agent.turn) this.forgetUnchanged(agent.turn, write.file)
      this.countFailure(agent, id, isError, output)
      this.noteCall(agent, id, isError, output)
      this.endStep(agent, id, { isError, output: clip(output, MOST_OUTPUT) })
    }
    this.setActivity(agent, 'thinking', '')
  },

  /** A tool has come back, or never will: its line in the chat and its command say so. */
  endStep(
    this: Office,
    agent: LiveAgent,
    toolUseId: string,
    result: Pick<ToolMessage, 'isError' | 'output'>,
  ): void {
    const { commands } = this.state
    const run = commands.find(({ id }) => id === toolUseId)
    if (agent.turn && !agent.turn.run?.runsOn(toolUseId)) this.settleAtStake(agent.turn, toolUseId)
    if (run) {
      if (!result.isError) void this.seePush(agent, run.command)
      const ended = (command: CommandEntry): CommandEntry => ({ ...command, ok: !result.isError })
      this.setCommands(commands.map(command => (command.id === toolUseId ? ended(command) : command)))
    }
    const { id: agentId } = agent.info
    const shown = this.chatOf(agentId).list.findLast(
      (message): message is ToolMessage => message.kind === 'tool' && message.toolUseId === toolUseId,
    )
    if (shown) this.changeMessage(agentId, { ...shown, ...result, done: true })
  },

  /** Keeps a shell command that an agent runs. */
  logCommand(this: Office, { info, turn }: LiveAgent, id: string, command: string): void {
    if (turn) turn.ranCommands = true
    const cwd = turn?.cwd ?? this.folder
    const entry = { id, at: Date.now(), agentId: info.id, taskId: turn?.taskId, command, cwd }
    this.setCommands([...this.state.commands, entry].slice(-MOST_COMMANDS))
  },

  setCommands(this: Office, commands: readonly CommandEntry[]): void {
    this.state.commands = commands
    this.emit({ type: 'work', commands })
    this.persist()
  },

  /** Keeps which files the agents wrote, the latest last. */
  recordOutput(this: Office, agentId: string, tool: string, file: string, docId?: string): void {
    const path = resolve(this.folder, file)
    const output: OutputEntry = { path, agentId, tool, at: Date.now(), docId }
    const others = this.state.outputs.filter(other => other.path !== path)
    this.state.outputs = [...others, output].slice(-MOST_OUTPUTS)
    this.emit({ type: 'output', output })
    this.persist()
  },
}

/** Whether the model is asked once more after this: when a tool was called, and when that has come back. */
const asksAgain = (message: SDKMessage): boolean =>
  message.type === 'user' ||
  (message.type === 'assistant' && message.message.content.some(({ type }) => type === 'tool_use'))

const RETRY_REASON: ReadonlyMap<string, string> = new Map([
  ['rate_limit', 'Rate limited'],
  ['overloaded', 'Anthropic is busy'],
])

/** Remembers what stopped the model, until it answers again. */
const noteTrouble = (turn: NonNullable<LiveAgent['turn']>, error: string | undefined): void => {
  if (!error) turn.limit = undefined
  // Once the retries are used up, an overloaded service counts as one that merely fails.
  if (error !== 'server_error' || turn.apiError !== 'overloaded') turn.apiError = error
}
