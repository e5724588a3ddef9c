/**
 * The large programs that tests run agents on. Each is a package with a lock file of its own, and is installed once
 * for a computer, in the person's cache folder. A checkout has only a link to it, in .cache/programs.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs'
import { realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { stop } from './stop.js'

const PROJECT = fileURLToPath(new URL('..', import.meta.url))

/** The folder of each one's package. */
const PACKAGES = { chatgpt: 'programs/chatgpt', opencode: 'test/programs' }

/** @typedef {keyof typeof PACKAGES} Name */

const NAMES = /** @type {Name[]} */ (Object.keys(PACKAGES))

/** @type {(name: Name) => string} A copy of its package, with all that it names installed. */
export const largeProgram = name => join(PROJECT, '.cache', 'programs', name)

export const hasLargePrograms = () => NAMES.every(isLinked)

export const installLargePrograms = () => {
  for (const name of NAMES.filter(name => !isLinked(name))) {
    const [folder, link] = [installedAt(name), largeProgram(name)]
    if (!existsSync(folder)) install(name, folder)
    mkdirSync(dirname(link), { recursive: true })
    rmSync(link, { force: true })
    symlinkSync(folder, link, 'junction')
  }
}

/** @param {Name} name */
const isLinked = name =>
  [largeProgram(name), installedAt(name)].every(folder => existsSync(folder)) &&
  realpathSync(largeProgram(name)) === realpathSync(installedAt(name))

/** @type {(name: Name) => string} Each state of the lock file has a folder of its own. */
const installedAt = name => {
  const lock = readFileSync(join(PROJECT, PACKAGES[name], 'package-lock.json'))
  const state = createHash('sha256').update(lock).digest('hex').slice(0, 12)
  return join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'halvo-tests', `${name}-${state}`)
}

/** @type {(name: Name, folder: string) => void} The folder appears only when it is complete. */
const install = (name, folder) => {
  console.log(
    `Installing the programs of ${PACKAGES[name]} for the tests: some 450 MB, once for this computer.`,
  )
  mkdirSync(dirname(folder), { recursive: true })
  const draft = mkdtempSync(`${folder}-`)
  for (const file of ['package.json', 'package-lock.json', '.npmrc'])
    copyFileSync(join(PROJECT, PACKAGES[name], file), join(draft, file))
  // It keeps to the lock file, and unlike `npm ci` doesn't mind when that lacks another system's package.
  const command = 'npm install --ignore-scripts --include=optional'
  const { status } = spawnSync(command, { cwd: draft, shell: true, stdio: 'inherit' })
  // Another checkout may have been quicker.
  if (status === 0 && !existsSync(folder)) renameSync(draft, folder)
  rmSync(draft, { recursive: true, force: true })
  if (status !== 0) stop("They couldn't be installed. What npm says above tells why.")
}
