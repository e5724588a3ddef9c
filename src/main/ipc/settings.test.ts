/*
 * Calls the settings channels as the window would and follows a chosen view on its way to the
 * person's profile on the server. The server call fails by default, so a view counts as unsent
 * until a test lets one call succeed. Settings go to a fresh temporary folder before each test,
 * and starting sound programs is mocked.
 */
import { execFile } from 'node:child_process'
import { setImmediate, setTimeout } from 'node:timers/promises'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import type { View } from '../../shared/app/view'
import { setUserDataFolder } from '../../shell/folders'
import { DEFAULT_SETTINGS, getSettings, saveSettings } from '../app/settings'
import { setMyView } from '../server/teamState'
import { syncView } from '../server/viewSync'
import { handlers } from './channels'
import { registerSettings } from './settings'

// The rest of the module stays real; just the call that would play a sound is replaced.
vi.mock('node:child_process', async original => ({ ...(await original<object>()), execFile: vi.fn() }))
vi.mock('../server/teamState', async original => ({
  ...(await original<object>()),
  setMyView: vi.fn(() => Promise.reject(new Error('No network'))),
}))
vi.mock('../app/window', () => ({ hiddenWindow: false }))

beforeAll(registerSettings)

// Clearing forgets the recorded calls but keeps the rejecting default of `setMyView`. The defaults
// are saved directly and not through the channel, so this reset shares no view.
beforeEach(async () => {
  vi.clearAllMocks()
  setUserDataFolder(await temporaryFolder())
  saveSettings(DEFAULT_SETTINGS)
})

test.each<[string, View, number]>([
  ['another view', 'developer', 1],
  ['the same view', 'simple', 0],
])('the person’s profile hears of a new view: %s', async (_, mode, times) => {
  const settings = { ...DEFAULT_SETTINGS, view: { ...DEFAULT_SETTINGS.view, mode } }
  handlers.request('settings:set', [settings])
  expect(handlers.request('settings:get', [])).toEqual(settings)
  // Lets work that the handler left in the background get going. Without this the case of 0 calls
  // could pass merely because it was checked too early.
  await setImmediate()
  expect(setMyView).toHaveBeenCalledTimes(times)
})

test('a view that was chosen without a network stays, and reaches the profile later', async () => {
  const settings = { ...DEFAULT_SETTINGS, view: { ...DEFAULT_SETTINGS.view, mode: 'developer' } }
  handlers.request('settings:set', [settings])
  await vi.waitFor(() => expect(setMyView).toHaveBeenCalledOnce())
  const known = { server: '', signedIn: true, teams: [], view: 'simple' } as const
  // A state without a sign-in must not use up the view that still waits to be sent.
  syncView({ server: '', signedIn: false, teams: [], isAway: true }) // The app has started without it too.
  vi.mocked(setMyView).mockResolvedValueOnce()
  // The profile says 'simple' while 'developer' is still unsent. The unsent choice wins and is
  // sent again, this time with success.
  syncView(known)
  await vi.waitFor(() => expect(setMyView).toHaveBeenCalledTimes(2))
  expect([getSettings(), vi.mocked(setMyView).mock.lastCall]).toEqual([settings, ['developer']])
  // Now nothing is unsent, so the same profile state is taken as news and its 'simple' replaces
  // the local view.
  syncView(known)
  expect(getSettings().view.mode).toBe('simple')
})

test('of two views that are chosen one right after the other, the profile keeps the latter', async () => {
  const kept: View[] = []
  // Stands for a server that takes `ms` to store a view, so `kept` shows the order in which views
  // arrive and not the order in which they were chosen.
  const keep = (ms: number) => async (view: View) => {
    await setTimeout(ms)
    kept.push(view)
  }
  const choose = (mode: View): unknown =>
    handlers.request('settings:set', [{ ...DEFAULT_SETTINGS, view: { ...DEFAULT_SETTINGS.view, mode } }])
  // The first call takes 50 ms and the second none. Sent side by side, they would arrive as
  // 'simple', 'developer' and leave the profile with the older choice.
  vi.mocked(setMyView).mockImplementationOnce(keep(50)).mockImplementationOnce(keep(0))
  choose('developer')
  // The second choice must come while the first is under way, or the two would never overlap.
  await vi.waitFor(() => expect(setMyView).toHaveBeenCalledOnce())
  choose('simple')
  await vi.waitFor(() => expect(kept).toEqual(['developer', 'simple']))
})

// The list around good settings is passed on whole, as not every case here is a list. It shows
// that being an object isn't enough.
test.each([null, undefined, 'dark', [DEFAULT_SETTINGS]])('%j never becomes the settings', value => {
  expect(() => handlers.request('settings:set', [value])).toThrow("These settings can't be saved.")
  expect(getSettings()).toEqual(DEFAULT_SETTINGS)
})

test('plays only the sounds there are', () => {
  // A name that isn't a known sound must not end up in the path given to the player.
  handlers.message('settings:test-sound', ['../../../tmp/Ping'])
  expect(execFile).not.toHaveBeenCalled()
  handlers.message('settings:test-sound', ['Ping'])
  expect(vi.mocked(execFile).mock.calls[0]?.[1]).toEqual(['/System/Library/Sounds/Ping.aiff'])
})
