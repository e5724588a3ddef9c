/** Whether an app that was started from this folder runs: to install packages would take them from under its agents. */
import { connect, createServer } from 'node:net'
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

/** Says so of this process, until it ends. */
export const markRunning = async () => {
  if (await isRunning()) return
  removeLeft(SOCKET)
  const server = createServer(socket => socket.on('error', () => undefined).end())
  // Another start was faster, or the system gives no socket, and the app runs all the same.
  server.on('error', () => undefined)
  server.listen(SOCKET).unref()
}
