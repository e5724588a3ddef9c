/** What a scripted model is asked, as tests look at it. */
import type { IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'

export type ModelRequest = {
  readonly model: string
  readonly system: string
  /** What came since the model spoke last: the person's words, or the results of the calls it made. */
  readonly text: string
  /** The names of the tools it has at hand. It can call others too, which Claude Code lists in a message. */
  readonly tools: readonly string[]
  /** The request as it was sent. */
  readonly body: MessagesRequest
}

/** A request of the service's messages endpoint, as far as the kit and its tests use it. */
export type MessagesRequest = {
  readonly model: string
  readonly stream?: boolean
  readonly system?: string | readonly Block[]
  readonly messages: readonly {
    readonly role: 'user' | 'assistant' | 'system'
    readonly content: string | readonly Block[]
  }[]
  readonly tools?: readonly { readonly name: string; readonly description?: string }[]
  readonly output_config?: { readonly effort?: string }
}

export type Block =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'thinking'; readonly thinking: string; readonly signature: string }
  | { readonly type: 'tool_use'; readonly id: string; readonly name: string; readonly input: object }
  | {
      readonly type: 'tool_result'
      readonly tool_use_id: string
      readonly content?: string | readonly Block[]
      readonly is_error?: boolean
    }

/** A request with what tells which script goes on with it. */
export type ReceivedRequest = ModelRequest & {
  /** The same for every attempt to get one answer, and for nothing else. */
  readonly attempt: string
  /** The calls whose results it brings. */
  readonly calls: readonly string[]
}

export const readRequest = async (incoming: IncomingMessage): Promise<ReceivedRequest> =>
  receivedRequest(String(incoming.headers['x-claude-code-session-id']), JSON.parse(await text(incoming)))

export function receivedRequest(session: string, body: MessagesRequest): ReceivedRequest {
  const news = newsIn(body.messages)
  const said = wordsOf(news)
  return {
    model: body.model,
    system: textOf(blocks(body.system ?? '')),
    text: said,
    tools: (body.tools ?? []).map(({ name }) => name),
    body,
    attempt: `${session} ${attemptOf(body.messages)}`,
    // Whoever stopped a turn has no use for the rest of its script.
    calls: said.includes('[Request interrupted by user')
      ? []
      : news.flatMap(block => (block.type === 'tool_result' ? block.tool_use_id : [])),
  }
}

type Messages = MessagesRequest['messages']

/**
 * Names an attempt by how often the model has spoken and what it was told since. Claude Code repeats a request that
 * failed, with other reminders if need be, or keeps what it has of a broken answer and asks for the rest.
 */
function attemptOf(messages: Messages): string {
  const words = wordsOf(newsIn(messages))
  if (words.includes('Your response above was cut off mid-stream')) {
    return attemptOf(messages.slice(0, lastAnswer(messages)))
  }
  return `${messages.filter(({ role }) => role === 'assistant').length} ${words}`
}

/** What came since the model spoke last. */
const newsIn = (messages: Messages): readonly Block[] =>
  messages
    .slice(lastAnswer(messages) + 1)
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => blocks(content))

const lastAnswer = (messages: Messages): number => messages.findLastIndex(({ role }) => role === 'assistant')

/** The text without the reminders that Claude Code slips in, unless there is nothing else. */
function wordsOf(content: readonly Block[]): string {
  const whole = textOf(content)
  return whole.replace(/<system-reminder>.*?<\/system-reminder>/gs, '').trim() || whole
}

const textOf = (content: readonly Block[]): string =>
  content
    .map(block => {
      if (block.type === 'tool_result') return textOf(blocks(block.content ?? ''))
      return block.type === 'text' ? block.text : ''
    })
    .filter(Boolean)
    .join('\n')

const blocks = (content: string | readonly Block[]): readonly Block[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content
