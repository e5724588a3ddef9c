/** How the app keeps itself current. None of it is loaded before the window is up. */
import { setTimeout as pause } from 'node:timers/promises'
import { PACKAGED } from '../../../shared/app/build'
import { ASKS_TO_LEAVE } from '../../../shared/channels/updates'
import { send } from '../send'
import { app, offices } from '../state'
import { quit } from '../quit'
import { startUpdates } from './autoUpdate'
import { readBuildInfo } from './buildInfo'
import { keepBuild } from './keepBuild'
import { SelfUpdater } from './selfUpdater'

export const startUpdaters = (): void => {
  startUpdates(update => send('update:ready', update))
  startSelfUpdates()
  // The files of a build that lists none stay for a week.
  if (!PACKAGED) void keepBuild().catch(() => undefined)
}

const ANSWER_MS = 1000

/** A page that is gone, or doesn't answer, holds nothing up. */
const isHeld = async (): Promise<boolean> => {
  const asked = app.win?.evaluate(`document.documentElement.hasAttribute('${ASKS_TO_LEAVE}')`)
  return (await Promise.race([asked?.catch(() => false), pause(ANSWER_MS)])) === true
}

/** The window is drawn by then. A look at all the code would hold that up. */
const FIRST_LOOK_MS = 3000

const startSelfUpdates = (): void => {
  const build = readBuildInfo()
  if (!build) return
  const updater = new SelfUpdater({
    build,
    offices: () => offices.values(),
    send: state => send('selfupdate:state', state),
    quit: exitCode => void quit(exitCode),
    isHeld,
  })
  app.selfUpdater = updater
  setTimeout(() => {
    void updater.start()
    app.win?.on('focused', () => void updater.check())
  }, FIRST_LOOK_MS)
}
