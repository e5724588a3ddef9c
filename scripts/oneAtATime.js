import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Runs the work while no other command of this folder runs any, so that two of them never install or build at the
 * same time. Whoever works listens on a socket; the others connect to it and wait for the connection to end, which
 * the system sees to even when the worker is killed.
 *
 * @template Result
 * @param {() => Promise<Result> | Result} work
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

const folderHash = createHash('sha256')
  .update(import.meta.url)
  .digest('hex')
const NAME = `halvo-${folderHash.slice(0, 16)}`

/**
 * Sockets whose names vanish with their process. Elsewhere the name is a file, which a killed worker leaves behind.
 *
 * @type {Partial<Record<NodeJS.Platform, string>>}
 */
const VANISHING = { linux: `\0${NAME}`, win32: `\\\\.\\pipe\\${NAME}` }
const SOCKET = VANISHING[process.platform] ?? join(tmpdir(), NAME)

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
    server.once('error', error => (codeOf(error) === 'EADDRINUSE' ? resolve(undefined) : reject(error)))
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
      const leftBehind = codeOf(error) === 'ECONNREFUSED' && !(process.platform in VANISHING)
      if (leftBehind) rmSync(SOCKET, { force: true })
    })
    socket.once('close', () => resolve())
  })

/** @param {Error} error */
const codeOf = error => ('code' in error ? error.code : undefined)
