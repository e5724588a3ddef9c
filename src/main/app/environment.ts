/** What the engine's child processes find: variables from files, and the PATH of the person's own shell. */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseEnv } from 'node:util'
import { PACKAGED } from '../../shared/app/build'
import { appFolder, userDataFolder } from '../../shell/folders'
import { addInstallDirsToPath } from '../runtimes/installFolders'
import { takeKeys } from '../runtimes/keys'
import { loginShell } from '../runtimes/platform'

export const prepareEnvironment = (): void => {
  loadEnvFile(join(appFolder(), '.env'))
  loadEnvFile(join(userDataFolder(), '.env'))
  takeKeys()
  // A packaged app starts with the desktop's short PATH, which lacks what the person installed.
  if (PACKAGED) takePathOfShell()
  addInstallDirsToPath()
}

/** Sets what the file names and nobody has set yet. */
const loadEnvFile = (file: string): void => {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return // Most people have no such file.
  }
  for (const [name, value] of Object.entries(parseEnv(text))) process.env[name] ??= value
}

const MARK = '__PATH__'

const takePathOfShell = (): void => {
  const shell = process.env.SHELL || loginShell().file
  if (shell.endsWith('.exe')) return // Windows gives every program the whole PATH.
  try {
    const said = execFileSync(shell, ['-ilc', `printf '${MARK}%s${MARK}' "$PATH"`], {
      encoding: 'utf8',
      timeout: 5000,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const path = said.split(MARK)[1]
    if (path) process.env.PATH = path
  } catch {
    // The app goes on with the PATH it was given.
  }
}
