/** A port on loopback that leads on to another one, which may change from call to call. */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'

export const openDoor = async (leadsTo: () => number): Promise<number> => {
  const door = createServer(caller => {
    const server = connect(leadsTo(), '127.0.0.1')
    caller.pipe(server).pipe(caller)
    for (const [one, other] of [
      [caller, server],
      [server, caller],
    ] as const) {
      one.on('error', () => other.destroy())
      one.on('close', () => other.destroy())
    }
  }).listen(0, '127.0.0.1')
  await once(door, 'listening')
  return (door.address() as AddressInfo).port
}
