/**
 * The way to a server on loopback, which a test can take away: what goes through it, and what comes, ends with it.
 *
 *     const wire = await wireTo(server.url)          // reach the server by `wire.url`
 *     wire.set('cut')                                // as without a network
 *     wire.set('silent')                             // connected, but nobody ever answers
 *     wire.set('up')
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { atEnd } from './cleanup'

export type Wire = { readonly url: string; readonly set: (state: WireState) => void }
type WireState = 'up' | 'cut' | 'silent'

export const wireTo = async (url: string): Promise<Wire> => {
  const far = new URL(url)
  const sockets = new Set<Socket>()
  let state: WireState = 'up'
  const keep = (socket: Socket): void => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
    socket.on('error', () => undefined) // The other end hears of it by the close.
  }
  const endAll = (): void => {
    for (const socket of sockets) socket.destroy()
  }
  const server = createServer(near => {
    keep(near)
    if (state === 'cut') near.destroy()
    if (state !== 'up') return
    const there = connect(Number(far.port), far.hostname)
    keep(there)
    near.pipe(there).pipe(near)
    near.on('close', () => there.destroy())
    there.on('close', () => near.destroy())
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  atEnd(() => {
    server.close()
    endAll()
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    set: next => {
      state = next
      endAll()
    },
  }
}
