/*
 * Checks how settings are read from disk, completed, saved and applied, and when the first run
 * begins. Each test writes a settings file into a fresh folder or leaves it out, loads it, and
 * looks at the record in force and at what was applied. The settings live in module state, so a
 * test has to load before it reads them or begins a first run.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { setUserDataFolder } from '../../shell/folders'
import { appView, askBeforeSteps } from '../basics/appView'
import {
  appearance,
  beginFirstRunIfNew,
  DEFAULT_SETTINGS,
  getSettings,
  loadSettings,
  saveSettings,
} from './settings'

let file: string

beforeEach(async () => {
  const folder = await temporaryFolder()
  setUserDataFolder(folder)
  file = join(folder, 'settings.json')
  setEnvironment({ APP_VIEW_DEFAULT: undefined, FIRST_RUN_ANSWERED: undefined })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

/**
 * Text goes into the file as it is, so that a test can also save broken JSON.
 */
const load = (saved: unknown) => {
  writeFileSync(file, typeof saved === 'string' ? saved : JSON.stringify(saved))
  return loadSettings()
}

/**
 * The default settings name no view mode; loading adds it, and with no default in the environment
 * it is 'simple'.
 */
const DEFAULTS = { ...DEFAULT_SETTINGS, view: { ...DEFAULT_SETTINGS.view, mode: 'simple' } }

test('fills in what the file lacks and keeps the rest', () => {
  const saved = {
    sound: 'Gong',
    finished: { chime: false },
    view: { mode: 'developer', colorTheme: 'nord' },
    askBeforeSteps: true,
    later: 1,
  }
  expect(load(saved)).toEqual({
    ...DEFAULTS,
    finished: { ...DEFAULTS.finished, chime: false },
    view: { ...DEFAULTS.view, mode: 'developer', colorTheme: 'nord' },
    askBeforeSteps: true,
    later: 1,
  })
  // The saved view has no light or dark choice of its own: 'dark' comes from the colour theme.
  expect([appView(), askBeforeSteps(), appearance()]).toEqual(['developer', true, 'dark'])
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(saved)
})

test.each<[string, unknown]>([
  ['text that is no JSON', '{"sound":"Pi'],
  ['a list', [1]],
  [
    'records that are none',
    { finished: 7, needsYou: null, chat: true, view: null, keys: null, customThemes: 3, firstRun: null },
  ],
])('starts on the defaults with %s', (_, saved) => {
  expect(load(saved)).toEqual(DEFAULTS)
  expect(appearance()).toBe('system')
})

test('leaves out what would keep the window from showing', () => {
  const customThemes = [null, { id: 'a' }, { id: 'b', label: 'B', dark: null }]
  // One bad value costs only its own key binding or theme, but a first run with a bad name is
  // dropped whole. The theme list was a list, so it ends up empty rather than undefined.
  const unsound = { keys: { viewBoard: 5 }, customThemes, firstRun: { step: 'name', name: 5 } }
  expect(load(unsound)).toEqual({ ...DEFAULTS, customThemes: [] })
})

test('an appearance that nobody knows is the system’s', () => {
  // Loading keeps the 7 in the record; only appearance() narrows it to system, light or dark.
  load({ view: { theme: 7 } })
  expect(appearance()).toBe('system')
  load({ view: { colorTheme: 'mine' }, customThemes: [null, { id: 'mine', kind: 'sepia' }] })
  expect(appearance()).toBe('system')
})

// The first known view wins, the saved one before the environment's: 'expert' is none, so
// 'developer' by default takes its place.
test.each([
  [undefined, undefined, 'simple'],
  ['expert', undefined, 'simple'],
  ['expert', 'developer', 'developer'],
  ['simple', 'developer', 'simple'],
  [undefined, 'expert', 'simple'],
])('a saved view %s with %s by default is %s', (mode, byDefault, view) => {
  setEnvironment({ APP_VIEW_DEFAULT: byDefault })
  expect(load({ view: { mode } }).view.mode).toBe(view)
  expect(appView()).toBe(view)
})

test('a save puts the record in force as it is', () => {
  loadSettings()
  const record = {
    ...DEFAULT_SETTINGS,
    view: { theme: 'light', agentSubtitle: 'last', mode: 'developer' },
  } as const
  saveSettings(record)
  // The very same object comes back only while FIRST_RUN_ANSWERED isn't '1'; with it, getSettings
  // may return a copy.
  expect(getSettings()).toBe(record)
  expect([appView(), appearance()]).toEqual(['developer', 'light'])
  expect(loadSettings()).toEqual(record)
})

// Each row gives the file's text, the number of open projects, the environment and the first run
// expected. A damaged file still counts as having used the app, since only its existence is asked.
test.each([
  ['a new person', undefined, 0, {}, { step: 'welcome' }],
  ['someone with projects', undefined, 1, {}, undefined],
  ['someone who has settings', '{}', 0, {}, undefined],
  ['someone whose settings are damaged', '{', 0, {}, undefined],
  ['who leaves it out', undefined, 0, { FIRST_RUN_ANSWERED: '1' }, undefined],
  [
    'who leaves it out once it has begun',
    '{"firstRun":{"step":"connect"}}',
    0,
    { FIRST_RUN_ANSWERED: '1' },
    { step: 'connect', done: true },
  ],
])('begins the first run only for a new person: %s', (_, saved, projects, environment, firstRun) => {
  setEnvironment(environment)
  if (saved) writeFileSync(file, saved)
  // Loading notes whether a file exists, so it must come after the write and before the first run
  // is decided.
  loadSettings()
  beginFirstRunIfNew(projects)
  expect(getSettings().firstRun).toEqual(firstRun)
  // Loading alone writes nothing; a file that wasn't there appears only when a first run is noted.
  expect(existsSync(file)).toBe(Boolean(saved ?? firstRun))
})

test('a first run begins also where nothing can be written', () => {
  rmSync(dirname(file), { recursive: true })
  // With a file where the folder was, the save fails, and the first run is then kept in memory
  // only.
  writeFileSync(dirname(file), 'A file in the place of the folder')
  loadSettings()
  beginFirstRunIfNew(0)
  expect(getSettings().firstRun).toEqual({ step: 'welcome' })
})

// Open projects end a first run only at 'welcome', with no project and no business being added;
// any other stays as it was.
test.each([
  ['has projects', { step: 'welcome' }, 1, { step: 'welcome', done: true }],
  ['has none yet', { step: 'welcome' }, 0, { step: 'welcome' }],
  ['adds a business', { step: 'welcome', adding: true }, 1, { step: 'welcome', adding: true }],
  ['is about to brief the manager', { step: 'brief', projectId: 'p' }, 1, { step: 'brief', projectId: 'p' }],
] as const)('a first run that nobody saw is over for who %s', (_, firstRun, projects, expected) => {
  load({ firstRun })
  beginFirstRunIfNew(projects)
  expect(getSettings().firstRun).toEqual(expected)
})
