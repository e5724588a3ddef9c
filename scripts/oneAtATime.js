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

/** Where a socket's name vanishes with its process. Elsewhere it is a file, which a killed one leaves behind. */
const VANISHING = ['linux', 'win32']

/**
 * A socket of this folder.
 *
 * @param {string} [purpose]
 */
export const socketOf = (purpose = '') => {
  const name = `halvo-${folderHash.slice(0, 16)}${purpose}`
  if (process.platform === 'linux') return `\0${name}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
}

const SOCKET = socketOf()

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
      if (codeOf(error) === 'ECONNREFUSED') removeLeft(SOCKET)
    })
    socket.once('close', () => resolve())
  })

/**
 * Removes a socket whose process was killed.
 *
 * @param {string} socket
 */
export const removeLeft = socket => {
  if (!VANISHING.includes(process.platform)) rmSync(socket, { force: true })
}

/** @param {Error} error */
const codeOf = error => ('code' in error ? error.code : undefined)
