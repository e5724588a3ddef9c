/*
 * Checks how attention items turn into sounds, notifications and window moves. The window's
 * functions and the sound player are replaced with ones that push a word onto one shared `effects`
 * array, so a test can compare what happened and in which order. Settings are really saved, into a
 * temporary user data folder, and `app.win` is set before each test because the alerts reach the
 * window through it. With `hiddenWindow` on, the outcome is read from `recordedAlerts` instead.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../../../test/kit/cleanup'
import { temporaryFolder } from '../../../../test/kit/project'
import { unopenedWindow } from '../../../../test/kit/unopenedWindow'
import type { Settings } from '../../../shared/app/settings'
import { setUserDataFolder } from '../../../shell/folders'
import { DEFAULT_SETTINGS, saveSettings } from '../settings'
import { app } from '../state'
import { chime, deliver, isLooking, noticeOf, recordedAlerts } from './alerts'
import type { AttentionItem } from './attentionGate'

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use has to be made in
 * `vi.hoisted`.
 */
const effects = vi.hoisted((): string[] => [])
const window = vi.hoisted(() => ({ hiddenWindow: false, showWindow: () => effects.push('show') }))

// The factory gives the object itself, so a test that sets `hiddenWindow` changes what the alerts
// read.
vi.mock('../window', () => window)
vi.mock('./sounds', () => ({ playSound: (sound: string) => effects.push(sound) }))

const win = unopenedWindow()
const notify = vi.spyOn(win, 'notify').mockImplementation(() => effects.push('notify'))
const send = vi.spyOn(win, 'send').mockImplementation(channel => effects.push(channel))

beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  app.win = win
  window.hiddenWindow = false
  // Emptied in place, since the replaced functions and the alerts module hold these same arrays.
  // `clearAllMocks` forgets the calls but leaves the implementations.
  effects.length = 0
  recordedAlerts.length = 0
  vi.clearAllMocks()
})

const item = (agentName: string, text: string, more: Partial<AttentionItem> = {}): AttentionItem => ({
  project: { id: 'p', name: 'Shop', folder: '/shop' },
  agentId: agentName.toLowerCase(),
  agentName,
  reason: 'finished',
  text,
  ...more,
})

test('words of one item and of several', () => {
  const ann = item('Ann', ' **Wrote**\n\n- the  [text](text.md) ')
  const bo = item('Bo', 'Set the prices')
  expect(noticeOf([ann], 'simple')).toEqual({
    title: 'Ann · Shop',
    subtitle: 'Finished',
    body: 'Wrote the text',
  })
  expect(noticeOf([ann, bo], 'simple')).toEqual({
    title: '2 people finished',
    subtitle: 'Finished',
    body: 'Ann: Wrote the text · Bo: Set the prices',
  })
  expect(noticeOf([ann, bo], 'developer').title).toBe('2 agents finished')
  expect(noticeOf([item('Ann', 'Stopped: Mail', { reason: 'stopped' })], 'simple').subtitle).toBe('Stopped')
  // Items are counted by project and agent id, so two from one agent keep the agent's name in the
  // title and out of the body.
  const ask = { ...ann, reason: 'needs_you' } as const
  expect(noticeOf([ask, { ...ask, text: 'Which one?' }], 'simple')).toEqual({
    title: 'Ann · Shop',
    subtitle: 'Needs you',
    body: 'Wrote the text · Which one?',
  })
  expect(noticeOf([ask, { ...bo, reason: 'needs_you' }], 'developer').title).toBe('2 agents need you')
})

// 180 characters stay whole; 200 are cut to 180 and an ellipsis. 179 letters and two emoji are 181
// code points, so the cut keeps the first emoji, where counting UTF-16 units would split it.
test.each([
  ['a'.repeat(180), 'a'.repeat(180)],
  ['a'.repeat(200), `${'a'.repeat(180)}…`],
  [`${'a'.repeat(179)}🙂🙂`, `${'a'.repeat(179)}🙂…`],
])('cuts a long text: %s', (text, body) => {
  expect(noticeOf([item('Ann', text)], 'simple').body).toBe(body)
})

const ALL = { chime: true, notify: true, switchTo: true, bringToFront: true }
const NONE = { chime: false, notify: false, switchTo: false, bringToFront: false }

test.each<[string, Partial<Settings>, string[]]>([
  ['as delivered', {}, ['Glass', 'notify']],
  ['everything', { needsYou: ALL, sound: 'Frog' }, ['Frog', 'notify', 'app:navigate', 'show']],
  ['nothing', { needsYou: NONE }, []],
  ['do not disturb', { needsYou: ALL, status: 'dnd' }, []],
  ['a choice that is missing', { needsYou: undefined }, ['Glass', 'notify']],
])('does what the settings say: %s', (_, chosen, expected) => {
  // Everything is off for `finished`, so whatever happens here comes from the `needsYou` choice
  // or, where that is missing, from its defaults.
  saveSettings({ ...DEFAULT_SETTINGS, finished: NONE, ...chosen })
  chime('needs_you')
  deliver([item('Ann', 'Which colour?', { reason: 'needs_you' })])
  expect(effects).toEqual(expected)
})

test('a click on a notification shows what it is about', () => {
  saveSettings(DEFAULT_SETTINGS)
  deliver([item('Ann', 'Which colour?', { reason: 'needs_you', key: 'card:7' })])
  const notice = notify.mock.calls[0]?.[0]
  // The notice is silent because `chime` plays the sound separately; the subtitle becomes the
  // body's first line.
  expect(notice).toMatchObject({ title: 'Ann · Shop', body: 'Needs you\nWhich colour?', silent: true })
  notice?.onClick()
  expect(effects).toEqual(['notify', 'show', 'app:navigate'])
  expect(send).toHaveBeenCalledWith('app:navigate', 'p', 'ann', { force: true, cardId: '7' })
})

test('a hidden window keeps a record instead', () => {
  window.hiddenWindow = true
  saveSettings(DEFAULT_SETTINGS)
  chime('finished')
  // The `autopilot:` prefix alone picks the view; what follows it isn't passed on, unlike a card's
  // id.
  deliver([item('Ann', 'Text', { key: 'autopilot:1' })])
  expect(notify).not.toHaveBeenCalled()
  const [sounded, posted] = recordedAlerts
  expect(sounded).toMatchObject({ kind: 'chime', reason: 'finished' })
  expect(posted).toMatchObject({ projectId: 'p', agentId: 'ann', title: 'Ann · Shop', body: 'Text' })
  if (posted?.kind === 'notification') posted.open()
  expect(send).toHaveBeenCalledWith('app:navigate', 'p', 'ann', { force: true, view: 'autopilot' })
})

test('the person looks at a window that has focus and isn’t minimised', () => {
  const state = { focused: true, visible: true }
  vi.spyOn(win, 'focused', 'get').mockImplementation(() => state.focused)
  vi.spyOn(win, 'visible', 'get').mockImplementation(() => state.visible)
  expect(isLooking()).toBe(true)
  state.visible = false
  expect(isLooking()).toBe(false)
  // Once the window is hidden, its focus no longer counts and the environment variable decides.
  window.hiddenWindow = true
  state.visible = true
  expect(isLooking()).toBe(false)
  setEnvironment({ TEST_WINDOW_FOCUSED: '1' })
  expect(isLooking()).toBe(true)
})
