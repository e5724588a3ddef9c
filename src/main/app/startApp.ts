/**
 * Starts the app, step by step; the order matters. Bringing up the window takes longest, so this file reads only the
 * code that the window needs, and has all other work done while the window opens.
 */
import { PRODUCT_NAME } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { hasSwitch } from '../../shell/commandLine'
import { userDataFolder } from '../../shell/folders'
import { takeInstanceLock } from '../../shell/singleInstance'
import { prepareEnvironment } from './environment'
import { moveFormerData } from './formerNames'
import { isQuitting, quit } from './quit'
import { loadSettings } from './settings'
import { tellOfDamagedFiles } from './tellDamage'
import { createWindow } from './window'

export const startApp = async (): Promise<void> => {
  moveFormerData()
  prepareEnvironment()
  const work = async () => await import('./startWork')
  const onSecondStart = (words: readonly string[]): void =>
    void work().then(({ takeSecondStart }) => takeSecondStart(words))
  if (!(await takeInstanceLock(userDataFolder(), onSecondStart, isQuitting).catch(refuse))) {
    console.log(`${PRODUCT_NAME} is running already, so this start only called its window.`)
    return
  }
  // The start script has to install packages first.
  if (hasSwitch('--only-hand-over')) process.exit(1)
  quitOnSignals()
  outliveFailures()
  tellOfDamagedFiles()

  loadSettings()
  const win = createWindow()
  const launched = win.launch().catch(endWithoutWindow)
  const { startWork, openMeanwhile, startRest } = await work()
  try {
    await startWork()
    await openMeanwhile(launched)
    await win.load()
  } catch (error) {
    // The window would stay empty for ever.
    return endWithoutWindow(error)
  }
  void startRest(win)
}

const refuse = (error: unknown): never => {
  console.error(messageOf(error))
  process.exit(1)
}

/** One piece of background work that fails must not take everyone's agents down with it. */
const outliveFailures = (): void => {
  const log = (error: unknown): void => console.error('Something failed in the background', error)
  process.on('unhandledRejection', log).on('uncaughtException', log)
  // The disk with the log may be full, or the terminal closed. Telling of that would only fail again.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
}

const quitOnSignals = (): void => {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void quit())
}

const endWithoutWindow = (error: unknown): void => {
  if (isQuitting()) return
  console.error(messageOf(error))
  void quit(1)
}
