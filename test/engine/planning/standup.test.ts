/** The stand-up by its channels, and the one that the app writes each day by itself. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { startDailyStandups } from '../../../src/main/app/projects/standup'
import { DEFAULT_SETTINGS, saveSettings } from '../../../src/main/app/settings'
import { registerBoard } from '../../../src/main/ipc/board'
import { DAY, HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { userDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { temporaryProject } from '../../kit/project'
import { listedProject } from '../git/listedProject'

registerBoard()

const MORNING = new Date(2026, 2, 5, 8).getTime()

beforeEach(() => {
  // Just the named functions are faked, so `setImmediate` and the like stay real and awaited work
  // can still finish. The clock stands still until a test moves it, which lets times be compared
  // exactly.
  vi.useFakeTimers({
    now: MORNING,
    toFake: ['Date', 'setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'],
  })
  atEnd(() => void vi.useRealTimers())
})

const file = (): string => join(userDataFolder(), 'standup.json')
const written = (): unknown => JSON.parse(readFileSync(file(), 'utf8'))

test('counts from the last one, and names only the cards that others still wait for', async () => {
  const { office, ask } = await listedProject((await temporaryProject({ git: false })).folder)
  const add = (id: string, fields: object): void =>
    office.act({ type: 'card_save', card: { id, title: id, description: '', ...fields } })
  add('a', { column: 'done' })
  add('b', { column: 'doing', assignee: 'me' })
  // `a` is done already, so the reason for `c` to wait names `b` alone.
  add('c', { column: 'todo', blockedBy: ['a', 'b'] })
  // Closed, but nobody did them.
  for (const closing of [{ mergedInto: 'b' }, { splitInto: ['b', 'c'] }, { doneNote: 'Closed · not merged' }])
    office.saveCard({ id: office.saveCard({ title: 'closed', column: 'done' }).id, ...closing })
  // No stand-up was written before, so the count goes back one day. The three closed cards must be
  // missing from `done`: `toMatchObject` wants arrays of the same length.
  const expected = {
    since: MORNING - DAY,
    projects: [
      {
        projectId: 'shop',
        done: ['a'],
        doing: [{ title: 'b', who: 'you' }],
        blocked: [{ title: 'c', why: 'waiting on b' }],
      },
    ],
  }
  expect(await ask('standup:get')).toMatchObject({ summaries: {}, ...expected })
  const summaries = { shop: 'Done: “a”.\nIn progress: “b” (you).\nBlocked: “c” (waiting on b).' }
  expect(await ask('standup:generate')).toMatchObject({ at: MORNING, summaries, ...expected })
  // From here the stand-up of 8:00 is the starting point. `a` was finished at that very moment,
  // which doesn't count as later, so `done` is empty.
  vi.setSystemTime(MORNING + HOUR)
  expect(await ask('standup:get')).toMatchObject({
    at: MORNING,
    since: MORNING,
    summaries,
    projects: [{ done: [] }],
  })
  // Each of these counts as no stand-up at all: at 9:00 the count starts at 9:00 of the day
  // before, as it does without a file.
  for (const damaged of ['{"at":1,', '{"at":"today","summaries":{}}', '{"at":1,"summaries":[]}', '[]']) {
    writeFileSync(file(), damaged)
    expect(await ask('standup:get')).toMatchObject({ summaries: {}, since: MORNING + HOUR - DAY })
  }
})

test('writes itself once a day while that is wanted, also across a restart and over a damaged file', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { office } = await listedProject((await temporaryProject({ git: false })).folder)
  office.act({ type: 'card_save', card: { id: 'a', title: 'a', description: '', column: 'doing' } })
  const gathers = vi.spyOn(office, 'standupData')
  startDailyStandups()
  vi.advanceTimersByTime(HOUR)
  expect(gathers).not.toHaveBeenCalled()

  // The timers already run, so the setting has to be looked up while they do; switching it on
  // needs no new start.
  saveSettings({ ...DEFAULT_SETTINGS, standupDaily: true })
  vi.advanceTimersByTime(HOUR)
  const first = written()
  startDailyStandups() // as the next start of the app does
  vi.advanceTimersByTime(12 * HOUR)
  expect(written()).toEqual(first)

  // It is 22:00 now. A file that can't be read doesn't pass for today's stand-up, so it is
  // replaced within half an hour.
  writeFileSync(file(), '{')
  vi.advanceTimersByTime(30 * MINUTE)
  const mended = written()
  expect(mended).toMatchObject({ summaries: { shop: 'In progress: “a” (nobody).' } })
  vi.advanceTimersByTime(HOUR)
  expect(written()).toEqual(mended)
  // This goes from 23:30 to 11:30 the next morning. The mended stand-up is less than 24 hours old
  // by then, so it is the new date that brings the next one.
  vi.advanceTimersByTime(12 * HOUR)
  expect(written()).not.toEqual(mended)
})
