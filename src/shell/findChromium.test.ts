/*
 * Checks which browser the search picks on made-up Linux, Mac and Windows systems. Each system is
 * plain data, handed to the search in place of the real platform, environment and disk, so the
 * results don't depend on the machine that runs the tests. A table covers the searches that end
 * with a path or nothing; the error for a wrong setting has a test of its own.
 */
import { expect, test } from 'vitest'
import { findChromium } from './findChromium'

type System = {
  readonly platform: NodeJS.Platform
  readonly env: Readonly<Record<string, string>>
  /** The programs on its disk, with their first characters. */
  readonly programs: Readonly<Record<string, string>>
}

/**
 * A path that isn't listed gives undefined, which the search takes as no program there. Keys must
 * match the joined paths exactly, separators included.
 */
const find = ({ platform, env, programs }: System): string | undefined =>
  findChromium({ platform, env, readProgram: path => programs[path] })

/**
 * Both marks of a stub are needed: the "#!" at the start and "/snap/bin/" further on. The script
 * "exec …" below has only the first, so it counts as a browser.
 */
const SNAP_STUB =
  '#!/bin/sh\nif ! [ -x /snap/bin/chromium ]; then\n  echo "Install the snap." >&2\n  exit 1\nfi'
const PROGRAM_FILES = { ProgramFiles: 'C:\\Program Files', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' }
const EDGE = 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'
const MAC_CHROME = '/Users/ada/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'

// Names go before folders: google-chrome is tried in /a and /b before chromium is tried at all, so
// /b/google-chrome wins over /a/chromium.
test.each<[what: string, system: System, found: string | undefined]>([
  [
    'Chrome before Chromium, wherever they stand on PATH',
    {
      platform: 'linux',
      env: { PATH: '/a:/b' },
      programs: { '/a/chromium': 'ELF', '/b/google-chrome': 'ELF' },
    },
    '/b/google-chrome',
  ],
  [
    'a usual place that a short PATH leaves out',
    { platform: 'linux', env: { PATH: '/bin' }, programs: { '/usr/bin/chromium': '#!/bin/sh\nexec …' } },
    '/usr/bin/chromium',
  ],
  [
    'no script that only tells to install the snap',
    { platform: 'linux', env: { PATH: '/usr/bin' }, programs: { '/usr/bin/chromium-browser': SNAP_STUB } },
    undefined,
  ],
  [
    'the snap itself behind such a script',
    {
      platform: 'linux',
      env: { PATH: '/usr/bin' },
      programs: { '/usr/bin/chromium-browser': SNAP_STUB, '/snap/bin/chromium': 'ELF' },
    },
    '/snap/bin/chromium',
  ],
  [
    "the person's own applications on a Mac",
    {
      platform: 'darwin',
      env: { PATH: '/usr/bin', HOME: '/Users/ada' },
      programs: { [MAC_CHROME]: 'Mach-O' },
    },
    MAC_CHROME,
  ],
  [
    'the Edge that comes with Windows',
    { platform: 'win32', env: { PATH: 'C:\\Windows;.', ...PROGRAM_FILES }, programs: { [EDGE]: 'MZ' } },
    EDGE,
  ],
  [
    'the setting before everything else',
    {
      platform: 'linux',
      env: { PATH: '/a', BROWSER_PATH: '/my/browser' },
      programs: { '/a/google-chrome': 'ELF', '/my/browser': 'ELF' },
    },
    '/my/browser',
  ],
])('finds %s', (_, system, found) => {
  expect(find(system)).toBe(found)
})

// Without the setting, /a/chromium would be found, so this fails if the search ever falls back to
// PATH.
test('says so when the setting leads nowhere, even with another browser there', () => {
  const env = { PATH: '/a', BROWSER_PATH: '/gone' }
  expect(() => find({ platform: 'linux', env, programs: { '/a/chromium': 'ELF' } })).toThrow(
    'BROWSER_PATH names "/gone"',
  )
})
