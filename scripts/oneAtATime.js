import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Runs the work while no other command of this folder runs any, so that two of them never install or build at the
 * same time. Whoever works listens on a socket; others connect to it and wait for the connection to end, which the
 * system sees to even when the worker is killed.
 *
 * @template Result
 * @param {() => Promise<Result>} work
 */
export const oneAtATime = async work => {
  let finish = await begin()
  if (!finish) console.log('Waiting for another command that installs or builds in this folder.')
  while (!finish) {
    await othersEnd()
    finish = await begin()
  }
  try {
    return await work()
  } finally {
    finish()
  }
}

const NAME = `halvo-${createHash('sha256')
  .update(import.meta.url)
  .digest('hex')
  .slice(0, 16)}`

/** Linux and Windows have names for sockets that vanish with their process; elsewhere a file stays behind. */
const VANISHING = { linux: `\0${NAME}`, win32: `\\\\.\\pipe\\${NAME}` }[String(process.platform)]
const SOCKET = VANISHING ?? join(tmpdir(), NAME)

/**
 * Takes the socket and gives the function that frees it; nothing while another process has it.
 *
 * @returns {Promise<(() => void) | undefined>}
 */
const begin = () =>
  new Promise((resolve, reject) => {
    /** @type {Set<import('node:net').Socket>} */
    const waiting = new Set()
    const server = createServer(socket => waiting.add(socket.on('error', () => undefined)))
    server.once('error', error =>
      'code' in error && error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(SOCKET, () =>
      resolve(() => {
        server.close()
        for (const socket of waiting) socket.destroy()
      }),
    )
  })

/** @returns {Promise<void>} */
const othersEnd = () =>
  new Promise(resolve => {
    const socket = connect(SOCKET)
    socket.once('error', error => {
      if (!VANISHING && 'code' in error && error.code === 'ECONNREFUSED') rmSync(SOCKET, { force: true })
    })
    socket.once('close', () => resolve())
  })
