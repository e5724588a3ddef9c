/**
 * Puts the walk's clock, disk, programs and model in the place of the real ones, for all of the engine that is loaded after this.
 * So whoever loads the engine imports this first.
 */
import { vi } from 'vitest'
import { atFileEnd } from '../../kit/cleanup'
import { clock } from './clock'
import { disk } from './disk'
import { model } from './model'
import { programs } from './programs'

const [TIMERS, SDK, PROGRAMS] = [
  '../../../src/main/basics/timers',
  '../../../src/main/runtimes/agentSdk',
  '../../../src/main/runtimes/runProgram',
]

vi.doMock(TIMERS, () => clock.timers)
vi.doMock(SDK, () => ({ agentSdk: async () => model.sdk }))
vi.doMock(PROGRAMS, programs.engine)
vi.doMock('node:fs', disk.fs)
vi.doMock('node:fs/promises', disk.promises)

// Other files run in this process, too.
atFileEnd(() => {
  for (const module of [TIMERS, SDK, PROGRAMS, 'node:fs', 'node:fs/promises']) vi.doUnmock(module)
})
