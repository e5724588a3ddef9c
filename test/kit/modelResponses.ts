/** The scripted model as Codex and OpenCode ask it: the endpoint for responses, in place of that for messages. */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { sendJson, usageOf } from './modelAnswer'
import { type MessagesRequest, type ReceivedRequest, receivedRequest } from './modelRequest'
import type { Act, Failure } from './modelScript'

type Content = string | readonly { readonly text?: string }[]

/**
 * One shape serves for messages, calls and results. `messageOf` tells them apart by `call_id` and
 * `output`, not by `type`.
 */
type Item = {
  readonly type?: string
  readonly role?: string
  readonly content?: Content
  readonly call_id?: string
  readonly name?: string
  readonly output?: Content
}

type ResponsesRequest = {
  readonly model: string
  readonly instructions?: string
  readonly input: readonly Item[]
  readonly tools?: readonly { readonly name?: string }[]
  readonly reasoning?: { readonly effort?: string }
  readonly prompt_cache_key?: string
}

/** Reads a request as one for messages, so that scripts and tests needn't know who asks. */
export async function readResponsesRequest(incoming: IncomingMessage): Promise<ReceivedRequest> {
  const asked: ResponsesRequest = JSON.parse(await text(incoming))
  const isSystem = ({ role }: Item): boolean => role === 'system' || role === 'developer'
  // The instructions come before the system and developer items. Missing ones still join as an
  // empty first line: a lone item "A" gives "\nA".
  const system = [asked.instructions, ...asked.input.filter(isSystem).map(({ content }) => wordsOf(content))]
  return receivedRequest(asked.prompt_cache_key ?? '', {
    model: asked.model,
    system: system.join('\n'),
    messages: asked.input.filter(item => !isSystem(item)).map(messageOf),
    tools: (asked.tools ?? []).map(({ name = '' }) => ({ name })),
    output_config: { effort: asked.reasoning?.effort },
  })
}

export async function sendResponse(acts: readonly Act[], response: ServerResponse): Promise<void> {
  const end = acts.at(-1)
  // Must come before `writeHead`, since a failure needs its own status. Acts ahead of the failure
  // are not sent.
  if (end?.does === 'fail') return refuse(response, end)
  const send = (type: string, fields: object): void => {
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
  }
  const id = `resp_${randomUUID()}`
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  send('response.created', { response: { id, created_at: 0, model: 'scripted' } })
  // The index counts acts, not sent items, so it can skip numbers: a thought followed by a
  // sentence sends the sentence as 1.
  for (const [output_index, act] of acts.entries()) {
    if (act.does === 'hold') {
      // Reached is told before the wait. The other way round, a test that awaits `reached` before
      // it releases would wait forever.
      act.reach()
      await act.released
    }
    const item = itemOf(act)
    // Thoughts, usage and holds have no item. The client may also have gone during a hold; the
    // loop still runs on, so that later holds are reached.
    if (!item || response.destroyed) continue
    const isSaid = act.does === 'say'
    // A message opens empty, gets its text as one delta, and is then repeated whole. A call is
    // whole from the start.
    send('response.output_item.added', { output_index, item: isSaid ? { ...item, content: [] } : item })
    if (isSaid) send('response.output_text.delta', { output_index, item_id: item.id, delta: act.text })
    send('response.output_item.done', { output_index, item })
  }
  // Ends the stream without `response.completed`, so the client can't take the answer for a
  // finished one.
  if (end?.does === 'cut') return void response.destroy()
  const { input_tokens, output_tokens } = usageOf(acts)
  const usage = { input_tokens, output_tokens, total_tokens: input_tokens + output_tokens }
  send('response.completed', { response: { id, usage } })
  response.end()
}

function refuse(response: ServerResponse, { status, message, headers }: Failure): void {
  const resetsAt = headers?.['anthropic-ratelimit-unified-reset']
  // The reset time goes from header text to a number in seconds: `usedUp` with 1500 ms writes "2",
  // which is sent as 2.
  const error = resetsAt ? { type: 'usage_limit_reached', resets_at: Number(resetsAt) } : { message }
  sendJson(response, status, { error })
}

/** A call with `code` is a script, which is how Codex's model uses all its tools. */
function itemOf(act: Act): { readonly id: string; readonly [field: string]: unknown } | undefined {
  const id = randomUUID()
  if (act.does === 'say') {
    return { type: 'message', role: 'assistant', id, content: [{ type: 'output_text', text: act.text }] }
  }
  if (act.does !== 'call') return undefined
  const call = { id, call_id: act.id, name: act.name, status: 'completed' }
  // Code goes out as it is, other input as JSON: `{ command: 'ls' }` becomes the string
  // `{"command":"ls"}`.
  return 'code' in act.input
    ? { ...call, type: 'custom_tool_call', input: act.input.code }
    : { ...call, type: 'function_call', arguments: JSON.stringify(act.input) }
}

function messageOf({ role, content, call_id, name = '', output }: Item): MessagesRequest['messages'][number] {
  if (!call_id) return { role: role === 'assistant' ? role : 'user', content: wordsOf(content) }
  // Compared with undefined because an empty output is a result too. A call's arguments are not
  // carried over; its `input` is always empty.
  return output === undefined
    ? { role: 'assistant', content: [{ type: 'tool_use', id: call_id, name, input: {} }] }
    : { role: 'user', content: [{ type: 'tool_result', tool_use_id: call_id, content: wordsOf(output) }] }
}

/**
 * The default covers undefined, the `??` null. Parts without text drop out: "a", a picture and "b"
 * give "a\nb".
 */
const wordsOf = (content: Content | null = ''): string =>
  typeof content === 'string' ? content : (content ?? []).flatMap(part => part.text ?? []).join('\n')
