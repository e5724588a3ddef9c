/**
 * Keeps small secrets unreadable on disk: each is encrypted with one random key that only the system's keychain
 * holds. On Linux that is a running GNOME Keyring or KWallet; there is no weaker place to fall back to.
 */
import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import { promisify } from 'node:util'
import { PRODUCT_NAME } from '../shared/app/brand'

/** Gives the bytes to store. Where the system keeps no secrets, it fails with a sentence for the person. */
export const encrypt = async (text: string, what = 'the key'): Promise<Buffer> => {
  const key = await systemKey()
  if (!key) throw new Error(noSecureStorage(what))
  const start = randomBytes(START_BYTES)
  const cipher = createCipheriv(CIPHER, key, start)
  const hidden = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([start, cipher.getAuthTag(), hidden])
}

/** Gives the text, or nothing when this system's key doesn't open the bytes. */
export const decrypt = async (bytes: Uint8Array): Promise<string | undefined> => {
  const key = await systemKey()
  if (!key) return undefined
  try {
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, START_BYTES), {
      authTagLength: SEAL_BYTES,
    })
    decipher.setAuthTag(bytes.subarray(START_BYTES, START_BYTES + SEAL_BYTES))
    const hidden = bytes.subarray(START_BYTES + SEAL_BYTES)
    return Buffer.concat([decipher.update(hidden), decipher.final()]).toString()
  } catch {
    return undefined // Damaged, or written with a key that the keychain has lost since.
  }
}

/** Why a secret wasn't saved. */
const noSecureStorage = (what: string): string => {
  if (process.platform === 'linux') {
    return `No system keyring is running (GNOME Keyring or KWallet), so ${what} wasn't saved. Install or unlock one, then try again.`
  }
  const store = process.platform === 'win32' ? 'Windows (DPAPI)' : 'the macOS Keychain'
  return `Secure storage (${store}) isn't available, so ${what} wasn't saved.`
}

const CIPHER = 'aes-256-gcm'
const START_BYTES = 12
const SEAL_BYTES = 16

/** Long enough to type the keychain's password when the system asks for it. */
const ANSWER_MS = 60_000

/**
 * Prints the key and makes it first where there is none. Each call into a keychain holds up its whole process, some
 * for ever, so this runs in one that can be ended.
 */
const READ_KEY = `
const [, keyring, service] = process.argv
const { Entry } = require(keyring)
const entry = new Entry(service, 'key', { linux: { store: 'secret-service' } })
if (!entry.getSecret()) entry.setSecret(require('crypto').randomBytes(32))
process.stdout.write(Buffer.from(entry.getSecret()).toString('hex'))`

let asked: Promise<Buffer | undefined> | undefined

/** The keychain is asked until it has once given the key. */
const systemKey = (): Promise<Buffer | undefined> => {
  asked ??= askKeychain().catch(() => {
    asked = undefined
    return undefined
  })
  return asked
}

const askKeychain = async (): Promise<Buffer> => {
  const keyring = createRequire(import.meta.url).resolve('@napi-rs/keyring')
  const answer = promisify(execFile)(process.execPath, ['-e', READ_KEY, keyring, PRODUCT_NAME], {
    timeout: ANSWER_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  })
  const end = (): boolean => answer.child.kill('SIGKILL')
  process.once('exit', end)
  try {
    return Buffer.from((await answer).stdout, 'hex')
  } finally {
    process.off('exit', end)
  }
}
