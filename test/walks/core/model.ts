/**
 * Everything that a walk's engine asks a model, and what is paid for it. It stands in for Claude Code itself, so all that
 * decides over a turn is real: its session, its model, its caps, its tools and its charge. A turn lasts until the walk
 * ends it; a short question is answered at once.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import { setImmediate as nextRound } from 'node:timers/promises'
import type { McpSdkServerConfigWithInstance, Options, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js'
import type { QueueItem } from '../../../src/main/office/agents/liveAgent'
import { familyOf } from '../../../src/shared/accounts/ladder'
import type { Tokens } from '../../../src/shared/accounts/costs'
import { addTokens, costOf, NO_TOKENS, priceFor, totalTokens } from '../../../src/shared/accounts/pricing'
import { HOUR } from '../../../src/shared/basics/durations'
import { isRecord, isText } from '../../../src/shared/basics/shapes'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Task } from '../../../src/shared/tasks/tasks'

/** Who has a turn, and the task and the card that it is for, as they were when it began. */
export type Asker = {
  readonly agentId: string
  readonly name: string
  readonly item: QueueItem
  readonly task: Task | undefined
  readonly card: BoardCard | undefined
}

/** One thing that the engine asked a model: an agent's turn, or a question of the app's own. */
export type Call = {
  readonly number: number
  readonly at: number
  readonly prompt: string
  /** What the model was told to be. */
  readonly role: string
  /** Nothing for a question of the app's own. */
  readonly asker: Asker | undefined
  /** The dollars that the engine allows it. */
  readonly capUsd: number | undefined
  /** How many tokens of an earlier conversation it began with. */
  readonly carried: number
  /** What was paid for it so far. */
  usd: number
  /** How it ended, once it has. */
  end: End | undefined
}

/** One request to a model. A call has as many as its agent takes steps. */
export type Request = { readonly call: Call; readonly at: number; readonly usd: number }

/** It replied, somebody stopped it, its program was killed with the app, or something ran out. */
export type End = 'replied' | 'stopped' | 'killed' | 'no budget' | 'no turns' | Trouble

/** Why no model answers. */
export type Trouble = 'limit' | 'signed out' | 'no credit' | 'no network'

type Totals = { readonly tokens: Tokens; readonly usd: number }

/** A conversation, which outlasts the app. */
type Session = { context: number; lastAt: number; models: ReadonlyMap<string, Totals> }

/** What a request adds to its conversation, and what its answer has, in tokens. */
const READS = 20_000
const ANSWER = 1000
/** A conversation begins with an agent's instructions. */
const INSTRUCTIONS = 15_000

const MODELS = { haiku: 'claude-haiku-5-5', sonnet: 'claude-sonnet-5-5', opus: 'claude-opus-5-5' }

const askers = new AsyncLocalStorage<Asker>()

/** A turn that waits for the walk to say how it goes on. */
export class HeldTurn {
  readonly call: Call
  readonly options: Options
  readonly #session: Session
  readonly #sessionId: string
  readonly #model: string
  readonly #messages: unknown[] = []
  #wake = (): void => undefined
  /** The conversation's totals as this began. */
  #noted: Session['models'] = new Map()
  #requests = 0
  #isOver = false
  #isKilled = false
  /** What the person added, which the model reads with its next request. */
  #added: readonly string[] = []
  /** It waits for the person's word on a step. */
  isAsking = false
  /** By the names of the tool servers that it has used. */
  readonly #clients = new Map<string, Client>()

  constructor(call: Call, options: Options, sessionId: string, session: Session) {
    this.call = call
    this.options = options
    this.#session = session
    this.#sessionId = sessionId
    this.#model = MODELS[familyOf(options.model) ?? 'sonnet']
    this.#begin()
  }

  get isOver(): boolean {
    return this.#isOver
  }

  /** The model takes so many steps, and reads so many tokens in each, unless something ends the turn before. */
  async work(steps: number, reads = READS): Promise<void> {
    for (let left = steps; left > 0 && this.#mayAsk(); left--) {
      const id = randomUUID()
      const input = { file_path: `notes/${model.requests.length}.md` }
      this.#request([{ type: 'tool_use', id, name: 'Read', input }], reads)
      const content = [{ type: 'tool_result', tool_use_id: id, content: 'Nothing new.' }]
      this.#say({ type: 'user', message: { role: 'user', content } })
      // Whoever listens may stop it now.
      while (this.#messages.length) await nextRound()
      await nextRound()
    }
  }

  /**
   * Has the agent take a step with one of Claude Code's own tools, as far as the engine lets it: `run` does what the tool
   * would. Gives what the agent hears where it may not.
   */
  async use(name: string, input: Record<string, unknown>, run: () => unknown): Promise<string | undefined> {
    if (!this.#mayAsk()) return 'The turn is over.'
    const id = randomUUID()
    this.#request([{ type: 'tool_use', id, name, input }])
    this.isAsking = true
    const refusal = await this.#refusalOf(name, input, id).finally(() => (this.isAsking = false))
    if (this.#isOver) return 'The turn is over.'
    if (refusal === undefined) await run()
    const result = { type: 'tool_result', tool_use_id: id, content: refusal ?? 'Done.' }
    const content = [{ ...result, is_error: refusal !== undefined }]
    this.#say({ type: 'user', message: { role: 'user', content } })
    return refusal
  }

  /** Claude Code asks the engine's hook about each step, and then for permission where that says so. */
  async #refusalOf(tool_name: string, tool_input: unknown, id: string): Promise<string | undefined> {
    const { hooks, canUseTool, cwd = '', permissionMode } = this.options
    const { signal } = new AbortController()
    const call = { session_id: '', transcript_path: '', cwd, tool_name, tool_input, tool_use_id: id }
    const judge = hooks?.PreToolUse?.[0]?.hooks[0]
    const answer = await judge?.({ ...call, hook_event_name: 'PreToolUse' }, id, { signal })
    const verdict = answer && 'hookSpecificOutput' in answer ? answer.hookSpecificOutput : undefined
    const { permissionDecision: decision, permissionDecisionReason: why = '' } =
      verdict?.hookEventName === 'PreToolUse' ? verdict : {}
    if (decision === 'deny') return why
    if (decision === 'allow' || (!decision && permissionMode === 'bypassPermissions')) return undefined
    const input = isRecord(tool_input) ? tool_input : {}
    const asked = await canUseTool?.(tool_name, input, { signal, toolUseID: id, requestId: id })
    return asked?.behavior === 'deny' ? asked.message : undefined
  }

  /** The turn's last words. */
  reply(text: string, reads = READS): void {
    if (!this.#mayAsk()) return
    this.#request([{ type: 'text', text }], reads)
    this.#end('replied', { subtype: 'success', result: text })
  }

  /** Whether the model can be asked now. Otherwise the turn ends here, unless it has already. */
  #mayAsk(): boolean {
    const { maxBudgetUsd = Infinity, maxTurns = Infinity } = this.options
    const trouble = model.troubleNow()
    if (trouble) this.fail(trouble)
    else if (this.call.usd >= maxBudgetUsd)
      this.#end('no budget', { subtype: 'error_max_budget_usd', errors: [] })
    else if (this.#requests >= maxTurns) this.#end('no turns', { subtype: 'error_max_turns', errors: [] })
    return !this.#isOver
  }

  /** The model's service refuses, or can't be reached. */
  fail(trouble: Trouble): void {
    const say = (text: string, error?: string): void => {
      if (error)
        this.#say({
          type: 'assistant',
          error,
          message: { id: randomUUID(), model: '<synthetic>', content: [] },
        })
      this.#end(trouble, { subtype: 'success', result: text })
    }
    switch (trouble) {
      case 'limit':
        model.toldEnds = Math.max(model.toldEnds, model.limitEnds)
        this.#say({
          type: 'rate_limit_event',
          rate_limit_info: {
            status: 'rejected',
            resetsAt: model.limitEnds / 1000,
            rateLimitType: 'five_hour',
          },
        })
        return say("You've hit your session limit", 'rate_limit')
      case 'signed out':
        return say('OAuth token has expired · Please run /login', 'authentication_failed')
      case 'no credit':
        return say('Credit balance is too low', 'billing_error')
      case 'no network':
        return say('API Error: Connection error (ENOTFOUND)')
      default:
        return trouble satisfies never
    }
  }

  /** Has the agent use one of the app's tools, and gives what it hears. */
  async callTool(server: string, tool: string, input: Record<string, unknown> = {}): Promise<string> {
    const client = this.#clients.get(server) ?? (await connectTo(this.options, server))
    this.#clients.set(server, client)
    const answer = await client.callTool({ name: tool, arguments: input })
    const { content } = CallToolResultSchema.parse(answer)
    return content.map(part => (part.type === 'text' ? part.text : '')).join('\n')
  }

  // What the engine has of it

  /** What the person adds, as Claude Code reads it. */
  hear({ uuid }: SDKUserMessage): void {
    if (uuid) this.#added = [...this.#added, uuid]
    // It came after the reply, and gets an answer of its own.
    if (this.#isOver && !this.#isKilled) {
      this.#isOver = false
      model.turns.add(this)
      this.#begin()
    }
  }

  interrupt(): { readonly still_queued: readonly string[]; readonly cancelled: readonly string[] } {
    const cancelled = this.#added
    this.#added = []
    this.#end('stopped', { subtype: 'error_during_execution', errors: ['Request was aborted.'] })
    return { still_queued: [], cancelled }
  }

  /** Its program ends. Only one that was asked to notes down what its conversation has cost by then. */
  kill(how?: 'asked to end'): void {
    if (!this.#isOver) this.call.end = 'killed'
    if (!this.#isOver && !how) this.#session.models = this.#noted
    this.#isKilled = true
    this.#isOver = true
    model.turns.delete(this)
    this.#wake()
  }

  /** The messages of the run, until Claude Code ends with nothing more to read. */
  async *messages(isOpen: () => boolean): AsyncGenerator<unknown, void> {
    for (;;) {
      const next = this.#messages.shift()
      if (this.#isKilled) throw new Error('Claude Code process aborted by user')
      if (next) yield next
      else if (this.#isOver && !isOpen()) return
      else
        await new Promise<void>(resolve => {
          this.#wake = resolve
        })
    }
  }

  wake(): void {
    this.#wake()
  }

  #say(message: object): void {
    this.#messages.push({ uuid: randomUUID(), session_id: this.#sessionId, ...message })
    this.#wake()
  }

  #begin(): void {
    this.#noted = this.#session.models
    this.#say({ type: 'system', subtype: 'init', model: this.#model, slash_commands: [], tools: [] })
  }

  #request(content: readonly object[], reads = READS): void {
    for (const uuid of this.#added)
      this.#say({ type: 'system', subtype: 'command', state: 'started', command_uuid: uuid })
    this.#added = []
    const { tokens, usage, usd } = pay(this.#session, this.#model, this.call, reads)
    this.#requests += 1
    const before = this.#session.models.get(this.#model) ?? { tokens: NO_TOKENS, usd: 0 }
    const totals = { tokens: addTokens(before.tokens, tokens), usd: before.usd + usd }
    this.#session.models = new Map([...this.#session.models, [this.#model, totals]])
    this.#say({ type: 'assistant', message: { id: randomUUID(), model: this.#model, content, usage } })
  }

  #end(
    how: End,
    result: { readonly subtype: string; readonly result?: string; readonly errors?: readonly string[] },
  ): void {
    if (this.#isOver) return
    this.#isOver = true
    this.call.end = how
    model.turns.delete(this)
    const models = [...this.#session.models]
    this.#say({
      type: 'result',
      is_error: how !== 'replied',
      duration_ms: 1000,
      num_turns: this.#requests,
      usage: {},
      total_cost_usd: models.reduce((sum, [, { usd }]) => sum + usd, 0),
      modelUsage: Object.fromEntries(models.map(([name, totals]) => [name, usageOf(totals)])),
      ...result,
    })
  }
}

const usageOf = ({ tokens, usd }: Totals) => ({
  inputTokens: tokens.input,
  outputTokens: tokens.output,
  cacheReadInputTokens: tokens.cacheRead,
  cacheCreationInputTokens: tokens.cacheWrite1h,
  cacheCreationEphemeral1hInputTokens: tokens.cacheWrite1h,
  costUSD: usd,
})

/** One request to a model. What a conversation holds already costs little, unless nobody asked for an hour. */
const pay = (session: Session, name: string, call: Call, reads: number) => {
  const now = Date.now()
  const isCached = session.lastAt > 0 && now - session.lastAt < HOUR
  const tokens: Tokens = {
    ...NO_TOKENS,
    cacheRead: isCached ? session.context : 0,
    cacheWrite1h: (isCached ? 0 : session.context) + reads,
    output: ANSWER,
  }
  const above = priceFor(name)?.long?.above ?? Infinity
  const usd = costOf(name, tokens, totalTokens(tokens) - tokens.output > above ? tokens : undefined) ?? 0
  session.context += reads + ANSWER
  session.lastAt = now
  call.usd += usd
  model.requests.push({ call, at: now, usd })
  const usage = {
    input_tokens: 0,
    output_tokens: tokens.output,
    cache_read_input_tokens: tokens.cacheRead,
    cache_creation_input_tokens: tokens.cacheWrite1h,
    cache_creation: { ephemeral_1h_input_tokens: tokens.cacheWrite1h },
  }
  return { tokens, usage, usd }
}

/** A server takes one connection, as it does from Claude Code. */
const connectTo = async ({ mcpServers = {} }: Options, server: string): Promise<Client> => {
  const found = mcpServers[server]
  if (!found || !('instance' in found)) throw new Error(`The agent has no tools of “${server}”.`)
  const { instance }: McpSdkServerConfigWithInstance = found
  const [ours, theirs] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'walk', version: '1' })
  await instance.connect(theirs)
  await client.connect(ours)
  return client
}

/** How a question of the app's own is answered: with words, or by the tools that it brings. */
export type Answer = (asked: {
  readonly role: string
  readonly prompt: string
  readonly callTool: (server: string, tool: string, input: Record<string, unknown>) => Promise<string>
}) => string | Promise<string>

export const model = {
  /** Everything that was asked, oldest first. */
  calls: [] as Call[],
  requests: [] as Request[],
  /** The turns under way, oldest first. */
  turns: new Set<HeldTurn>(),
  sessions: new Map<string, Session>(),
  /** How many of the app's own questions are being answered. */
  answering: 0,
  /** While it lasts, every question fails with it. A limit ends by itself. */
  trouble: undefined as Trouble | undefined,
  limitEnds: 0,
  /** The latest end of a limit that anybody was told: the clock may have been set back since. */
  toldEnds: 0,
  answer: (() => '') as Answer,
  /** Hears of each call as it begins. */
  begun: (_call: Call): void => undefined,

  start: (): void => {
    model.answering = 0
    model.calls = []
    model.requests = []
    model.turns.clear()
    model.sessions.clear()
    model.trouble = undefined
    model.limitEnds = 0
    model.toldEnds = 0
    model.answer = () => ''
    model.begun = () => undefined
  },

  troubleNow: (): Trouble | undefined => {
    if (model.trouble === 'limit' && Date.now() >= model.limitEnds) model.trouble = undefined
    return model.trouble
  },

  /** Everything that is asked within is this agent's turn. */
  runAs: <Result>(asker: Asker, run: () => Result): Result => askers.run(asker, run),

  /** What the engine gets in the place of the agent SDK. */
  sdk: { query: (start: Start) => query(start) },
}

type Start = { readonly prompt: string | AsyncIterable<SDKUserMessage>; readonly options: Options }

const query = ({ prompt, options }: Start) => {
  const asker = askers.getStore()
  const sessionId = options.resume ?? randomUUID()
  const session = model.sessions.get(sessionId) ?? { context: INSTRUCTIONS, lastAt: 0, models: new Map() }
  if (options.persistSession !== false) model.sessions.set(sessionId, session)
  const role = isText(options.systemPrompt) ? options.systemPrompt : ''
  const call: Call = {
    number: model.calls.length + 1,
    at: Date.now(),
    prompt: isText(prompt) ? prompt : (asker?.item.prompt ?? ''),
    role,
    asker,
    capUsd: options.maxBudgetUsd,
    carried: session.context - INSTRUCTIONS,
    usd: 0,
    end: undefined,
  }
  model.calls.push(call)
  model.begun(call)
  const held = new HeldTurn(call, options, sessionId, session)
  options.abortController?.signal.addEventListener('abort', () => held.kill(), { once: true })
  const unknown = () => Promise.reject(new Error('A stand-in says nothing of itself.'))
  let isOpen = !isText(prompt)
  const messages = held.messages(() => isOpen)
  const read = async (input: AsyncIterable<SDKUserMessage>): Promise<void> => {
    let isFirst = true
    for await (const message of input) {
      if (!isFirst) held.hear(message)
      isFirst = false
    }
    isOpen = false
    held.wake()
  }
  if (isText(prompt)) void answer(held, prompt, role)
  else {
    model.turns.add(held)
    void read(prompt)
    const trouble = model.troubleNow()
    if (trouble) held.fail(trouble)
  }
  return Object.assign(messages, {
    interrupt: async () => held.interrupt(),
    setModel: async () => undefined,
    setPermissionMode: async () => undefined,
    getContextUsage: unknown,
    mcpServerStatus: unknown,
    supportedModels: unknown,
    supportedCommands: unknown,
    usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET: unknown,
  })
}

const answer = async (held: HeldTurn, prompt: string, role: string): Promise<void> => {
  model.answering += 1
  await nextRound()
  const callTool = (server: string, tool: string, input: Record<string, unknown>) =>
    held.callTool(server, tool, input)
  const trouble = model.troubleNow()
  try {
    if (trouble) held.fail(trouble)
    else held.reply(await model.answer({ role, prompt, callTool }))
  } finally {
    model.answering -= 1
  }
}
