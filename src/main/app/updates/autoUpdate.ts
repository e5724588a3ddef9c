/** Keeps an installed app current: it looks for signed releases by itself, and installs one when the app ends. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../../shared/basics/messageOf'
import type { DownloadedUpdate } from '../../../shared/channels/updates'
import { appFolder } from '../../../shell/folders'
import { fetchReleases, moveToRelease, nextRelease } from '../../git/releases'
import type { Environment } from '../../runtimes/installFolders'
import { isQuitting, quit } from '../quit'
import { app } from '../state'
import { readBuildInfo } from './buildInfo'
import { startInstaller } from './restart'

const FIRST_CHECK_MS = 30_000
const EVERY_MS = 4 * 60 * 60 * 1000

/** Whose signature makes a release, in the form of ssh's allowed signers. A clone without the file is no installed app. */
const signersFile = (): string => join(appFolder(), 'release-signers')

export const shouldCheckForUpdates = ({
  packaged,
  environment,
}: {
  readonly packaged: boolean
  readonly environment: Environment
}): boolean => packaged && environment.NO_AUTO_UPDATE !== '1' && environment.HIDDEN_WINDOW !== '1'

/** Gives whether it looks for releases from now on. */
export const startUpdates = (onReady: (update: DownloadedUpdate) => void): boolean => {
  const packaged = readBuildInfo()?.dev === false && existsSync(signersFile())
  if (!shouldCheckForUpdates({ packaged, environment: process.env })) return false
  const check = (): void => {
    checkForUpdate(onReady).catch((error: unknown) => console.error('Update check failed:', messageOf(error)))
  }
  setTimeout(check, FIRST_CHECK_MS).unref()
  setInterval(check, EVERY_MS).unref()
  return true
}

const checkForUpdate = async (onReady: (update: DownloadedUpdate) => void): Promise<void> => {
  await fetchReleases(appFolder())
  const before = app.release
  app.release = await nextRelease(appFolder(), signersFile())
  if (process.env.DEBUG_UPDATES === '1') console.log('Looked for a release:', app.release ?? 'none')
  if (app.release && app.release.commit !== before?.commit) onReady({ version: app.release.version })
}

let installing = false

/** Quits, installs the release that is ready, and starts the app again. */
export const installUpdate = async (): Promise<void> => {
  if (installing) return // The button was pressed twice.
  installing = true
  try {
    // The person may have changed the app's files since.
    app.release &&= await nextRelease(appFolder(), signersFile())
    if (!app.release) return
    await startInstaller()
    void quit()
  } finally {
    installing = isQuitting()
  }
}

/** For the end of the app, when no agent works any more. The next start builds it. */
export const installAtQuit = async (): Promise<void> => {
  try {
    const release = await nextRelease(appFolder(), signersFile())
    if (release) await moveToRelease(appFolder(), release)
  } catch (error) {
    console.error("Couldn't install the update:", messageOf(error))
  }
}
