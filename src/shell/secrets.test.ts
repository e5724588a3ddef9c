/*
 * Runs the encryption against a missing keyring and then a real one. The order works because a
 * failed ask for the key is forgotten, so the second case asks again.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { setEnvironment } from '../../test/kit/cleanup'
import { hasKeyring, startKeyring } from '../../test/kit/keyring'
import { temporaryFolder } from '../../test/kit/project'
import { decrypt, encrypt } from './secrets'

const onLinux = process.platform === 'linux'

it.runIf(onLinux)('keeps nothing without a keyring', async () => {
  setEnvironment({ DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(await temporaryFolder(), 'no-bus')}` })
  await expect(encrypt('sk-1')).rejects.toThrow('No system keyring is running')
  expect(await decrypt(Buffer.alloc(40))).toBeUndefined()
})

it.runIf(hasKeyring)('keeps a secret with the key that a keyring holds', async () => {
  setEnvironment(await startKeyring())
  const kept = await encrypt('sk-äöü')
  expect(kept.toString('latin1')).not.toContain('sk-')
  expect(await decrypt(kept)).toBe('sk-äöü')
  // Bytes 0 to 11 are the random start and 12 to 27 the seal, so this flips one bit of the seal.
  kept[20] = Number(kept[20]) ^ 1
  expect(await decrypt(kept)).toBeUndefined()
  expect(await decrypt(Buffer.alloc(0))).toBeUndefined()
})
