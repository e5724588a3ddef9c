/** The process around one shell. It ends with the engine, however that ends, and the shell with it. */

import type * as Pty from '@lydell/node-pty'

/** From the engine. When it hangs up, the shell is to end. */
export type ToHost =
  | { readonly type: 'write'; readonly text: string }
  | { readonly type: 'resize'; readonly columns: number; readonly rows: number }
  /** The window has drawn so many characters. */
  | { readonly type: 'drawn'; readonly characters: number }
  /** A window begins to show the shell: nothing that it was sent before counts any more. */
  | { readonly type: 'watch' }

export type FromHost =
  | { readonly type: 'started' }
  | { readonly type: 'failed'; readonly message: string }
  | { readonly type: 'data'; readonly text: string }
  | { readonly type: 'exit'; readonly code: number }

export type ShellStart = {
  /** Where the pseudo-terminals' package lies. */
  readonly packageFile: string
  readonly file: string
  readonly args: readonly string[]
  readonly columns: number
  readonly rows: number
}

/**
 * Runs a shell in this process's folder and environment.
 *
 * Its text is the whole program of the process, so it uses nothing from outside itself.
 */
export const hostShell = ({ packageFile, file, args, columns, rows }: ShellStart): void => {
  /** A program may print ten thousands of pieces a second, and each message wakes the engine and the window. */
  const SEND_EVERY_MS = 8
  /** How far the window may fall behind before the shell has to wait, in characters. */
  const MOST_AHEAD = 500_000
  /** A window that has drawn nothing for so long isn't there, and holds nothing up. */
  const PATIENCE_MS = 1000
  /** The shell's time to end by itself, and then the time that killing it may take. */
  const GRACE_MS = 1500
  const KILL_MS = 500

  const post = (message: FromHost, done?: () => void): void => {
    // Without an engine there is nobody to tell, and hearing that is no fault.
    const sent = (): void => done?.()
    if (process.connected) process.send?.(message, undefined, undefined, sent)
    else sent()
  }
  const start = () => {
    const { createRequire } = process.getBuiltinModule('node:module')
    const { spawn } = createRequire(packageFile)(packageFile) as typeof Pty
    return spawn(file, [...args], {
      name: 'xterm-256color',
      cols: columns,
      rows,
      cwd: process.cwd(),
      env: process.env,
    })
  }
  let pty: ReturnType<typeof start>
  try {
    pty = start()
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    post({ type: 'failed', message }, () => process.exit(1))
    return
  }
  post({ type: 'started' })

  let pieces: string[] = []
  let resting: NodeJS.Timeout | undefined
  let ahead = 0
  let isWatched = true
  let waiting: NodeJS.Timeout | undefined

  const flush = (): void => {
    resting = pieces.length ? setTimeout(flush, SEND_EVERY_MS) : undefined
    if (!pieces.length) return
    const text = pieces.join('')
    pieces = []
    ahead += text.length
    post({ type: 'data', text })
    keepPace()
  }
  const keepPace = (): void => {
    clearTimeout(waiting)
    const isBehind = isWatched && ahead > MOST_AHEAD
    if (isBehind) pty.pause()
    else if (waiting) pty.resume()
    waiting = isBehind ? setTimeout(giveUpOnWindow, PATIENCE_MS) : undefined
  }
  const giveUpOnWindow = (): void => {
    isWatched = false
    keepPace()
  }

  let hasExited = false
  const signal = (name: NodeJS.Signals): void => {
    if (hasExited) return
    try {
      pty.kill(name)
    } catch {
      pty.kill() // Windows knows no signals.
    }
  }

  pty.onData(piece => {
    pieces.push(piece)
    if (!resting) flush()
  })
  pty.onExit(({ exitCode, signal: by }) => {
    hasExited = true
    clearTimeout(resting)
    flush()
    // One that was killed is reported with code 0; a shell would say this.
    post({ type: 'exit', code: by ? 128 + by : exitCode }, () => process.exit())
  })
  process.on('message', (message: ToHost) => {
    if (hasExited) return
    switch (message.type) {
      case 'write':
        pty.write(message.text)
        break
      case 'resize':
        pty.resize(message.columns, message.rows)
        break
      case 'drawn':
        ahead -= message.characters
        isWatched = true
        keepPace()
        break
      case 'watch':
        ahead = 0
        isWatched = true
        keepPace()
        break
      default:
        message satisfies never
    }
  })
  process.on('disconnect', () => {
    isWatched = false
    keepPace()
    signal('SIGHUP')
    setTimeout(() => {
      signal('SIGKILL')
      setTimeout(() => process.exit(), KILL_MS)
    }, GRACE_MS)
  })
}
