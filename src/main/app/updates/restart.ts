/** Ending the app so that it comes back on newer code. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { switchValue } from '../../../shell/commandLine'
import { appFolder, givenUserDataFolder, logFolder } from '../../../shell/folders'
import { withoutStartOptions } from '../../runtimes/installFolders'
import { withKeys } from '../../runtimes/keys'

/** The script that builds the app and starts it again. */
export const UPDATE_SCRIPT = join('scripts', 'self-update.js')

/**
 * Starts what waits for this process to end and then starts the app again, which from then on belongs to no terminal:
 * what it prints goes to a file in the log folder.
 */
export const startInstaller = async (): Promise<void> => {
  const folder = logFolder()
  mkdirSync(folder, { recursive: true })
  const log = openSync(join(folder, 'app.log'), 'w')
  try {
    const installer = spawn(
      process.execPath,
      [UPDATE_SCRIPT, '--install', '--pid', String(process.pid), ...relaunchArgs()],
      {
        cwd: appFolder(),
        env: withoutStartOptions(withKeys()),
        detached: true,
        stdio: ['ignore', log, log],
        windowsHide: true,
      },
    )
    await once(installer, 'spawn')
    installer.unref()
  } finally {
    closeSync(log)
  }
}

const relaunchArgs = (): readonly string[] => {
  const given = {
    '--user-data-dir': givenUserDataFolder(),
    '--remote-debugging-port': switchValue('--remote-debugging-port'),
  }
  return Object.entries(given).flatMap(([name, value]) =>
    value === undefined ? [] : ['--relaunch-arg', `${name}=${value}`],
  )
}
