/*
 * Starts the real server on a free loopback port for each case, then calls it over HTTP and web
 * sockets with headers chosen by hand. The cases check who is let in, which files can be read and
 * how messages are answered. The served folder has a secret file right beside it, so a path that
 * climbs out would show the secret's text.
 */
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { atEnd } from '../../test/kit/cleanup'
import { temporaryProject } from '../../test/kit/project'
import { startWindowServer, WINDOW_HOST, WINDOW_ORIGIN } from './windowServer'

const start = async (handlers = {}) => {
  const files = {
    'window/index.html': 'The page',
    'window/assets/a b.js': 'A script',
    'secret.txt': 'Secret',
  }
  const { folder } = await temporaryProject({ files, git: false })
  const server = await startWindowServer(
    { folder: join(folder, 'window') },
    { request: vi.fn(), message: vi.fn(), ...handlers },
  )
  atEnd(server.close)
  const { port, cookie } = server
  const own = { host: WINDOW_HOST, cookie: `${cookie.name}=${cookie.value}`, origin: WINDOW_ORIGIN }

  /** Gives the status and the body, or "nothing" when the connection just ends. */
  const get = async (path: string, headers: Readonly<Record<string, string>> = own): Promise<string> => {
    // The path goes out exactly as written. Parsing it as a URL first would resolve the `..` steps
    // that the folder test relies on.
    const asked = request({ host: '127.0.0.1', port, path, headers }).end()
    try {
      const [answer]: IncomingMessage[] = await once(asked, 'response')
      return answer ? `${answer.statusCode} ${await text(answer)}` : ''
    } catch {
      // The server destroys the connection of a caller it refuses, which arrives here as an error
      // and not as a status.
      return 'nothing'
    }
  }
  const connect = (headers: Readonly<Record<string, string>> = own, path = '/socket') => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { headers })
    atEnd(() => socket.terminate())
    return socket
  }
  return { own, port, get, connect, showFirst: server.showFirst }
}

it('answers only its own page, by HTTP and by web socket', async () => {
  const { own, get, connect } = await start()
  const { host, cookie, origin } = own
  // Each entry departs from the accepted headers in one point. The secret has 64 hex digits: a
  // wrong one swaps the last digit, and half of one keeps 32. Ending in "é" keeps 64 characters
  // but gives 65 bytes in UTF-8, and comparing buffers of unequal length would throw, so the
  // lengths have to be compared first.
  const strangers = {
    'no secret': { host, origin },
    'a wrong secret': { host, origin, cookie: cookie.replace(/.$/, end => (end === '0' ? '1' : '0')) },
    'a secret of as many letters, but more bytes': { host, origin, cookie: cookie.replace(/.$/, 'é') },
    'half a secret': { host, origin, cookie: cookie.slice(0, -32) },
    'another host': { ...own, host: '127.0.0.1' },
    'another origin': { ...own, origin: 'https://example.com' },
    'a page in a sandbox': { ...own, origin: 'null' },
  }
  for (const [who, headers] of Object.entries(strangers)) {
    expect(await get('/', headers), who).toBe('nothing')
    await expect(once(connect(headers), 'open'), who).rejects.toThrow('socket hang up')
  }
  // A missing origin is accepted for a plain request, as the next expectation on `get` shows, but
  // a web socket must name one.
  await expect(once(connect({ host, cookie }), 'open')).rejects.toThrow('socket hang up')
  await expect(once(connect(own, '/other'), 'open')).rejects.toThrow('socket hang up')

  expect(await get('/', { host, cookie })).toBe('200 The page')
  await once(connect(), 'open')
})

it('gives a caller without the secret the page that the browser starts with, and nothing else', async () => {
  const { get, port, showFirst } = await start()
  const path = showFirst('The ground').slice(WINDOW_ORIGIN.length)
  const host = { host: WINDOW_HOST }
  expect(await get(path, { host: '127.0.0.1' })).toBe('nothing')
  // The first page is found only by its full path, `/?` and 32 random hex digits. Without the
  // digits this is an ordinary request, which needs the secret.
  expect(await get('/?', host)).toBe('nothing')
  expect(await get(path, host)).toBe('200 The ground')

  // The browser would save what isn't a page among the person's downloads.
  const [answer]: IncomingMessage[] = await once(
    request({ host: '127.0.0.1', port, path, headers: host }).end(),
    'response',
  )
  expect(answer?.headers['content-type']).toBe('text/html; charset=utf-8')
})

it('gives no file outside its folder', async () => {
  const { get } = await start()
  expect(await get('/assets/a%20b.js?x')).toBe('200 A script')
  expect(await get('/missing')).toBe('404 Not found')
  // Some of these climb in plain sight, and others hide the slash as `%2f`, which becomes a
  // separator only after decoding. `/%` and `/%ff` can't be decoded at all, and `/assets` is a
  // folder. The status may differ between them; what counts is that the secret's text never comes
  // back.
  const ways = `/../secret.txt /%2e%2e/secret.txt /..%2fsecret.txt /..%2f..%2f..%2fsecret.txt //secret.txt
    /assets/../../secret.txt /assets/..%2f..%2fsecret.txt /..%5csecret.txt ///../secret.txt /.%00./secret.txt
    /% /%ff /%00 /assets http://example.com/../secret.txt http:// *`
  for (const way of ways.split(/\s+/)) expect(await get(way), way).not.toContain('Secret')
})

it('answers a failed request with its reason, and goes on', async () => {
  const requests: Record<string, (...args: unknown[]) => unknown> = {
    now: word => `now ${String(word)}`,
    later: async word => `later ${String(word)}`,
  }
  // Keeps the expected errors out of the test's output and counts them.
  const heard = vi.spyOn(console, 'error').mockReturnValue()
  const { connect } = await start({
    request: (channel: string, args: unknown[]) => {
      const answer = requests[channel]
      if (!answer) throw new Error(`Unknown channel: ${channel}`)
      return answer(...args)
    },
    message: () => {
      throw new Error('No such message')
    },
  })
  const socket = connect()
  const answers: string[] = []
  socket.on('message', (data: Buffer) => answers.push(data.toString()))
  await once(socket, 'open')
  // A message is an id, a channel and its arguments. Id 0 wants no answer, so its failure can only
  // be logged.
  for (const message of [
    '[1,"missing"]',
    '[0,"missing"]',
    'no JSON',
    '{}',
    '[2,"later","a"]',
    '[3,"now","b"]',
  ]) {
    socket.send(message)
  }
  await expect.poll(() => answers).toHaveLength(3)
  // Request 3 has its result at hand and is answered in the step that reads it, while request 2
  // waits for its promise, so 3 overtakes 2.
  expect(answers).toEqual(['[1,false,"Unknown channel: missing"]', '[3,true,"now b"]', '[2,true,"later a"]'])
  // The three are the message with id 0, whose handler throws, the text that isn't JSON, and the
  // object that isn't a list.
  expect(heard).toHaveBeenCalledTimes(3)
})
