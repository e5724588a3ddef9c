/** Whether an app that was started from this folder runs: to install packages would take them from under its agents. */
import { connect, createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { removeLeft, socketOf } from './oneAtATime.js'

const SOCKET = socketOf('-running')

/** @returns {Promise<boolean>} */
export const isRunning = () =>
  new Promise(resolve => {
    const socket = connect(SOCKET)
    socket.once('error', () => resolve(false))
    socket.once('connect', () => {
      socket.destroy()
      resolve(true)
    })
  })

const TRY_AGAIN_MS = 1000

/** The same just after one has ended, whose place another app of this folder takes a moment later. */
export const isAnotherRunning = async () => {
  await wait(2 * TRY_AGAIN_MS)
  return isRunning()
}

/** Says so of this process, until it ends. */
export const markRunning = async () => {
  // Another app of this folder has the socket for now: one that is ending, or that keeps its data elsewhere.
  const later = () => setTimeout(() => void markRunning(), TRY_AGAIN_MS).unref()
  if (await isRunning()) {
    later()
    return
  }
  removeLeft(SOCKET)
  const server = createServer(socket => socket.on('error', () => undefined).end())
  server.on('error', later)
  server.listen(SOCKET).unref()
}
