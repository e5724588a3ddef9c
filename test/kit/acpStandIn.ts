/**
 * A program that speaks the Agent Client Protocol and does what a test has written down, for the runtimes that can't
 * be had here and for what the real ones can't be made to do.
 *
 *     const program = await acpStandIn({ 'session/prompt': [[says('Hello.'), ends()]] })
 *     new AcpAgent('Stand-in', program.bin, [], folder)
 *     expect(program.heard('session/prompt')).toHaveLength(1)
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from './project'

export type Move =
  | { readonly result: object }
  | { readonly error: object }
  | { readonly update: object; readonly sessionId?: string }
  /** A request of its own. It goes on when that is answered, or when a file is there. */
  | { readonly ask: string; readonly params: object; readonly untilFile?: string }
  | { readonly print: string }
  | { readonly complain: string; readonly exit: number }
  | { readonly write: string; readonly text: string }
  /** A command line in a process group of its own. */
  | { readonly run: string }
  /** It goes on when the prompt is cancelled. */
  | { readonly untilCancelled: true }

/** What it does on each request of a method, in turn; the last goes for all that follow. Without a result it hangs. */
export type Play = Readonly<Record<string, readonly (readonly Move[])[]>>

type Message = { readonly id?: number | string; readonly method?: string; readonly [field: string]: unknown }

export type AcpStandIn = {
  readonly bin: string
  /** The parameters of each message of a method; with "answer" what its own requests got, with "start" its starts. */
  readonly heard: (method: string) => readonly Readonly<Record<string, unknown>>[]
}

export async function acpStandIn(play: Play = {}, name = 'stand-in'): Promise<AcpStandIn> {
  const folder = await temporaryFolder()
  const [bin, log] = [join(folder, name), join(folder, 'heard')]
  const script = `(${perform.toString()})(${JSON.stringify(play)}, ${JSON.stringify(log)})`
  writeFileSync(bin, `#!${process.execPath}\n${script}\n`, { mode: 0o755 })
  const heard: AcpStandIn['heard'] = method =>
    (existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : [])
      .map(line => JSON.parse(line))
      .flatMap(message => ((message.method ?? 'answer') === method ? (message.params ?? message) : []))
  return { bin, heard }
}

export const says = (text: string, kind = 'agent_message_chunk'): Move => ({
  update: { sessionUpdate: kind, content: { type: 'text', text } },
})
export const ends = (stopReason = 'end_turn'): Move => ({ result: { stopReason } })
export const calls = (call: object, kind = 'tool_call'): Move => ({
  update: { sessionUpdate: kind, ...call },
})
export const asks = (toolCall: object): Move => ({
  ask: 'session/request_permission',
  params: {
    toolCall,
    options: ['allow_always', 'allow_once', 'reject_once'].map(kind => ({ optionId: kind, kind })),
  },
})

/** Runs as the program, so it uses nothing from outside itself. */
function perform(play: Play, log: string): void {
  const { appendFileSync, existsSync, writeFileSync, readFileSync } = process.getBuiltinModule('node:fs')
  const { spawn } = process.getBuiltinModule('node:child_process')
  const { createInterface } = process.getBuiltinModule('node:readline')
  if (process.argv.includes('--version')) return console.log('stand-in 1.2.3\nmore')
  const note = (message: object): void => appendFileSync(log, `${JSON.stringify(message)}\n`)
  const send = (message: object): void => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  const waiting = new Map<unknown, () => void>()
  const until = (key: unknown): Promise<void> => new Promise(resolve => waiting.set(key, resolve))
  note({ method: 'start', params: { pid: process.pid, args: process.argv.slice(2), env: process.env } })

  async function take({ id, method = '', params }: Message): Promise<void> {
    if (!method || id === undefined) return waiting.get(method || id)?.()
    const { sessionId } = Object(params)
    const count = readFileSync(log, 'utf8').split(`"method":"${method}"`).length - 1
    const usual = [{ result: method === 'session/new' ? { sessionId: `session-${count}` } : {} }]
    const turns = play[method] ?? [usual]
    for (const [at, move] of (turns[count - 1] ?? turns.at(-1) ?? []).entries()) {
      if ('update' in move) send({ method: 'session/update', params: { sessionId, ...move } })
      else if ('print' in move) console.log(move.print)
      else if ('write' in move) writeFileSync(move.write, move.text)
      else if ('run' in move) spawn('sh', ['-c', move.run], { detached: true, stdio: 'ignore' })
      else if ('untilCancelled' in move) await until('session/cancel')
      else if ('exit' in move) process.stderr.write(move.complain, () => process.exit(move.exit))
      else if ('ask' in move) {
        send({ id: `${id}.${at}`, method: move.ask, params: { sessionId, ...move.params } })
        if (!move.untilFile) await until(`${id}.${at}`)
        while (move.untilFile && !existsSync(move.untilFile)) await new Promise(goOn => setTimeout(goOn, 20))
      } else send({ id, ...move })
    }
  }
  createInterface({ input: process.stdin }).on('line', line => {
    const message: Message = JSON.parse(line)
    note(message)
    void take(message)
  })
}
