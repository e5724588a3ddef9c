/**
 * The person's Anthropic API key. On disk it lies encrypted in a file of its own. People see it masked, and no
 * message may quote it.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { userDataFolder } from '../../shell/folders'
import { decrypt, encrypt } from '../../shell/secrets'
import { replaceFile } from '../files/replaceFile'
import { withKeys } from '../runtimes/keys'

let stored: string | undefined

export const storedApiKey = (): string | undefined => stored

/** The key in the app's own environment. Read from a file, it may end in a blank or a line end. */
export const environmentKey = (): string | undefined => withKeys().ANTHROPIC_API_KEY?.trim() || undefined

/** The stored key, or else the one in the app's own environment. */
export const apiKey = (): string | undefined => stored ?? environmentKey()

/** Enough of a key to tell it from others; nothing of one that is too short to hide the rest. */
export const mask = (key: string): string => (key.length > 11 ? `${key.slice(0, 7)}…${key.slice(-4)}` : '…')

const keyFile = () => join(userDataFolder(), 'api-key.bin')

/** Reads the stored key. The system may ask the person to unlock its keychain first. */
export const loadApiKey = async (): Promise<void> => {
  stored = undefined
  try {
    if (existsSync(keyFile())) stored = await decrypt(readFileSync(keyFile()))
  } catch {
    // A key that can't be read is none, and the settings say so.
  }
}

const WITHOUT_SAVING = `To use the key without saving it, start ${PRODUCT_NAME} with it in ANTHROPIC_API_KEY.`

/** Keeps a key. Where the system keeps no secrets, it fails and says what else the person can do. */
export const keepApiKey = async (key: string): Promise<void> => {
  const hidden = await encrypt(key).catch((error: Error) => {
    throw new Error(`${error.message} ${WITHOUT_SAVING}`, { cause: error })
  })
  replaceFile(keyFile(), hidden, 0o600)
  stored = key
}

export const forgetApiKey = (): void => {
  rmSync(keyFile(), { force: true })
  stored = undefined
}

const ANSWER_MS = 15_000
const REJECTED = 'Anthropic rejected that key. Check it and try again.'

/** Fails with a sentence for the person unless the API at an address takes a key. The question costs nothing. */
export const checkApiKey = async (key: string, address = 'https://api.anthropic.com'): Promise<void> => {
  // A header can't hold other characters, and the failure to send one would quote the key.
  if (!/^[!-~]+$/.test(key)) throw new Error(REJECTED)
  const { ok, status } = await fetch(`${address.replace(/\/+$/, '')}/v1/models`, {
    headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01' },
    signal: AbortSignal.timeout(ANSWER_MS),
  }).catch((error: unknown) => {
    if (!(error instanceof Error)) throw error
    if (error.name === 'TimeoutError') throw new Error("Anthropic didn't answer. Try again in a moment.")
    // What went wrong on the way is one level deeper.
    const { message } = error.cause instanceof Error ? error.cause : error
    const why = message && ` (${message})`
    throw new Error(`Couldn't reach Anthropic${why}. Check your internet connection and try again.`)
  })
  if (status === 401 || status === 403) throw new Error(REJECTED)
  if (!ok) throw new Error(`Couldn't check the key (HTTP ${status}). Try again in a moment.`)
}
