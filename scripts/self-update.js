/**
 * Takes a running app to newer code of its own folder, in two steps that the app starts:
 *
 *     --build                                          builds what changed, beside the build that the app runs on
 *     --install --pid ID [--relaunch-arg WORD]...      waits until that app has ended, and becomes the new one
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import {
  COPY,
  NEXT,
  NEXT_PACKAGES,
  OUT,
  PACKAGES,
  PROJECT,
  putNextInPlace,
  removeNext,
} from './build/parts.js'
import { hasPackages } from './installed.js'
import { oneAtATime } from './oneAtATime.js'
import { isAnotherRunning } from './running.js'
import { stop } from './stop.js'

const buildNext = async () => {
  removeNext()
  if (!hasPackages()) return buildInCopy()
  const { buildChanged } = await import('./build/buildChanged.js')
  const built = await buildChanged(undefined, NEXT)
  if (built.includes('engine')) tryEngine(join(PROJECT, NEXT))
}

/** All that an installation and a build read. */
const COPIED = ['src', 'scripts', 'package.json', 'package-lock.json', 'tsconfig.json', '.npmrc']

/** The running app still needs the packages that are there, so others are installed, and built with, in a copy. */
const buildInCopy = () => {
  for (const name of COPIED) {
    const file = join(PROJECT, name)
    if (existsSync(file)) cpSync(file, join(COPY, name), { recursive: true, preserveTimestamps: true })
  }
  for (const script of ['setUp.js', 'build.js']) {
    if (!runs(join(COPY, 'scripts', script))) throw new Error("The new version can't be built.")
  }
  tryEngine(join(COPY, OUT))
  renameSync(join(COPY, OUT), join(PROJECT, NEXT))
  renameSync(join(COPY, PACKAGES), NEXT_PACKAGES)
}

/** The bundler doesn't see that code throws as soon as it is loaded. */
const tryEngine = (/** @type {string} */ build) => {
  if (!runs('--enable-source-maps', join(build, 'main/index.js'), '--only-load')) {
    throw new Error("The new version can't be started.")
  }
}

const runs = (/** @type {string[]} */ ...words) =>
  spawnSync(process.execPath, words, { stdio: 'inherit' }).status === 0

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
  // Another app of this folder, which keeps its data elsewhere, needs the packages that are there.
  const isHeld = existsSync(NEXT_PACKAGES) && (await isAnotherRunning())
  // The start installs and builds what is missing then.
  await oneAtATime(isHeld ? removeNext : putNextInPlace).catch(console.error)
  const start = new URL('start.js', import.meta.url)
  process.argv = [process.execPath, fileURLToPath(start), ...valuesOf('--relaunch-arg')]
  await import(start.href)
}
