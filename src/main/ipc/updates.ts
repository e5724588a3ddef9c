/** The channels of the app's own updates. */
import type { DownloadedUpdate } from '../../shared/channels/updates'
import { app } from '../app/state'
import { handle } from './channels'

export const registerUpdates = (): void => {
  handle('update:status', updateReady)
  handle('update:install', async () => {
    // Does nothing without a downloaded release. The updater's code is loaded just when it is
    // needed.
    if (app.release) await (await import('../app/updates/autoUpdate')).installUpdate()
  })

  // Without a self-updater the state reads 'none', and the three calls below do nothing.
  handle('selfupdate:state', () => app.selfUpdater?.state ?? { status: 'none' })
  // Anything but 'idle' means now, a missing value included.
  handle('selfupdate:run', when => app.selfUpdater?.run(when === 'idle' ? 'idle' : 'now'))
  handle('selfupdate:dismiss', () => app.selfUpdater?.dismiss())
  handle('selfupdate:cancel', () => app.selfUpdater?.cancel())
}

const updateReady = (): DownloadedUpdate | null => (app.release ? { version: app.release.version } : null)
