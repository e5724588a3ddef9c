/**
 * Has several computers in this process, each with a line, a date and timers of its own. Whoever loads the engine imports this
 * first.
 */
import { vi } from 'vitest'
import { atFileEnd } from '../../kit/cleanup'
import { clock } from '../core/clock'
import { fetchAtHome, LineSocket } from '../core/line'
import { OWN_TIMERS } from '../core/ownTimers'
import { programs } from '../core/programs'

const [CLOCK, PROGRAMS, SECRETS] = ['../core/clock', '../core/programs', '../../../src/shell/secrets']

/** The walk's own clock. Whoever else asks for it from here on can't begin or end the time. */
export const walkClock = clock

const shared = Object.assign(Object.create(clock), { start: () => undefined, stop: () => undefined })

vi.doMock(CLOCK, () => ({ clock: shared }))
// Or each app that is loaded would start a shell of its own.
vi.doMock(PROGRAMS, () => ({ programs }))
vi.doMock('ws', async original => ({ ...(await original<object>()), WebSocket: LineSocket }))
// A keychain is the whole system's, and slow.
vi.doMock(SECRETS, () => ({
  encrypt: async (text: string) => Buffer.from(text),
  decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString(),
}))

vi.stubGlobal('fetch', fetchAtHome)
for (const [name, timer] of Object.entries(OWN_TIMERS)) vi.stubGlobal(name, timer)

// Other files run in this process, too. The kit puts the globals back.
atFileEnd(() => {
  for (const module of [CLOCK, PROGRAMS, SECRETS, 'ws']) vi.doUnmock(module)
})
