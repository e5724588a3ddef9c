/*
 * Serves the page first, since the engine is given its address, then builds engine and bridge and
 * starts the engine. Changes in the watched folders run the same update again.
 */
import { join } from 'node:path'
import { buildChanged } from '../build/buildChanged.js'
import { PROJECT } from '../build/parts.js'
import { engineRunner } from './engineRunner.js'
import { servePage } from './pageServer.js'

/** Saving several files is one change. */
const SETTLE_MS = 50

/** @param {readonly string[]} args */
export const develop = async args => {
  const page = await servePage()
  console.log(`The gallery of the window's controls is at ${page.url}/gallery/gallery.html`)
  const engine = engineRunner(args, { WINDOW_DEV_URL: page.url })

  const update = async () => {
    try {
      const built = await buildChanged(['engine', 'bridge'])
      // An engine that isn't running starts even when nothing was rebuilt, as with an up-to-date
      // build.
      if (built.includes('engine') || !engine.isRunning()) engine.restart()
      else if (built.includes('bridge')) page.reload()
    } catch (error) {
      // Caught here, since a rejected update would keep all later ones in the chain from running.
      console.error(error instanceof Error ? error.message : error)
    }
  }
  let updates = update()
  /** @type {NodeJS.Timeout | undefined} */
  let settling
  const folders = ['main', 'shell', 'shared', 'bridge'].map(folder => join(PROJECT, 'src', folder))
  page.watch(folders, () => {
    clearTimeout(settling)
    // Chained, so that a change during a build waits for it.
    settling = setTimeout(() => {
      updates = updates.then(update)
    }, SETTLE_MS)
  })

  // Listening turns off Node's default exit on these signals.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => engine.end())
}
