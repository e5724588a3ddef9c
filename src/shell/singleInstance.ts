/**
 * One engine per user-data folder. The first start listens on a socket that belongs to the folder; a later
 * one finds it answering, hands over its command line and ends. One that comes while the first is ending waits
 * for that, and then starts. A socket left by a killed engine answers nobody, so it is taken over.
 */
import { createHash } from 'node:crypto'
import { accessSync, constants, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PRODUCT_ID, PRODUCT_NAME } from '../shared/app/brand'
import { commandLine } from './commandLine'

const ANSWER_MS = 5000

/** Said by an engine that has taken over a command line. */
const TAKEN = 'taken'

/** Said by an engine that won't open its window again. It lets go of the connection only as it ends. */
const ENDING = 'ending'

/** Taking over a dead socket takes milliseconds; a mark left longer belongs to a start that was killed. */
const TAKEOVER_MS = 5000

/** Unix allows little more than a hundred characters for a socket's path. */
const LONGEST_PATH = 100

/**
 * Gives true when this process is the folder's only engine, and false when another one runs: that one has
 * then been given this process's command line. `onSecondStart` hears the command lines of later starts, until
 * this process says that it is ending.
 */
export const takeInstanceLock = async (
  userData: string,
  onSecondStart: (commandLine: readonly string[]) => void,
  isEnding: () => boolean,
): Promise<boolean> => {
  makeWritable(userData)
  const path = socketPath(userData)
  for (;;) {
    if (await listen(path, onSecondStart, isEnding)) return true
    if (await handOver(path)) return false
    await oneAtATime(`${path}.takeover`, async () => {
      // Another start may have taken the socket over since it was found dead.
      if (!(await answers(path))) rmSync(path, { force: true })
    })
  }
}

/** Fails with a sentence for the person. A start as another user, such as with sudo, may have made the folder theirs. */
const makeWritable = (folder: string): void => {
  try {
    mkdirSync(folder, { recursive: true })
    accessSync(folder, constants.W_OK)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    const reason = `${PRODUCT_NAME} keeps its data in ${folder}, and can't write there (${code}).`
    throw new Error(reason, { cause: error })
  }
}

const socketPath = (userData: string): string => {
  const name = `${PRODUCT_ID}-${createHash('sha256').update(userData).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inFolder = join(userData, 'instance.sock')
  return Buffer.byteLength(inFolder) <= LONGEST_PATH ? inFolder : join(tmpdir(), `${name}.sock`)
}

const listen = (
  path: string,
  onSecondStart: (commandLine: readonly string[]) => void,
  isEnding: () => boolean,
): Promise<boolean> =>
  new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, socket => {
      void readAll(socket).then(text => {
        if (isEnding()) return void socket.write(ENDING)
        socket.end(TAKEN)
        const given = parse(text)
        if (given) onSecondStart(given)
      })
    })
    server.unref()
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
    )
    server.listen(path, () => {
      process.once('exit', () => server.close())
      resolve(true)
    })
  })

/** Gives this process's command line to the engine behind the socket; false when there is none, or no longer. */
const handOver = async (path: string): Promise<boolean> => {
  const socket = await reach(path)
  if (!socket) return false
  // A busy engine that doesn't answer in time is there all the same. One that hangs up without a word has just ended.
  let isBusy = false
  socket.setTimeout(ANSWER_MS, () => {
    isBusy = true
    socket.destroy()
  })
  socket.once('readable', () => socket.setTimeout(0))
  socket.end(JSON.stringify(commandLine))
  const answer = await readAll(socket)
  return isBusy || answer === TAKEN
}

const answers = async (path: string): Promise<boolean> => {
  const socket = await reach(path)
  socket?.destroy()
  return socket !== undefined
}

const reach = (path: string): Promise<Socket | undefined> =>
  new Promise(resolve => {
    const socket = connect({ path, allowHalfOpen: true })
    socket.once('error', () => resolve(undefined))
    socket.once('connect', () => resolve(socket))
  })

/** Runs the work while no other process does, by a folder that only one can make. */
const oneAtATime = async (mark: string, work: () => Promise<void>): Promise<void> => {
  const since = Date.now()
  while (!made(mark)) {
    if (Date.now() - since > TAKEOVER_MS) rmSync(mark, { recursive: true, force: true })
    await wait(20)
  }
  try {
    await work()
  } finally {
    rmSync(mark, { recursive: true, force: true })
  }
}

const made = (folder: string): boolean => {
  try {
    mkdirSync(folder)
    return true
  } catch {
    return false
  }
}

const readAll = async (socket: Socket): Promise<string> => {
  let text = ''
  try {
    // An answer may still be due.
    const pieces = socket.setEncoding('utf8').iterator({ destroyOnReturn: false })
    for await (const piece of pieces) text += String(piece)
  } catch {
    return '' // The other side is gone; what it began to say doesn't count.
  }
  return text
}

const parse = (text: string): readonly string[] | undefined => {
  try {
    const given: unknown = JSON.parse(text)
    return Array.isArray(given) ? given.map(String) : undefined
  } catch {
    return undefined
  }
}
