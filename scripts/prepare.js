/** Gets the app ready to run. Where nothing is missing and nothing changed, this only takes a look. */
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { changedParts, isBuilt } from './build/parts.js'
import { canInstall } from './debian.js'
import { hasChromium, hasPackages, hasSomePackages } from './installed.js'
import { hasLargePrograms } from './largePrograms.js'
import { stop } from './stop.js'
import { wantedPackages } from './testPrograms.js'

/** @type {Record<number, number>} By the major version. */
const OLDEST_MINOR = { 20: 19, 22: 12 }

export const setUp = () => {
  readyProcess()
  if (!hasPackages() || !hasChromium()) runScript('setUp.js')
}

/** The same and the build, for the app's own start. When an update can't be downloaded, it runs on as it was. */
export const setUpAndBuild = () => {
  readyProcess()
  const canRunOn = !hasPackages() && hasSomePackages() && hasChromium() && isBuilt()
  if (canRunOn && !runs('setUp.js')) {
    console.log('So Halvo starts as it was before the update. The next start tries again.')
    return
  }
  setUp()
  build()
}

const readyProcess = () => {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  // For the versions between, npm leaves out the bundler's program.
  if (major < 20 || major === 21 || minor < (OLDEST_MINOR[major] ?? 0)) {
    stop(`Halvo needs Node 22.12 or newer, or 20.19 or newer of Node 20; this is ${process.versions.node}.`)
  }
  // An app under development hands these on to its agents, and so to the commands they run.
  delete process.env.WINDOW_DEV_URL
  delete process.env.DORVU_DEV_RESTART
}

export const setUpForTests = () => {
  setUp()
  if ((wantedPackages().length && canInstall()) || !hasLargePrograms()) runScript('setUp.js', '--for-tests')
}

/** The bundler works in a process of its own, so that the app doesn't carry it along. */
export const build = () => {
  if (changedParts().length) runScript('build.js')
}

/** Where the system has no place for a window, the app does without one to be seen. */
export const hideWithoutDisplay = () => {
  const { DISPLAY, WAYLAND_DISPLAY, HIDDEN_WINDOW } = process.env
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || HIDDEN_WINDOW === '1') return
  console.log('There is no display, so the window stays hidden.')
  process.env.HIDDEN_WINDOW = '1'
}

/** @type {(name: string, ...args: string[]) => void} */
const runScript = (name, ...args) => {
  if (!runs(name, ...args)) process.exit(1)
}

/** @type {(name: string, ...args: string[]) => boolean} */
const runs = (name, ...args) => {
  const script = fileURLToPath(new URL(name, import.meta.url))
  return spawnSync(process.execPath, [script, ...args], { stdio: 'inherit' }).status === 0
}
