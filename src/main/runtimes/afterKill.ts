/** The one process that outlives a killed app, for as long as it takes to end what the app's commands have started. */
import { spawn, type ChildProcess } from 'node:child_process'
import { inOwnGroup } from './platform'

let keeper: ChildProcess | undefined
/** By who started them. */
const kept = new Map<object, readonly number[]>()

/** Has these process groups of somebody's end with the app, however that ends, and no others of theirs any more. */
export const endAfterKill = (owner: object, groups: readonly number[]): void => {
  if (groups.length) kept.set(owner, groups)
  else if (!kept.delete(owner)) return
  if (!keeper?.connected) keeper = startKeeper()
  // Should it be gone, the next list starts another.
  keeper.send([...kept.values()].flat(), () => undefined)
}

const startKeeper = (): ChildProcess => {
  const child = spawn(process.execPath, ['-e', `(${keep.toString()})()`], {
    ...inOwnGroup(),
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  child.on('error', () => undefined) // Then a killed app leaves its commands running.
  child.unref()
  child.channel?.unref()
  return child
}

/** Its text is the whole program of the process, so it uses nothing from outside itself. */
const keep = (): void => {
  const GRACE_MS = 3000
  const { execFile } = process.getBuiltinModule('node:child_process')
  let groups: readonly number[] = []
  process.on('message', (now: readonly number[]) => {
    groups = now
  })
  const signal = (name: NodeJS.Signals): void => {
    groups = groups.filter(group => {
      try {
        return process.kill(-group, name)
      } catch {
        return false
      }
    })
  }
  process.on('disconnect', () => {
    if (process.platform === 'win32') {
      for (const group of groups) execFile('taskkill', ['/T', '/F', '/PID', String(group)], () => undefined)
      return
    }
    signal('SIGTERM')
    if (groups.length) setTimeout(signal, GRACE_MS, 'SIGKILL')
  })
}
