/** What the running build was made from. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { appFolder } from '../../../shell/folders'
import { hasSwitch } from '../../../shell/commandLine'

export type BuildInfo = {
  /** The checkout. */
  readonly source: string
  /** A development run: its page reloads by itself, and its runner starts the engine again. */
  readonly dev: boolean
}

/** Nothing unless a start script brought the app up to date with its checkout just now. Tests start it without. */
export const readBuildInfo = (): BuildInfo | undefined => {
  const source = appFolder()
  if (!hasSwitch('--from-source') || !existsSync(join(source, '.git'))) return undefined
  return { source, dev: process.env.WINDOW_DEV_URL !== undefined }
}
