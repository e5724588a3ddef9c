import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'

type Member = { readonly kind: 'request' | 'one-way' | 'event'; readonly channel: string }

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use must be hoisted along with
 * it.
 */
const member = vi.hoisted(() => (kind: Member['kind']) => (channel: string) => ({ kind, channel }))
vi.mock('../../bridge/socket', () => ({
  request: member('request'),
  oneWay: member('one-way'),
  event: member('event'),
}))
vi.mock('../../bridge/page', () => ({ pathForFile: vi.fn(), keepPageInPlace: vi.fn() }))
vi.mock('../../bridge/embeddedPages', () => ({ embeddedPages: {}, closeEarlierPages: vi.fn() }))

const answered = vi.hoisted(() => new Set<string>())
const answer = vi.hoisted(() => (channel: string) => void answered.add(channel))
vi.mock('./channels', () => ({ handle: answer, listen: answer, handlers: {} }))

const SOURCE = fileURLToPath(new URL('../..', import.meta.url))

/** What no screen offers. */
const WITHOUT_A_SCREEN = [
  'board:consolidate',
  'card:flesh-out',
  'git:branchFileDiff',
  'git:discardHunk',
  'git:switchBranch',
  'project:detect',
  'setup:install',
  'setup:progress',
  'setup:tools',
]

test('every channel has both its ends', async () => {
  await import(join(SOURCE, 'bridge/index.ts'))
  // Loading the bridge leaves its members on the global object as `app`, and the test reads them
  // from there.
  const bridge = Object.entries(Reflect.get(globalThis, 'app') as Record<string, Partial<Member>>)
  const { registerIpc } = await import('.')
  registerIpc()
  const engine = sourceOf('main')
  const window = sourceOf('window')

  const asked: string[] = []
  const neverSent: string[] = []
  const neverUsed: string[] = []
  for (const [name, { kind, channel }] of bridge) {
    if (!channel) continue // The shell's own.
    // Requests and one-way messages need a handler. An event needs a `send(` in the engine with
    // the channel written out in single quotes right after it, as a name put together at run time
    // isn't found.
    if (kind !== 'event') asked.push(channel)
    else if (!new RegExp(`\\bsend\\(\\s*'${channel}'`).test(engine)) neverSent.push(channel)
    if (!new RegExp(`\\.${name}\\b`).test(window)) neverUsed.push(channel)
  }
  // Keeps the comparisons below from passing on a bridge that came out nearly empty.
  expect(asked.length).toBeGreaterThan(100)
  expect([...answered].toSorted()).toEqual(asked.toSorted())
  expect(neverSent).toEqual([])
  // The match is exact and in sorted order: a channel that gets a screen must leave the list, and
  // a new entry must go in at its alphabetical place.
  expect(neverUsed.toSorted()).toEqual(WITHOUT_A_SCREEN)
})

/** All the code of one half, without its tests. */
const sourceOf = (half: string): string => {
  const folder = join(SOURCE, half)
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(file => /(?<!\.test)\.tsx?$/.test(file))
    .map(file => readFileSync(join(folder, file), 'utf8'))
    .join('\n')
}
