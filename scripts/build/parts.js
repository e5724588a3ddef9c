/**
 * The parts of a build and which of them are out of date. Every start asks this, so it only looks at names, sizes
 * and times of files and imports nothing but Node's own modules.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const PROJECT = fileURLToPath(new URL('../..', import.meta.url))

/** Each part's main file and the folders it may import from. */
const PARTS = {
  engine: { result: 'out/main/index.js', sources: ['src/main', 'src/shell', 'src/shared'] },
  window: { result: 'out/window/index.html', sources: ['src/window', 'src/shared'] },
  bridge: { result: 'out/window/bridge.js', sources: ['src/bridge', 'src/shared'] },
}

/** What shapes every part. */
const COMMON = ['scripts/build', 'package-lock.json']

/** @typedef {keyof typeof PARTS} Part */

/** @type {readonly Part[]} */
const ALL = ['engine', 'window', 'bridge']

/** @type {(among?: readonly Part[]) => Part[]} */
export const changedParts = (among = ALL) => among.filter(part => readStamp(part) !== fingerprint(part))

/**
 * Runs a part's build and notes what it was built from: as it was before, since files may change meanwhile. Until
 * the build is through, the part counts as not built.
 *
 * @param {Part} part
 * @param {() => Promise<unknown>} build
 */
export const noteBuild = async (part, build) => {
  const built = fingerprint(part)
  rmSync(stampFile(part), { force: true })
  await build()
  writeFileSync(stampFile(part), built)
}

/** @param {Part} part */
const stampFile = part => join(PROJECT, `${PARTS[part].result}.built`)

/** @param {Part} part */
const readStamp = part => {
  try {
    return readFileSync(stampFile(part), 'utf8')
  } catch {
    return undefined // Never built, or not to its end.
  }
}

/** @param {Part} part */
const fingerprint = part => {
  const hash = createHash('sha256')
  for (const path of [...PARTS[part].sources, ...COMMON].flatMap(filesIn).toSorted()) {
    // Editors make and remove files all the time, maybe just now.
    const file = statSync(path, { throwIfNoEntry: false })
    if (file) hash.update(`${path} ${file.size} ${file.mtimeMs}\n`)
  }
  // The build writes these into the code.
  for (const name of Object.keys(process.env).toSorted()) {
    if (name.startsWith('VITE_')) hash.update(`${name}=${process.env[name]}\n`)
  }
  return hash.digest('hex')
}

/** @param {string} source */
const filesIn = source => {
  const path = join(PROJECT, source)
  if (statSync(path).isFile()) return [path]
  return readdirSync(path, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map(entry => join(entry.parentPath, entry.name))
}
