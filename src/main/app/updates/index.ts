/** How the app keeps itself current. None of it is loaded before the window is up. */
import { send } from '../send'
import { app, offices } from '../state'
import { quit } from '../quit'
import { startUpdates } from './autoUpdate'
import { readBuildInfo } from './buildInfo'
import { SelfUpdater } from './selfUpdater'

export const startUpdaters = (): void => {
  startUpdates(update => send('update:ready', update))
  startSelfUpdates()
}

const startSelfUpdates = (): void => {
  const build = readBuildInfo()
  if (!build || !app.win) return
  const updater = new SelfUpdater({
    build,
    offices: () => offices.values(),
    send: state => send('selfupdate:state', state),
    quit: exitCode => void quit(exitCode),
  })
  app.selfUpdater = updater
  void updater.start()
  app.win.on('focused', () => void updater.check())
}
