/**
 * The disk of a walk: real files. It can run out of room, lose what a killed app still had to write, and have the project on a
 * drive that is disconnected.
 */
import { vi } from 'vitest'

type Call = (...args: readonly unknown[]) => unknown
type FileSystem = Readonly<Record<string, Call>>

const WRITES = ['writeFileSync', 'appendFileSync', 'writeSync', 'copyFileSync', 'cpSync']

let isFull = false
/** The folder that nothing finds, as on a drive that isn't connected. */
let away: string | undefined

const refuse = (): void => {
  if (isFull) throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
}

/** Nobody pulls the plug here, so no write has to wait until it has reached the platter. */
const quick = (args: readonly unknown[]): readonly unknown[] =>
  args.map(arg =>
    typeof arg === 'object' && arg !== null && 'flush' in arg ? { ...arg, flush: false } : arg,
  )

const isAway = (path: unknown): boolean =>
  away !== undefined && typeof path === 'string' && `${path}/`.startsWith(`${away}/`)

/** Every call that takes a path first, so that it finds nothing on a drive that isn't connected. */
const onDrives = (fs: FileSystem): FileSystem => {
  const calls = Object.entries(fs).flatMap(([name, call]) => {
    if (typeof call !== 'function' || !name.endsWith('Sync')) return []
    const find: Call = (...args) => {
      if (!isAway(args[0])) return call(...args)
      const [, how] = args
      const mayMiss = typeof how === 'object' && how !== null && 'throwIfNoEntry' in how
      if (name === 'existsSync') return false
      if (mayMiss || name === 'rmSync') return undefined
      throw Object.assign(new Error(`ENOENT: no such file or directory, '${String(args[0])}'`), {
        code: 'ENOENT',
      })
    }
    return [[name, Object.assign(find, call)] as const]
  })
  return { ...fs, ...Object.fromEntries(calls) }
}

const guarded = (original: FileSystem): FileSystem => {
  const fs = onDrives(original)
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

  get isAway(): boolean {
    return away !== undefined
  },
  /** Disconnects the drive with a folder, or without one connects it again. */
  setAway: (folder?: string): void => {
    away = folder
  },

  /** The app is killed: `giveUp` has the file store try its last, and none of it gets to the disk. */
  lose: (giveUp: () => void): void => {
    const before = isFull
    isFull = true
    try {
      giveUp()
    } finally {
      isFull = before
    }
  },
}
