/**
 * The app's own profile for Google's `agy`. Every `agy` that the app starts gets the same folder and environment,
 * so all of them see the same sign-in, and no Google setting of this computer decides whose account pays.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Environment } from '../installFolders'

export const ANTIGRAVITY_SITE = 'https://antigravity.google'

let root: string | undefined

export const setAntigravityRoot = (folder: string): void => {
  root = folder
}

const antigravityProfile = (): string =>
  join(root ?? (process.env.AGY_PROFILE_DIR || join(tmpdir(), 'agy-profile')), 'antigravity')

const ACP_DIR = 'antigravity-acp'

/** Where the sign-in is kept, unless `agy` prefers the system's keychain. */
const acpDir = (profile = antigravityProfile()): string => join(profile, ACP_DIR)

const REMOVED_ENV: ReadonlySet<string> = new Set([
  'GEMINI_API_KEY',
  'GOOGLE_API_KEY',
  'GOOGLE_APPLICATION_CREDENTIALS',
  'GOOGLE_CLOUD_PROJECT',
  'GOOGLE_CLOUD_LOCATION',
  'GOOGLE_CLOUD_QUOTA_PROJECT',
  'GOOGLE_GENAI_USE_VERTEXAI',
  'GCLOUD_PROJECT',
  'CLOUDSDK_CORE_PROJECT',
  'AGY_ACP_CCPA_PROJECT',
  'AGY_ACP_ENABLE_OAUTH',
  'GEMINI_HOME',
  'AGY_ACP_FORCE_FILE_STORAGE',
  'BROWSER',
])

/** A removed variable stays in it as undefined, so that it is also gone where this is laid over the engine's own. */
export const antigravityEnv = (base: Environment = process.env): Environment => ({
  ...Object.fromEntries(
    Object.entries(base).map(([name, value]) => [
      name,
      REMOVED_ENV.has(name.toUpperCase()) ? undefined : value,
    ]),
  ),
  GEMINI_HOME: antigravityProfile(),
  // Told that it runs over a remote connection, it prints its sign-in link instead of opening it.
  SSH_CONNECTION: base.SSH_CONNECTION || '127.0.0.1 0 127.0.0.1 0',
  AGY_ACP_FORCE_FILE_STORAGE: '1',
  PYTHONUNBUFFERED: '1',
})

/** What `agy` is started with after "acp". It makes the folder for the sign-in. */
export const antigravityLaunch = (
  base?: Environment,
): { readonly args: readonly string[]; readonly env: Environment } => {
  mkdirSync(acpDir(), { recursive: true, mode: 0o700 })
  return {
    args: ['--gemini-dir', antigravityProfile(), '--app-data-dir', ACP_DIR],
    env: antigravityEnv(base),
  }
}

/** What Google last said of the sign-in. One that is kept in the keychain leaves no file to go by. */
let verified = false

export const noteVerified = (holds: boolean): void => {
  verified = holds
}

/** Goes by the names of files only. */
export const antigravityHasLogin = (profile?: string): boolean => {
  try {
    return verified || readdirSync(acpDir(profile)).some(name => /token/i.test(name))
  } catch {
    return false // Nobody has signed in yet.
  }
}
