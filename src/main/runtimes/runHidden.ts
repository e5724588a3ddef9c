/** Runs a login command that wants a terminal, in one that nobody sees. */
import { homeFolder } from '../../shell/folders'
import type { Launch } from './acp/protocol'

export type HiddenRun = {
  /** Fails unless the command ends well. */
  readonly done: Promise<void>
  readonly kill: () => void
}

const GRACE_MS = 3000

export const runHidden = async ({ bin, args, env }: Launch): Promise<HiddenRun> => {
  // Native code, which few starts of the app need.
  const { spawn } = await import('@lydell/node-pty')
  const variables = Object.entries({ ...process.env, ...env }).filter(([, value]) => value !== undefined)
  const terminal = spawn(bin, [...args], {
    name: 'xterm-256color',
    cols: 100,
    rows: 30,
    cwd: homeFolder(),
    env: Object.fromEntries(variables),
  })
  let hasExited = false
  const done = new Promise<void>((resolve, reject) => {
    terminal.onExit(({ exitCode, signal }) => {
      hasExited = true
      // A command that was killed is reported with code 0; a shell would say this.
      const code = signal ? 128 + signal : exitCode
      if (code === 0) resolve()
      else reject(new Error(`The login exited with code ${code}.`))
    })
  })
  const send = (signal: NodeJS.Signals): void => {
    try {
      if (!hasExited) terminal.kill(process.platform === 'win32' ? undefined : signal)
    } catch {
      // It has just ended.
    }
  }
  return {
    done,
    kill: () => {
      if (hasExited) return
      send('SIGTERM')
      setTimeout(send, GRACE_MS, 'SIGKILL').unref()
    },
  }
}
