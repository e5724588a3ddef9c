/**
 * Takes a running app to newer code of its own folder, in two steps that the app starts:
 *
 *     --build                                          builds what changed, beside the build that the app runs on
 *     --install --pid ID [--relaunch-arg WORD]...      waits until that app has ended, and becomes the new one
 */
import { spawnSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { NEXT, PROJECT, putNextInPlace } from './build/parts.js'
import { hasPackages } from './installed.js'
import { oneAtATime } from './oneAtATime.js'
import { stop } from './stop.js'

const buildNext = async () => {
  removeNext()
  // The running app still needs the packages that are there. The next start installs others, and builds after it.
  if (!hasPackages()) return
  const { buildChanged } = await import('./build/buildChanged.js')
  const built = await buildChanged(undefined, NEXT)
  if (built.includes('engine')) tryEngine()
}

/** The bundler doesn't see that code throws as soon as it is loaded. */
const tryEngine = () => {
  const engine = join(PROJECT, NEXT, 'main/index.js')
  const { status } = spawnSync(process.execPath, ['--enable-source-maps', engine, '--only-load'], {
    stdio: 'inherit',
  })
  if (status !== 0) throw new Error("The new version can't be started.")
}

const removeNext = () => rmSync(join(PROJECT, NEXT), { recursive: true, force: true })

const LOOK_MS = 100

/** @param {number} pid */
const ended = async pid => {
  for (;;) {
    try {
      process.kill(pid, 0)
    } catch {
      return
    }
    await wait(LOOK_MS)
  }
}

const words = process.argv.slice(2)
/** @param {string} name */
const valuesOf = name => words.filter((_, at) => words[at - 1] === name)

if (words.includes('--build')) {
  await buildNext().catch(error => {
    removeNext()
    stop(error.message)
  })
}
if (words.includes('--install')) {
  await ended(Number(valuesOf('--pid')[0]))
  await oneAtATime(putNextInPlace)
  const start = new URL('start.js', import.meta.url)
  process.argv = [process.execPath, fileURLToPath(start), ...valuesOf('--relaunch-arg')]
  await import(start.href)
}
