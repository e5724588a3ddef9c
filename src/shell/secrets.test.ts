import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { hasPrograms } from '../../scripts/testPrograms.js'
import { atEnd, setEnvironment } from '../../test/kit/cleanup'
import { temporaryFolder } from '../../test/kit/project'
import { canKeepSecrets, decrypt, encrypt } from './secrets'

const onLinux = process.platform === 'linux'
const hasKeyring = onLinux && hasPrograms('dbus-daemon', 'gnome-keyring-daemon')

it.runIf(onLinux)('keeps nothing without a keyring', async () => {
  setEnvironment({ DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(await temporaryFolder(), 'no-bus')}` })
  expect(await canKeepSecrets()).toBe(false)
  await expect(encrypt('sk-1')).rejects.toThrow('No system keyring is running')
  expect(await decrypt(Buffer.alloc(40))).toBeUndefined()
})

it.runIf(hasKeyring)('keeps a secret with the key that a keyring holds', async () => {
  const folder = await temporaryFolder()
  const address = `unix:path=${join(folder, 'bus')}`
  setEnvironment({ DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder, XDG_DATA_HOME: folder })
  const bus = spawn('dbus-daemon', ['--session', '--nofork', `--address=${address}`, '--print-address'])
  atEnd(() => bus.kill())
  await once(bus.stdout, 'data')
  // It goes to the background and ends with its bus.
  spawnSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    input: 'password',
    stdio: ['pipe', 'ignore', 'ignore'],
  })

  expect(await canKeepSecrets()).toBe(true)
  const kept = await encrypt('sk-äöü')
  expect(kept.toString('latin1')).not.toContain('sk-')
  expect(await decrypt(kept)).toBe('sk-äöü')
  kept[20] = Number(kept[20]) ^ 1
  expect(await decrypt(kept)).toBeUndefined()
  expect(await decrypt(Buffer.alloc(0))).toBeUndefined()
})
