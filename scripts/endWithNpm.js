import { execFile } from 'node:child_process'

const LOOK_MS = 500

/**
 * Ends this process, as a signal would, when the npm that started it was ended. Many systems have a shell between
 * the two, which neither passes npm's signals on nor notices when npm is killed.
 */
export const endWithNpm = () => {
  if (!process.env.npm_lifecycle_event) return
  // What this process starts is not npm's any more.
  delete process.env.npm_lifecycle_event
  const parent = process.ppid
  /** @type {number | undefined} */
  let npm
  execFile('ps', ['-o', 'ppid=,comm=', '-p', String(parent)], (_, answer) => {
    const shellsParent = /^\s*(\d+)\s.*sh\s*$/.exec(answer)?.[1]
    if (shellsParent) npm = Number(shellsParent)
  })
  const look = setInterval(() => {
    if (process.ppid === parent && (npm === undefined || isAlive(npm))) return
    clearInterval(look)
    process.kill(process.pid, 'SIGTERM')
  }, LOOK_MS)
  look.unref()
}

/** @param {number} pid */
const isAlive = pid => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
