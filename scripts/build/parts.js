/**
 * The parts of a build and which of them are out of date. Every start asks this, so it only looks at names, sizes
 * and times of files and imports nothing but Node's own modules.
 */
import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { COMMON, isTest, SOURCES } from './sources.js'

export const PROJECT = fileURLToPath(new URL('../..', import.meta.url))

/** Each part's main file, in the folder of a build. */
const RESULTS = { engine: 'main/index.js', window: 'window/index.html', bridge: 'window/bridge.js' }

/** @typedef {keyof typeof RESULTS} Part */

/** The build that the app runs on. */
export const OUT = 'out'

/** One that takes its place at the next start. */
export const NEXT = 'out/next'

/** @type {readonly Part[]} */
const ALL = ['engine', 'window', 'bridge']

/** @type {(among?: readonly Part[]) => Part[]} */
export const changedParts = (among = ALL) => among.filter(part => readStamp(part) !== fingerprint(part))

/** Whether there is a whole build, of this code or an earlier one. */
export const isBuilt = () => ALL.every(part => readStamp(part) !== undefined)

/**
 * Runs a part's build and notes what it was built from: as it was before, since files may change meanwhile. Until
 * the build is through, the part counts as not built.
 *
 * @param {Part} part
 * @param {() => Promise<unknown>} build
 * @param {string} [folder]
 */
export const noteBuild = async (part, build, folder) => {
  const built = fingerprint(part)
  rmSync(stampFile(part, folder), { force: true })
  await build()
  writeFileSync(stampFile(part, folder), built)
}

export const PACKAGES = 'node_modules'

/** The packages that the next build was made with, when the app's own were others. */
export const NEXT_PACKAGES = join(PROJECT, NEXT, PACKAGES)

/** Where the project is copied to, to install other packages and build with them. */
export const COPY = join(PROJECT, OUT, 'copy')

/** Removes what was built beside the app's own build, or was to be when that was cut off. */
export const removeNext = () => {
  for (const folder of [COPY, join(PROJECT, NEXT)]) rmSync(folder, { recursive: true, force: true })
}

/**
 * Puts packages that were installed elsewhere in the place of the app's own.
 *
 * @param {string} installed
 */
export const replacePackages = installed => {
  // Windows removes no program while it runs, and an agent's may end a moment after the app.
  rmSync(join(PROJECT, PACKAGES), { recursive: true, force: true, maxRetries: 10 })
  renameSync(installed, join(PROJECT, PACKAGES))
}

/** Puts what was built beside the app's own build in its place. Until all of it is there, it counts as not built. */
export const putNextInPlace = () => {
  if (existsSync(NEXT_PACKAGES)) replacePackages(NEXT_PACKAGES)
  const built = ALL.filter(part => existsSync(stampFile(part, NEXT)))
  for (const part of built) rmSync(stampFile(part), { force: true })
  if (built.length) {
    const filter = (/** @type {string} */ file) => !file.endsWith(STAMP)
    cpSync(join(PROJECT, NEXT), join(PROJECT, OUT), { recursive: true, filter })
  }
  for (const part of built) cpSync(stampFile(part, NEXT), stampFile(part))
  removeNext()
}

const STAMP = '.built'

/** @param {Part} part */
const stampFile = (part, folder = OUT) => join(PROJECT, folder, RESULTS[part] + STAMP)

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
  for (const path of [...SOURCES[part], ...COMMON].flatMap(filesIn).toSorted()) {
    // Editors make and remove files all the time, maybe just now.
    const file = statSync(path, { throwIfNoEntry: false })
    // To the millisecond, and within the project: a copy of it counts as the same.
    if (file) hash.update(`${path.slice(PROJECT.length)} ${file.size} ${file.mtime.getTime()}\n`)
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
    .filter(entry => entry.isFile() && !isTest(entry.name))
    .map(entry => join(entry.parentPath, entry.name))
}
