import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'

const sides = vi.hoisted(() => ({ window: new Set<string>(), engine: new Set<string>() }))
const note = (side: Set<string>) => (channel: string) => void side.add(channel)

vi.mock('../../bridge/socket', () => ({
  request: note(sides.window),
  oneWay: note(sides.window),
  event: () => {},
}))
vi.mock('../../bridge/page', () => ({ pathForFile: vi.fn() }))
vi.mock('./channels', () => ({ handle: note(sides.engine), listen: note(sides.engine), handlers: {} }))

const BRIDGE = fileURLToPath(new URL('../../bridge', import.meta.url))

/** What the shell answers itself. */
const OWN = /^desktop:/

test('the engine answers every channel that the window can use', async () => {
  const groups = readdirSync(BRIDGE).filter(file => !/^(?:index|page|socket|complete)\./.test(file))
  for (const file of groups) await import(join(BRIDGE, file))
  const { registerIpc } = await import('.')
  registerIpc()
  const asked = [...sides.window].filter(channel => !OWN.test(channel))
  expect(asked.length).toBeGreaterThan(100)
  expect(asked.filter(channel => !sides.engine.has(channel))).toEqual([])
  expect([...sides.engine].filter(channel => !sides.window.has(channel))).toEqual([])
}, 60_000)
