/**
 * Gets a fresh clone ready: installs the packages and a Chromium where they are missing. It needs nothing but
 * Node and npm. It is a process of its own so that it finishes in good order when the command that started it
 * is killed, and the next command waits for it.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { COPY, PACKAGES, PROJECT, removeNext, replacePackages } from './build/parts.js'
import { canInstall, installOnDebian } from './debian.js'
import { hasChromium, hasPackages } from './installed.js'
import { installLargePrograms } from './largePrograms.js'
import { oneAtATime } from './oneAtATime.js'
import { stop } from './stop.js'
import { wantedPackages } from './testPrograms.js'

const LOCK = 'package-lock.json'

/** With what npm keeps of its downloads. */
const PACKAGES_GB = 2

/** Those that are there stay until the new ones are complete: npm would remove them before it downloads anything. */
const installPackages = () => {
  removeNext()
  console.log('Installing the packages. This takes a few minutes.')
  for (const name of ['package.json', LOCK, '.npmrc']) {
    if (existsSync(join(PROJECT, name))) cpSync(join(PROJECT, name), join(COPY, name))
  }
  // Npm leaves packages out when its settings or NODE_ENV say so; the build needs all of them.
  const all = '--include=dev --include=optional'
  // Packages that were downloaded before are enough.
  const way = isOffline() ? `${all} --offline` : all
  // Refusing the lock file, npm prints pages of help. If something else is wrong, the second try tells.
  const { status, stderr } = spawnSync(`npm ci ${way}`, {
    cwd: COPY,
    shell: true,
    encoding: 'utf8',
    stdio: ['inherit', 'inherit', 'pipe'],
    // On a full disk, npm warns of each file.
    maxBuffer: Infinity,
  })
  if (status !== 0) {
    if (/\bENOSPC\b/.test(stderr)) {
      removeNext()
      stop(`The disk is full. The packages need about ${PACKAGES_GB} GB: free up some space, then try again.`)
    }
    if (isOffline()) {
      removeNext()
      stop("The packages couldn't be downloaded: npm can't reach its registry. Is this computer online?")
    }
    console.log('That failed, maybe over the lock file. Trying again without insisting on it.')
    if (!run(`npm install ${all}`)) {
      removeNext()
      stop("The packages couldn't be installed. What npm says above tells why.")
    }
    cpSync(join(COPY, LOCK), join(PROJECT, LOCK))
  }
  replacePackages(join(COPY, PACKAGES))
  removeNext()
}

/** Whether npm can't reach its registry. Installing, it would go on trying for many minutes before it says so. */
const isOffline = () => {
  const { stderr } = spawnSync('npm ping --fetch-retries=0 --fetch-timeout=20000', {
    cwd: COPY,
    shell: true,
    encoding: 'utf8',
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  return /\b(?:EAI_AGAIN|ENOTFOUND|ENETUNREACH|EHOSTUNREACH|ECONNREFUSED)\b/.test(stderr)
}

const installChromium = () => {
  if (canInstall()) installOnDebian(['chromium'])
  if (hasChromium()) return
  stop('Halvo shows its window in Chrome, Edge or Chromium. Install one, or name it in BROWSER_PATH.')
}

/** @type {(command: string) => boolean} */
const run = command => spawnSync(command, { cwd: COPY, shell: true, stdio: 'inherit' }).status === 0

await oneAtATime(async () => {
  // Who has to see to it themselves hears so before the packages, which take minutes.
  if (!hasChromium()) installChromium()
  if (!hasPackages()) installPackages()
  if (!process.argv.includes('--for-tests')) return
  if (wantedPackages().length && canInstall()) installOnDebian(wantedPackages())
  installLargePrograms()
})
