/*
 * Drives a real SelfUpdater against a temporary checkout: fingerprints and build scripts run for
 * real, while the installer, the office, the dialog and quitting are replaced. The tests change
 * files or flip the flags that start() hands back, then read the updater's state, either at once
 * or by waiting for its 5 ms polls. Together they follow an offer through waiting, building and
 * restarting, and the ways out of it: putting it off, calling it off and failing.
 */
import { utimesSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd, setEnvironment } from '../../../../test/kit/cleanup'
import { temporaryProject } from '../../../../test/kit/project'
import type { SelfUpdateState } from '../../../shared/channels/updates'
import { startInstaller } from './restart'
import { SelfUpdater } from './selfUpdater'

// The real one would start an app when this process ends.
vi.mock('./restart', async original => ({ ...(await original<object>()), startInstaller: vi.fn() }))

/** A checkout, and one project whose agent is in a turn as long as `busy` says so. */
const start = async (given: { readonly dev?: boolean; readonly script?: string } = {}) => {
  const { dev = false, script = 'process.exit(3)' } = given
  const project = await temporaryProject({
    files: { 'src/main/index.ts': 'one', 'src/main/gone.ts': '', 'scripts/self-update.js': script },
  })
  const agent = { busy: false, held: false }
  const office = { holdTurns: (on: boolean) => void (agent.held = on), idle: () => !agent.busy }
  const sent: SelfUpdateState[] = []
  const quit = vi.fn<(exitCode: number) => void>()
  const dialog = { open: false }
  const updater = new SelfUpdater({
    build: { source: project.folder, dev },
    offices: () => [office],
    send: state => void sent.push(state),
    quit,
    isHeld: () => Promise.resolve(dialog.open),
    idlePollMs: 5,
  })
  // The first check takes the files as they are now for the build's own, so a test must change
  // them after this.
  await updater.start()
  atEnd(() => updater.stop())
  return { project, agent, dialog, sent, quit, updater }
}

const AVAILABLE = { status: 'available', dev: false }
const NONE = { status: 'none' }

test('code that differs from the build’s is offered, until it is put off', async () => {
  const { project, updater } = await start()
  const after = async (change: () => unknown): Promise<SelfUpdateState> => {
    await change()
    await updater.check()
    return updater.state
  }
  const source = join(project.folder, 'src/main/index.ts')
  // A new time makes the file be read again, but its hash is the same.
  expect(await after(() => utimesSync(source, 1, 1))).toEqual(NONE)
  expect(await after(() => project.write({ 'src/main/index.test.ts': '', 'docs/a.md': '' }))).toEqual(NONE)
  expect(await after(() => project.write({ 'src/window/new.tsx': '' }))).toEqual(AVAILABLE)
  // Without the new file the fingerprint is the built one again, so the offer goes by itself.
  expect(await after(() => rm(join(project.folder, 'src/window/new.tsx')))).toEqual(NONE)
  expect(await after(() => rm(join(project.folder, 'src/main/gone.ts')))).toEqual(AVAILABLE)
  // The check that follows finds the very code that was put off, and stays quiet.
  expect(await after(() => updater.dismiss())).toEqual(NONE)
  expect(await after(() => project.write({ 'src/main/index.ts': 'two' }))).toEqual(AVAILABLE)
  // Without git the fingerprint fails, and the check returns before it touches the state: the last
  // offer stands.
  expect(await after(() => rm(join(project.folder, '.git'), { recursive: true }))).toEqual(AVAILABLE)
})

test('the build waits for the agents, who go on when it is called off or fails', async () => {
  const { agent, sent, quit, updater } = await start()
  agent.busy = true
  updater.run('idle')
  expect([updater.state.status, agent.held]).toEqual(['waiting', true])
  // Ignored, since a run is already waiting. Otherwise it would build under the busy agent.
  updater.run('now')
  updater.cancel()
  expect([updater.state, agent.held]).toEqual([AVAILABLE, false])

  updater.run('idle')
  // The next poll finds the agent idle and starts the build. The script prints nothing, so the
  // error falls back to the exit code.
  agent.busy = false
  await vi.waitFor(() => expect(updater.state.status).toBe('failed'))
  expect(sent.slice(-3)).toEqual([
    { status: 'waiting' },
    { status: 'building' },
    { status: 'failed', error: 'The build stopped (exit code 3).' },
  ])
  expect(agent.held).toBe(false)
  // A check leaves a failure in place, so that it can still be read. Only dismissing or another
  // run replaces it.
  await updater.check()
  expect(updater.state.status).toBe('failed')
  updater.dismiss()
  expect(updater.state).toEqual(NONE)
  expect(quit).not.toHaveBeenCalled()
})

test('a restart that was built waits for an open dialog, and can be called off', async () => {
  const { agent, dialog, quit, updater } = await start({ script: '' })
  dialog.open = true
  updater.run('idle')
  await vi.waitFor(() => expect(updater.state).toEqual({ status: 'waiting', forDialog: true }))
  expect(agent.held).toBe(false)
  // Cancelling puts a new state object in place. The first run's dialog loop notices that on its
  // next turn and gives up, though the dialog is closed by then.
  updater.cancel()
  dialog.open = false
  expect(updater.state).toEqual(AVAILABLE)
  updater.run('now')
  await vi.waitFor(() => expect(quit).toHaveBeenCalledWith(0))
  // Twice would mean that the cancelled run had gone on as well.
  expect(quit).toHaveBeenCalledOnce()
  expect(startInstaller).toHaveBeenCalledOnce()
})

test('agents that went on while a dialog was open are waited for once more', async () => {
  const { agent, dialog, quit, updater } = await start({ script: '' })
  dialog.open = true
  updater.run('idle')
  await vi.waitFor(() => expect(updater.state).toEqual({ status: 'waiting', forDialog: true }))
  // The open dialog had released the hold, so a turn could start. Once it closes, the install step
  // sees that nothing is held and waits for idle again.
  agent.busy = true
  dialog.open = false
  await vi.waitFor(() => expect(updater.state).toEqual({ status: 'waiting' }))
  expect([agent.held, quit.mock.calls]).toEqual([true, []])
  agent.busy = false
  await vi.waitFor(() => expect(quit).toHaveBeenCalledWith(0))
})

test('a failed build tells the end of what it printed', async () => {
  const { updater } = await start({ script: "console.error('x'.repeat(9000) + 'why'); process.exit(1)" })
  updater.run('now')
  // The script prints 9003 characters and a line break. Trimming drops the break, and the last
  // 6000 are kept.
  await vi.waitFor(() => expect(updater.state.status).toBe('failed'))
  const { error } = updater.state as { readonly error: string }
  expect([error.length, error.slice(-4)]).toEqual([6000, 'xwhy'])
})

test('under development, the runner starts the engine again', async () => {
  const { updater, quit } = await start({ dev: true })
  updater.run('now')
  // Can be read at once: this path fails before anything is awaited.
  expect(updater.state).toMatchObject({ status: 'failed', error: expect.stringContaining('npm run dev') })
  setEnvironment({ DORVU_DEV_RESTART: '1' })
  updater.run('now')
  expect(quit).toHaveBeenCalledWith(75)
})
