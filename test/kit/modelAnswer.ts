/** How an answer of the model service goes over the wire. */
import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Block, MessagesRequest } from './modelRequest'
import { FAILURES } from './modelScript'
import type { Act, Failure, Usage } from './modelScript'

const USUAL: Usage = {
  input_tokens: 1000,
  output_tokens: 100,
  cache_creation_input_tokens: 0,
  cache_read_input_tokens: 0,
}

type StreamEvent = { readonly type: string; readonly [field: string]: unknown }

/** Sends an answer: event by event when a stream was asked for, else whole. */
export async function sendAnswer(
  acts: readonly Act[],
  request: MessagesRequest,
  response: ServerResponse,
): Promise<void> {
  const message = {
    id: `msg_${randomUUID()}`,
    type: 'message',
    role: 'assistant',
    model: request.model,
    content: [],
    stop_reason: null,
    stop_sequence: null,
    usage: usageOf(acts),
  }
  const stop_reason = acts.some(act => act.does === 'call') ? 'tool_use' : 'end_turn'
  const end = acts.at(-1)

  if (end?.does === 'fail' && (acts.length === 1 || !request.stream)) {
    refuse(response, end)
  } else if (request.stream) {
    const send = (event: StreamEvent): void => {
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    // How much it writes is known only at its end.
    const output_tokens = Math.min(1, message.usage.output_tokens)
    send({ type: 'message_start', message: { ...message, usage: { ...message.usage, output_tokens } } })
    for await (const event of contentEvents(acts)) {
      if (response.destroyed) return
      send(event)
    }
    if (end?.does === 'cut') {
      // What was said before goes out first.
      response.write('\n', () => response.destroy())
      return
    }
    if (end?.does === 'fail') {
      send(errorBody(end))
    } else {
      send({ type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage: message.usage })
      send({ type: 'message_stop' })
    }
    response.end()
  } else if (end?.does === 'cut') {
    response.destroy()
  } else {
    const content = acts.flatMap(act => blockOf(act)?.whole ?? [])
    sendJson(response, 200, { ...message, content, stop_reason })
  }
}

export const usageOf = (acts: readonly Act[]): Usage =>
  acts.reduce((usage, act) => (act.does === 'use' ? { ...usage, ...act.usage } : usage), USUAL)

/** Answers with one of the service's failures instead. */
export function refuse(response: ServerResponse, failure: Failure): void {
  for (const [name, value] of Object.entries(failure.headers ?? {})) response.setHeader(name, value)
  if (failure.final) response.setHeader('x-should-retry', 'false')
  sendJson(response, failure.status, errorBody(failure))
}

export function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}

const errorBody = ({ status, message }: Failure): StreamEvent => ({
  type: 'error',
  error: { type: FAILURES[status], message },
})

/** The events of an answer's content, each at its time. Texts in a row are one block. */
async function* contentEvents(acts: readonly Act[]): AsyncGenerator<StreamEvent> {
  let index = -1
  let saying = false
  for (const act of acts) {
    if (act.does === 'hold') {
      act.reach()
      await act.released
    }
    const block = blockOf(act)
    if (!block) continue
    if (!saying || act.does !== 'say') {
      if (index >= 0) yield { type: 'content_block_stop', index }
      index += 1
      yield { type: 'content_block_start', index, content_block: block.start }
    }
    saying = act.does === 'say'
    for (const delta of block.deltas) {
      if (act.does === 'say' && act.every) await sleep(act.every)
      yield { type: 'content_block_delta', index, delta }
    }
  }
  const broken = ['cut', 'fail'].includes(acts.at(-1)?.does ?? '')
  if (index >= 0 && !broken) yield { type: 'content_block_stop', index }
}

/** A content block as it starts, as it grows and as it is in the end. */
type Growth = { readonly start: Block; readonly deltas: readonly object[]; readonly whole: Block }

function blockOf(act: Act): Growth | undefined {
  switch (act.does) {
    case 'say':
      return {
        start: { type: 'text', text: '' },
        deltas: pieces(act.text).map(text => ({ type: 'text_delta', text })),
        whole: { type: 'text', text: act.text },
      }
    case 'think': {
      const signature = 'signed'
      return {
        start: { type: 'thinking', thinking: '', signature: '' },
        deltas: [
          ...pieces(act.text).map(thinking => ({ type: 'thinking_delta', thinking })),
          { type: 'signature_delta', signature },
        ],
        whole: { type: 'thinking', thinking: act.text, signature },
      }
    }
    case 'call': {
      const { id, name, input } = act
      return {
        start: { type: 'tool_use', id, name, input: {} },
        deltas: pieces(JSON.stringify(input)).map(partial_json => ({
          type: 'input_json_delta',
          partial_json,
        })),
        whole: { type: 'tool_use', id, name, input },
      }
    }
    default:
      return undefined
  }
}

/** Cuts a text as the service streams it: a few characters at a time, a very long one into 200 pieces. */
function pieces(text: string): readonly string[] {
  const length = Math.max(4, Math.ceil(text.length / 200))
  return text.match(new RegExp(`.{1,${length}}`, 'gsu')) ?? []
}
