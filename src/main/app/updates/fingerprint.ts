/** What the app's code is at a moment, as one short text that changes with any of its files. */
import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as othersTurn } from 'node:timers/promises'
import { COMMON, isTest, SOURCES } from '../../../../scripts/build/sources.js'
import { projectFilesOf } from '../../git/repository'

/** All that makes up a build. */
export const FULL_SCOPE: readonly string[] = [...Object.values(SOURCES).flat(), ...COMMON, 'package.json']

/** The same without the window's page, which reloads by itself under development. */
export const MAIN_SCOPE: readonly string[] = [...SOURCES.engine, ...SOURCES.bridge, ...COMMON, 'package.json']

/** Files that are looked at in one go: a few milliseconds. Waiting for each would take five times as long in all. */
const AT_ONCE = 32

/** It fails where git knows no such checkout. */
export const fingerprint = async (source: string, scope: readonly string[]): Promise<string> => {
  const names = (await projectFilesOf(source, scope)).filter(name => !isTest(name)).toSorted()
  const hash = createHash('sha256')
  for (const [at, name] of names.entries()) {
    if (at % AT_ONCE === 0) await othersTurn()
    hash.update(`${name}\0${fileHash(join(source, name))}\n`)
  }
  return hash.digest('hex')
}

type Hashed = { readonly size: number; readonly mtimeMs: number; readonly hash: string }

/** A look every minute reads only the files that were written since. */
const hashed = new Map<string, Hashed>()

const fileHash = (path: string): string => {
  const file = statSync(path, { throwIfNoEntry: false })
  if (!file) return 'deleted'
  const { size, mtimeMs } = file
  const known = hashed.get(path)
  if (known?.size === size && known.mtimeMs === mtimeMs) return known.hash
  const hash = createHash('sha256').update(readFileSync(path)).digest('hex')
  hashed.set(path, { size, mtimeMs, hash })
  return hash
}
