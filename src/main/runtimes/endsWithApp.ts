/** The process around a command that would run on when the app is killed. */
import type { ProgramStart } from './platform'

/** A program's start, so that it and all it started end with the app, however that ends. */
export const endsWithApp = (start: ProgramStart): ProgramStart => ({
  file: process.execPath,
  args: ['-e', `(${keep.toString()})(${JSON.stringify({ start, app: process.pid })})`],
})

/** Its text is the whole program of the process, so it uses nothing from outside itself. */
const keep = ({ start, app }: { readonly start: ProgramStart; readonly app: number }): void => {
  const LOOK_EVERY_MS = 1000
  const GRACE_MS = 3000
  const { execFile, spawn } = process.getBuiltinModule('node:child_process')
  const child = spawn(start.file, start.args, {
    stdio: 'inherit',
    windowsHide: true,
    windowsVerbatimArguments: start.verbatim,
  })
  child.once('error', ({ message }) => {
    console.error(message)
    process.exit(127)
  })
  child.once('exit', (code, signal) => {
    if (signal) process.kill(process.pid, signal)
    else process.exit(code ?? 1)
  })

  const isGone = (): boolean => {
    // Elsewhere than on Windows another process becomes the parent.
    if (process.ppid !== app) return true
    try {
      return !process.kill(app, 0)
    } catch {
      return true
    }
  }
  const end = (): void => {
    if (process.platform === 'win32') {
      execFile('taskkill', ['/T', '/F', '/PID', String(child.pid)], () => process.exit(1))
      return
    }
    child.removeAllListeners('exit')
    process.on('SIGTERM', () => {
      // It stays until the others have had their time.
    })
    process.kill(-process.pid, 'SIGTERM')
    setTimeout(() => process.kill(-process.pid, 'SIGKILL'), GRACE_MS)
  }
  const looking = setInterval(() => {
    if (!isGone()) return
    clearInterval(looking)
    end()
  }, LOOK_EVERY_MS)
}
