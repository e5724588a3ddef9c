import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { atEnd } from '../../../../test/kit/cleanup'
import type { SetupTool } from '../../../shared/channels/setup'
import { type InstallDeps, installDeps } from './installDeps'
import { installTool } from './installTool'

/** A Mac that has some things. What an installer brings is there after a while. */
const onMac = async (tool: SetupTool, there: readonly string[], more: Partial<InstallDeps> = {}) => {
  const has = new Set(there)
  const told: string[] = []
  const result = await installTool(
    tool,
    ({ state, message, percent }) => told.push([state, message, percent].join(' ').trim()),
    {
      ...installDeps,
      platform: 'darwin',
      which: command => (has.has(command) ? `/bin/${command}` : undefined),
      run: async file => (file !== 'xcode-select' || has.has('xcode') ? '1.2.3' : undefined),
      spawn: async (file, _, onLine) => {
        onLine?.('==> Downloading https://example.com/bottles/git.tar.gz')
        if (file === '/bin/brew') has.add(tool)
        // For `xcode-select` this is a failure that says "already installed", which counts as no
        // failure: the wait for the person goes on.
        return { ok: file === '/bin/brew', output: 'They are already installed.' }
      },
      sleep: async () => void has.add(tool),
      ...more,
    },
  )
  return { result, told }
}

// Homebrew is passed over for git as long as `xcode` is missing.
test("git comes with Apple's tools, or from Homebrew when they are there", async () => {
  expect((await onMac('git', ['brew'])).told).toEqual([
    "installing Opening Apple's installer…",
    expect.stringMatching(/^waiting Apple's installer is open/),
    'done Git is installed.',
  ])
  expect((await onMac('git', ['brew', 'xcode'])).told).toContain('installing Downloading git.tar.gz')
})

/**
 * The message alone doesn't tell why; the sentence about the internet depends on the cause being
 * read too.
 */
const offline = new TypeError('fetch failed', { cause: new Error('getaddrinfo ENOTFOUND nodejs.org') })

// With a poll every 4000 ms, `waitMs: 8000` allows two waits that bring nothing, and the third
// look gives up.
test.each<[SetupTool, Partial<InstallDeps>, string]>([
  [
    'xcode',
    { sleep: async () => undefined, waitMs: 8000 },
    "Apple's developer tools didn't finish installing.",
  ],
  ['node', { fetchText: () => Promise.reject(offline) }, "Couldn't reach the internet to download Node.js."],
  ['node', { platform: 'linux' }, "Couldn't install Node.js."],
])('a failed install of %s is one sentence: %#', async (tool, deps, sentence) =>
  expect((await onMac(tool, [], deps)).result).toMatchObject({
    ok: false,
    error: expect.stringContaining(sentence),
  }),
)

// The second package doesn't match its checksum and is removed unopened. The third version is
// refused by its pattern, before it can become part of an address or a path.
test.each([
  ['v22.1.0', 'package', true],
  ['v22.1.0', 'changed on the way', false],
  ['v1/../../x', 'package', false],
])("Node.js's package %s with %j in it is opened: %s", async (version, body, isOpened) => {
  // The list promises the sum of `package` whatever body is served.
  const sum = createHash('sha256').update('package').digest('hex')
  const answerTo = (path = ''): string => {
    if (path.endsWith('index.json'))
      return JSON.stringify([
        { version: 'v23.0.0', lts: false },
        { version, lts: 'Jod' },
      ])
    return path.endsWith('SHASUMS256.txt') ? `${sum}  node-${version}.pkg\n` : body
  }
  const server = createServer(({ url }, response) => response.end(answerTo(url))).listen(0, '127.0.0.1')
  atEnd(() => server.close())
  await once(server, 'listening')
  // Only the path of the real address is kept, so the server sees the same requests as the release
  // site would.
  const here = (url: string) =>
    `http://127.0.0.1:${(server.address() as AddressInfo).port}${new URL(url).pathname}`
  const opened: string[] = []
  const { result, told } = await onMac('node', [], {
    fetchText: url => installDeps.fetchText(here(url)),
    download: (url, ...rest) => installDeps.download(here(url), ...rest),
    open: async file => void opened.push(readFileSync(file, 'utf8')),
  })
  expect([result.ok, opened]).toEqual([isOpened, isOpened ? ['package'] : []])
  // The body is 7 bytes and arrives with its length, so 7 of 7 gives the 100.
  if (isOpened) expect(told).toContain('installing Downloading Node.js 22.1.0… 100')
})
