import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../test/kit/project'

const OFFLINE = 'npm error request to https://registry.example/-/ping failed, reason: getaddrinfo EAI_AGAIN'

/** @type {string} */
let clone
/** @type {string} */
let bin
beforeEach(async () => {
  ;[clone, bin] = [await temporaryFolder(), await temporaryFolder()]
  for (const path of ['package.json', 'package-lock.json', 'scripts', 'src/shell/findChromium.js']) {
    cpSync(fileURLToPath(new URL(`../${path}`, import.meta.url)), join(clone, path), { recursive: true })
  }
  program('chromium')
})

/** @type {(name: string, ...lines: readonly string[]) => void} */
const program = (name, ...lines) =>
  writeFileSync(join(bin, name), ['#!/bin/sh', ...lines, ''].join('\n'), { mode: 0o755 })

/** Sets the clone up with this npm; gives what the person reads, and what npm was asked. */
const setUp = (/** @type {string[]} */ npm, browser = join(bin, 'chromium')) => {
  const asked = join(bin, 'asked')
  program('npm', `echo "$1" >> '${asked}'`, ...npm)
  const { stdout, stderr } = spawnSync(process.execPath, [join(clone, 'scripts/setUp.js')], {
    encoding: 'utf8',
    env: { PATH: [bin, process.env.PATH].join(delimiter), BROWSER_PATH: browser },
  })
  return {
    said: stdout + stderr,
    npm: existsSync(asked) ? readFileSync(asked, 'utf8').trim().split('\n') : [],
  }
}

test('without a connection the person hears so at once, and packages that were downloaded before are enough', () => {
  const ping = `[ "$1" = ping ] && { echo '${OFFLINE}' >&2; exit 1; }`
  expect(setUp([ping, 'exit 1'])).toEqual({
    said: expect.stringContaining('Is this computer online?'),
    npm: ['ping', 'ci', 'ping'],
  })
  const cached = 'case "$*" in *--offline*) mkdir -p node_modules; echo "{}" > node_modules/kept;; esac'
  expect(setUp([ping, cached]).said).not.toContain('online')
  expect(existsSync(join(clone, 'node_modules/kept'))).toBe(true)
})

test('who has no browser hears so before the packages are downloaded', () => {
  expect(setUp([], '/nowhere')).toEqual({ said: expect.stringContaining('/nowhere'), npm: [] })
})

test('on a full disk the person hears so at once, without the warnings of each file', () => {
  const warnings =
    'i=0; while [ $i -lt 25000 ]; do echo "npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write" >&2; i=$((i+1)); done'
  expect(setUp([`[ "$1" = ping ] || { ${warnings}; exit 1; }`])).toEqual({
    said: expect.stringMatching(/^Installing.*\nThe disk is full\..*\n$/),
    npm: ['ping', 'ci'],
  })
})
