/**
 * A web site on this computer, for as long as the test.
 *
 *     const site = await startSite({ '/': '<h1>Hello</h1>' })
 *     await page.load(site.address)
 *     expect(site.requests).toEqual(['GET /'])
 */
import { once } from 'node:events'
import { createServer, get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { atEnd } from './cleanup'

export type Site = {
  /** Without a path. */
  readonly address: string
  /** The same site under another name, which makes it a foreign one to browsers. */
  readonly otherAddress: string
  /** What was asked of it, oldest first, as method and path. */
  readonly requests: readonly string[]
}

/** Serves HTML texts by their paths, and scripts where these end so. Queries don't matter. */
export async function startSite(pages: Readonly<Record<string, string>>): Promise<Site> {
  const requests: string[] = []
  const server = createServer((request, answer) => {
    const { method = '', url = '' } = request
    if (url === '/favicon.ico') return void answer.writeHead(404).end()
    requests.push(`${method} ${url}`)
    const [path = ''] = url.split('?')
    const page = pages[path]
    const kind = path.endsWith('.js') ? 'javascript' : 'html'
    answer.writeHead(page === undefined ? 404 : 200, { 'content-type': `text/${kind}; charset=utf-8` })
    answer.end(page ?? 'Not found')
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  atEnd(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return { address: `http://127.0.0.1:${port}`, otherAddress: `http://localhost:${port}`, requests }
}

/** A port on which nobody listens. */
export const freePort = (): Promise<number> =>
  new Promise(found => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const address = server.address()
      server.close(() => found(typeof address === 'object' && address ? address.port : 0))
    })
  })

/**
 * What a site on this computer answers. As browsers do, it finds any name below "localhost" there, which not every system
 * does; unlike them, it sends the path as it is written.
 */
export async function answerOf(
  url: string,
  { path = new URL(url).pathname, host = new URL(url).host } = {},
): Promise<IncomingMessage> {
  const caller = get({ host: '127.0.0.1', port: new URL(url).port, path, headers: { host } })
  const [answer] = (await once(caller, 'response')) as [IncomingMessage]
  return answer
}
