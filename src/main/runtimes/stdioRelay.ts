/** The way to the app's tools for an agent that reaches tool servers only by starting them as programs. */

/** What the relay looks at in a JSON-RPC message. */
type Message = {
  readonly jsonrpc?: unknown
  readonly id?: unknown
  readonly method?: unknown
  readonly error?: { readonly message?: string }
} | null

/**
 * Posts each JSON-RPC message from standard input to a tool server of the app and writes the answers to standard
 * output, one message a line. Ends with code 0 when the input has ended and everything is answered, and with 1
 * when the address isn't one of the app's.
 *
 * `bridgeCommand` also writes this function's text into a script of its own, so it uses nothing from outside itself.
 */
export const relayStdio = (url: string | undefined, exit: (code: number) => void): void => {
  if (!url || !/^http:\/\/127\.0\.0\.1:\d+\/mcp\//.test(url)) {
    exit(1)
    return
  }
  const { request } = process.getBuiltinModule('node:http')
  const { stdin, stdout } = process

  let session: string | undefined
  /** Settles when "initialize" is answered. What follows waits for it, since it must name its session. */
  let opened = Promise.resolve()
  let underWay = 0
  let inputEnded = false

  // Not `fetch`: that gives up on an answer after five minutes, and a tool may take longer.
  const post = (message: Message) =>
    new Promise<{ readonly status: number; readonly type: string; readonly body: string }>(
      (resolve, reject) => {
        const headers = {
          'content-type': 'application/json',
          accept: 'application/json, text/event-stream',
          ...(session && { 'mcp-session-id': session }),
        }
        // A connection that is used again may be closed from the other side at that very moment.
        const outgoing = request(url, { method: 'POST', headers, agent: false }, incoming => {
          session = incoming.headers['mcp-session-id']?.toString() ?? session
          let body = ''
          incoming.setEncoding('utf8')
          incoming.on('data', (piece: string) => (body += piece))
          incoming.on('error', reject)
          incoming.on('end', () =>
            resolve({
              status: incoming.statusCode ?? 0,
              type: incoming.headers['content-type'] ?? '',
              body: body.trim(),
            }),
          )
        })
        outgoing.on('error', reject)
        outgoing.end(JSON.stringify(message))
      },
    )

  const messagesIn = (type: string, body: string): readonly Message[] => {
    if (!body) return []
    if (!type.includes('text/event-stream')) return [JSON.parse(body)].flat()
    const events = body.split('\n').filter(line => line.startsWith('data:'))
    return events.map(line => JSON.parse(line.slice('data:'.length)))
  }

  const write = (message: Message) => stdout.write(`${JSON.stringify(message)}\n`)

  const relay = async (message: Message) => {
    try {
      const { status, type, body } = await post(message)
      const answers = messagesIn(type, body)
      // A refusal names no request, so whoever waits for the answer wouldn't take it for one.
      if (status >= 400) throw new Error(answers[0]?.error?.message ?? `HTTP status ${status}`)
      answers.forEach(write)
    } catch (error) {
      const failure = { code: -32000, message: error instanceof Error ? error.message : String(error) }
      for (const asked of [message].flat()) {
        if (asked?.id !== undefined) write({ jsonrpc: '2.0', id: asked.id, error: failure })
      }
    }
  }

  const take = async (message: Message) => {
    underWay += 1
    if (message?.method === 'initialize') await (opened = relay(message))
    else await opened.then(() => relay(message))
    underWay -= 1
    endWhenDone()
  }

  const endWhenDone = () => {
    // The last answer may still be on its way through the pipe.
    if (inputEnded && underWay === 0) stdout.write('', () => exit(0))
  }

  let rest = ''
  stdin.setEncoding('utf8')
  stdin.on('data', (piece: string) => {
    const lines = (rest + piece).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      let message: Message
      try {
        message = JSON.parse(line)
      } catch {
        continue // An empty line, or something that a program printed by mistake.
      }
      void take(message)
    }
  })
  stdin.on('end', () => {
    inputEnded = true
    endWhenDone()
  })
  // The agent is gone, and nobody reads the answers.
  stdout.on('error', () => exit(0))
}
