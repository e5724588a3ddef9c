/** The disk of a walk: real files, which can run out of room, and lose what a killed app still had to write. */
import { vi } from 'vitest'

type Call = (...args: readonly unknown[]) => unknown
type FileSystem = Readonly<Record<string, Call>>

const WRITES = ['writeFileSync', 'appendFileSync', 'writeSync', 'copyFileSync', 'cpSync']

let isFull = false

const refuse = (): void => {
  if (isFull) throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
}

/** Nobody pulls the plug here, so no write has to wait until it has reached the platter. */
const quick = (args: readonly unknown[]): readonly unknown[] =>
  args.map(arg =>
    typeof arg === 'object' && arg !== null && 'flush' in arg ? { ...arg, flush: false } : arg,
  )

const guarded = (fs: FileSystem): FileSystem => {
  const writes = WRITES.map(name => {
    const write: Call = (...args) => {
      refuse()
      return fs[name]?.(...quick(args))
    }
    return [name, write]
  })
  return { ...fs, ...Object.fromEntries(writes) }
}

/** The same calls for those who wait for each. They are over at once, so a walk that is played again goes the same way. */
const promised = (promises: FileSystem, fs: FileSystem): FileSystem => {
  const calls = Object.keys(promises).flatMap(name => {
    const call = fs[`${name}Sync`]
    // These give something that is only for promises.
    if (!call || name === 'open' || name === 'opendir') return []
    return [[name, async (...args: readonly unknown[]) => call(...args)]]
  })
  return { ...promises, ...Object.fromEntries(calls) }
}

export const disk = {
  /** What the engine gets in the place of Node's own modules. */
  fs: async (original: () => Promise<FileSystem>) => {
    const fs = guarded(await original())
    return { ...fs, default: fs }
  },
  promises: async (original: () => Promise<FileSystem>) => {
    const promises = promised(await original(), guarded(await vi.importActual<FileSystem>('node:fs')))
    return { ...promises, default: promises }
  },

  get isFull(): boolean {
    return isFull
  },
  setFull: (full: boolean): void => {
    isFull = full
  },

  /** The app is killed: `giveUp` has the file store try its last, and none of it gets to the disk. */
  lose: (giveUp: () => void): void => {
    const [before, log] = [isFull, vi.spyOn(console, 'error').mockReturnValue()]
    isFull = true
    try {
      giveUp()
    } finally {
      isFull = before
      log.mockRestore()
    }
  },
}
