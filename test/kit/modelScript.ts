/**
 * What a scripted model can do, step by step. A string is a step too: the model says it.
 *
 *     const held = hold()
 *     model.replies(thinking('Which files?'), tool('Bash', { command: 'ls' }), 'Two', held, ' files.')
 *     await held.reached                     // the command has run, and the person reads "Two"
 *     held.release()
 */
import { randomUUID } from 'node:crypto'
import type { ModelRequest } from './modelRequest'

/** What the model does in one turn: an answer up to a call, another once the result is there, and so on. */
export type Script = readonly Step[]

export type Step =
  | string
  | Act
  /** Steps of one answer, such as two calls at once. */
  | readonly Step[]
  /** A step that depends on what the model is asked, such as a call with an id from the prompt. */
  | ((request: ModelRequest) => Step)

export type Act =
  | { readonly does: 'say'; readonly text: string; readonly every: number }
  | { readonly does: 'think'; readonly text: string }
  | { readonly does: 'call'; readonly id: string; readonly name: string; readonly input: object }
  | { readonly does: 'use'; readonly usage: Partial<Usage> }
  | { readonly does: 'cut' }
  | Failure
  | Hold

export type Failure = {
  readonly does: 'fail'
  readonly status: keyof typeof FAILURES
  readonly message: string
  readonly headers?: Readonly<Record<string, string>>
  /** Whether Claude Code is told to give up. */
  readonly final: boolean
}

type Hold = {
  readonly does: 'hold'
  /** Resolves when the model has come this far. */
  readonly reached: Promise<void>
  readonly reach: () => void
  readonly released: Promise<void>
  /** Lets the model go on. */
  readonly release: () => void
}

/** What an answer costs, under the service's own names. */
export type Usage = {
  readonly input_tokens: number
  readonly output_tokens: number
  readonly cache_creation_input_tokens: number
  readonly cache_read_input_tokens: number
  /** What was written to the cache, by how long it lasts. */
  readonly cache_creation?: Readonly<Record<`ephemeral_${'5m' | '1h'}_input_tokens`, number>>
}

/** The service's names for its failures. */
export const FAILURES = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  500: 'api_error',
  529: 'overloaded_error',
} as const

/** Calls a tool. The next step follows when its result is there; without one the model says "Done." */
export const tool = (name: string, input: object = {}): Act => ({
  does: 'call',
  id: newCallId(),
  name,
  input,
})

export const thinking = (text: string): Act => ({ does: 'think', text })

/** Says something piece by piece, with `every` milliseconds before each piece. */
export const slowly = (text: string, { every = 20 } = {}): Act => ({ does: 'say', text, every })

/** What the answer costs in which this stands; without it, 1,000 tokens in and 100 out. */
export const usage = (usage: Partial<Usage>): Act => ({ does: 'use', usage })

/** The service fails. Claude Code tries again after half a second, and is told to give up if there is no next step. */
export const failure = (status: Failure['status'], message = 'The service fails, as scripted.'): Failure => ({
  does: 'fail',
  status,
  message,
  final: false,
})

/** A limit of the person's plan is reached until then. Claude Code heeds that only after `onPlan`; Codex always. */
export const usedUp = (limit: 'seven_day' | 'seven_day_opus', until: number): Failure => ({
  ...failure(429),
  headers: {
    'anthropic-ratelimit-unified-status': 'rejected',
    'anthropic-ratelimit-unified-representative-claim': limit,
    'anthropic-ratelimit-unified-reset': String(Math.ceil(until / 1000)),
  },
})

/** The connection breaks. Claude Code tries again after half a second and gets the next step. */
export const cut: Act = { does: 'cut' }

/** The model stops here, in the middle of a sentence if need be, until the test lets it go on. */
export function hold(): Hold {
  const [reached, reach] = signal()
  const [released, release] = signal()
  return { does: 'hold', reached, reach, released, release }
}

/** Splits a script behind its first answer. There is no rest when the turn is over. */
export function splitScript(
  script: Script,
  request: ModelRequest,
): { readonly answer: readonly Act[]; readonly rest: Script } {
  const answer: Act[] = []
  for (const [index, step] of script.entries()) {
    answer.push(...actsOf(step, request))
    const rest = script.slice(index + 1)
    const end = answer.at(-1)
    if (end?.does === 'cut') return { answer, rest: rest.length > 0 ? rest : [failure(500)] }
    if (end?.does === 'fail') {
      if (rest.length > 0) return { answer, rest }
      const final = { ...end, final: true }
      return { answer: [...answer.slice(0, -1), final], rest: [final] }
    }
    if (answer.some(({ does }) => does === 'call'))
      return { answer, rest: rest.length > 0 ? rest : ['Done.'] }
  }
  return { answer, rest: [] }
}

function actsOf(step: Step, request: ModelRequest): readonly Act[] {
  if (typeof step === 'string') return [slowly(step, { every: 0 })]
  if (typeof step === 'function') return actsOf(step(request), request)
  if (!('does' in step)) return step.flatMap(part => actsOf(part, request))
  // A rule may make the same call many times in a conversation.
  return [step.does === 'call' ? { ...step, id: newCallId() } : step]
}

const newCallId = (): string => `toolu_${randomUUID()}`

function signal(): readonly [Promise<void>, () => void] {
  let give = (): void => {}
  const given = new Promise<void>(resolve => {
    give = resolve
  })
  return [given, give]
}
