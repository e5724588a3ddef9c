/** The outside programs that tests need. The app itself runs without them. */
import { accessSync, constants } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * @typedef {object} TestProgram
 * @property {readonly string[]} debian The packages that bring it.
 * @property {boolean} [onlyInCi] Installing it changes more than files (it starts a service, say), so that is done
 *   only when `CI` is set.
 * @property {NodeJS.Platform} [onlyOn] No other system needs it.
 */

/**
 * By the name of the command, or its whole path. A test that needs one says so: `test.runIf(hasPrograms('zip'))`.
 *
 * @satisfies {Record<string, TestProgram>}
 */
const TEST_PROGRAMS = {
  '/usr/sbin/sshd': { debian: ['openssh-server'], onlyInCi: true },
  'dbus-daemon': { debian: ['dbus-daemon'], onlyOn: 'linux' },
  gh: { debian: ['gh'] },
  git: { debian: ['git'] },
  'gnome-keyring-daemon': { debian: ['gnome-keyring'], onlyOn: 'linux' },
  gpg: { debian: ['gnupg'] },
  openssl: { debian: ['openssl'] },
  pdftotext: { debian: ['poppler-utils'] },
  python3: { debian: ['python3-venv'] },
  soffice: { debian: ['libreoffice-writer-nogui'] },
  'ssh-keygen': { debian: ['openssh-client'] },
  unzip: { debian: ['unzip'] },
  zip: { debian: ['zip'] },
}

/** @type {(...names: readonly (keyof typeof TEST_PROGRAMS)[]) => boolean} */
export const hasPrograms = (...names) => names.every(isThere)

/** @type {() => (TestProgram & { name: string })[]} */
const missingPrograms = () =>
  Object.entries(/** @type {Record<string, TestProgram>} */ (TEST_PROGRAMS))
    .filter(([name, { onlyOn = process.platform }]) => onlyOn === process.platform && !isThere(name))
    .map(([name, program]) => ({ ...program, name }))

/** The packages that may be installed for them here. */
export const wantedPackages = () =>
  packagesOf(missingPrograms().filter(({ onlyInCi }) => process.env.CI || !onlyInCi))

/** One line that says what to install; nothing when all are there. */
export const missingLine = () => {
  const missing = missingPrograms()
  if (!missing.length) return undefined
  const names = missing.map(({ name }) => name).join(', ')
  return `Tests that need ${names} are skipped. To run them: apt-get install ${packagesOf(missing).join(' ')}`
}

/** @param {readonly TestProgram[]} programs */
const packagesOf = programs => [...new Set(programs.flatMap(({ debian }) => debian))]

/** Read at once: tests put stand-ins on the path. */
const FOLDERS = (process.env.PATH ?? '').split(delimiter)

/** @param {string} name */
const isThere = name =>
  isAbsolute(name)
    ? runs(name)
    : FOLDERS.some(folder => runs(join(folder, name)) || runs(join(folder, `${name}.exe`)))

/** @param {string} file */
const runs = file => {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false // Not in this folder.
  }
}
