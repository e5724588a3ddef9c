/** A keyring of the test's own, in which the app can keep its secrets. Answers the environment that leads there. */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { hasPrograms } from '../../scripts/testPrograms.js'
import { atEnd } from './cleanup'
import { temporaryFolder } from './project'

export const hasKeyring = process.platform === 'linux' && hasPrograms('dbus-daemon', 'gnome-keyring-daemon')

export const startKeyring = async (): Promise<Record<string, string>> => {
  const folder = await temporaryFolder()
  const address = `unix:path=${join(folder, 'bus')}`
  const env = { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder, XDG_DATA_HOME: folder }
  const bus = spawn('dbus-daemon', ['--session', '--nofork', `--address=${address}`, '--print-address'])
  atEnd(() => bus.kill())
  await once(bus.stdout, 'data')
  // It goes to the background and ends with its bus.
  spawnSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    env: { ...process.env, ...env },
    input: 'password',
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  return env
}
