/**
 * Finds the person's own Chromium: Chrome, Edge or Chromium itself. The set-up asks too, before any package or
 * compiler is there, so this is plain JavaScript and imports nothing but Node's own modules.
 */
import { accessSync, closeSync, constants, openSync, readSync } from 'node:fs'
import { posix, win32 } from 'node:path'

/**
 * Gives the program's path, or nothing when there is none. The environment variable BROWSER_PATH goes before
 * everything else; when it leads to no program, that is an error, not a reason to take another browser.
 *
 * @param {object} [system] The system to look at, this one unless told otherwise.
 * @param {NodeJS.Platform} [system.platform]
 * @param {Readonly<Record<string, string | undefined>>} [system.env]
 * @param {(path: string) => string | undefined} [system.readProgram]
 *   The first characters of a program; nothing where no program lies.
 * @returns {string | undefined}
 */
export const findChromium = ({
  platform = process.platform,
  env = process.env,
  readProgram = readFirstCharacters,
} = {}) => {
  const chosen = env.BROWSER_PATH
  if (chosen) {
    if (readProgram(chosen) !== undefined) return chosen
    throw new Error(`BROWSER_PATH names "${chosen}", but no program lies there.`)
  }
  return placesOn(platform, env).find(path => {
    const start = readProgram(path)
    return start !== undefined && !isSnapStub(start)
  })
}

const PROGRAMS = [
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium',
  'chromium-browser',
]

/** @type {(platform: NodeJS.Platform, env: Readonly<Record<string, string | undefined>>) => string[]} */
const placesOn = (platform, env) => {
  const paths = platform === 'win32' ? win32 : posix
  const folders = (env.PATH ?? '').split(paths.delimiter).filter(folder => paths.isAbsolute(folder))
  /** @type {(names: readonly string[], folders: readonly (string | undefined)[]) => string[]} */
  const each = (names, folders) =>
    names.flatMap(name => folders.flatMap(folder => (folder ? [paths.join(folder, name)] : [])))

  if (platform === 'win32') {
    const installed = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe']
    return [
      ...each(['chrome.exe', 'msedge.exe', 'chromium.exe'], folders),
      ...each(
        [...installed, 'Chromium\\Application\\chrome.exe'],
        [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA],
      ),
    ]
  }
  if (platform === 'darwin') {
    const apps = ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
      name => `Applications/${name}.app/Contents/MacOS/${name}`,
    )
    return [...each(PROGRAMS, folders), ...each(apps, ['/', env.HOME])]
  }
  return [
    ...each(PROGRAMS, folders),
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    // An app started from the desktop may have a shorter PATH than a terminal.
    ...each(PROGRAMS, ['/usr/local/bin', '/usr/bin', '/snap/bin']),
  ]
}

/**
 * Some systems ship a script in place of the browser that starts its snap package or, without one, only says how
 * to install it. The snap itself has its own place in the list.
 *
 * @param {string} start
 */
const isSnapStub = start => start.startsWith('#!') && start.includes('/snap/bin/')

/** @type {(path: string) => string | undefined} */
const readFirstCharacters = path => {
  try {
    accessSync(path, constants.X_OK)
    const file = openSync(path, 'r')
    try {
      const start = Buffer.alloc(4096)
      return start.toString('latin1', 0, readSync(file, start))
    } finally {
      closeSync(file)
    }
  } catch {
    return undefined // Missing, a folder, or not to be run: no program in any case.
  }
}
