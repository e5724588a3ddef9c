/*
 * Runs the changelog on real files in temporary projects, then checks how entries are chosen and
 * worded without any file. The file tests add raw lines beside `appendChangelog` and compare what
 * `readChangelog` makes of both. `entry` supplies entries with a fixed time and a padded summary,
 * so the tables below can state exact results.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { appendChangelog, contextFor, entryText, readChangelog } from './changelog'

test('entries are kept as they were written, whatever stands between them', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, DATA_FOLDER, 'changelog.jsonl')
  expect(readChangelog(folder)).toEqual([])
  // Reading must not create the file, so a project without entries stays as it was.
  expect(existsSync(file)).toBe(false)
  // `JSON.stringify` leaves out the undefined title, and `toEqual` treats a missing field and an
  // undefined one alike.
  const first = appendChangelog(folder, {
    kind: 'note',
    agentId: 'ada',
    summary: 'Look out.',
    title: undefined,
  })
  const text = readFileSync(file, 'utf8')
  expect(text).toBe(`${JSON.stringify(first)}\n`)
  expect(first.id).toMatch(/^[0-9a-f]{8}$/)
  // Valid JSON that is no record, a record without summary and time, and a line that breaks off.
  // The last has no line end, so the next entry must not be joined to it, or it would be lost too.
  appendFileSync(file, 'null\n{"id":"x"}\n{"id":"cut off')
  const second = appendChangelog(folder, { kind: 'failed', agentId: 'ada', summary: '', costUsd: 0 })
  expect(readChangelog(folder)).toEqual([first, second])
  expect(readFileSync(file, 'utf8').startsWith(text)).toBe(true)
})

test('a changelog that can’t be read is empty, and one that can’t be written says so', async () => {
  const folder = await temporaryFolder()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  // A folder in the file's place makes both reading and writing fail.
  mkdirSync(join(folder, DATA_FOLDER, 'changelog.jsonl'), { recursive: true })
  expect(readChangelog(folder)).toEqual([])
  expect(log).toHaveBeenCalled()
  expect(() => appendChangelog(folder, { kind: 'note', agentId: 'ada', summary: '' })).toThrow('EISDIR')
  // With the project folder gone, the error must name it, and nothing may be created in its place.
  const gone = join(folder, 'gone')
  expect(() => appendChangelog(gone, { kind: 'note', agentId: 'ada', summary: '' })).toThrow(gone)
  expect(existsSync(gone)).toBe(false)
  writeFileSync(join(folder, 'file'), '')
  expect(readChangelog(join(folder, 'file'))).toEqual([])
})

test('an entry from elsewhere keeps only what can be shown', async () => {
  const folder = await temporaryFolder()
  appendChangelog(folder, { kind: 'note', agentId: 'ada', summary: 'Mine' })
  // The missing id is made from `at`, so 1 gives '1'. `kind` and `agentId` fall back to 'note' and
  // an empty text, and the other odd fields go.
  const odd = { at: 1, summary: 'Theirs', kind: {}, agentId: 5, taskId: {}, workNotes: ['x'], cardId: 'c' }
  appendFileSync(join(folder, DATA_FOLDER, 'changelog.jsonl'), JSON.stringify(odd))
  expect(readChangelog(folder)[1]).toEqual({
    id: '1',
    at: 1,
    summary: 'Theirs',
    kind: 'note',
    agentId: '',
    cardId: 'c',
  })
})

/**
 * Months count from zero, so this is 31 January, a minute before midnight UTC. A date taken in a
 * zone east of that would already say February.
 */
const entry = (kind: ChangelogEntry['kind'], more: Partial<ChangelogEntry> = {}): ChangelogEntry => ({
  id: kind,
  at: Date.UTC(2030, 0, 31, 23, 59),
  kind,
  agentId: 'ada',
  cardId: 'c',
  summary: ' Did it. ',
  ...more,
})

// In the second row the last finish is at index 4: the notes at 0 and 3 stay, the first finish and
// the review go, and all from 4 on stays. Without a finish, as in the third row, only notes and
// reports are left.
test.each<{ readonly of: readonly ChangelogEntry['kind'][]; readonly left: string }>([
  { of: ['note', 'finished', 'review', 'note'], left: 'note finished review note' },
  { of: ['note', 'finished', 'review', 'note', 'finished', 'failed'], left: 'note note finished failed' },
  { of: ['note', 'failed', 'migrated', 'review'], left: 'note migrated' },
])('of $of, a card leaves $left', ({ of, left }) => {
  // This finish belongs to another card. Were it counted, it would turn up in each result.
  const entries = [...of.map(kind => entry(kind)), entry('finished', { cardId: 'other' })]
  expect(
    contextFor(entries, 'c')
      .map(({ kind }) => kind)
      .join(' '),
  ).toBe(left)
})

// A blank summary, an empty list of files and a cost of 0 leave no line at all. `cardTitle` goes
// before `title`, and without either the heading says '(no card)'.
test.each<[ChangelogEntry, string | undefined, string]>([
  [
    entry('finished', { cardTitle: 'Log in', title: 'x', files: ['a.ts', 'b.ts'], costUsd: 1.234 }),
    'Ada',
    '### Finished: Log in (Ada, 2030-01-31)\nDid it.\nFiles: a.ts, b.ts\nCost: $1.23',
  ],
  [
    entry('failed', { summary: ' ', files: [], costUsd: 0 }),
    undefined,
    "### Couldn't finish: (no card) (ada, 2030-01-31)",
  ],
  [
    entry('review', { cardTitle: 'Log in', review: { verdict: 'fail', by: 'bo', notes: 'No test.' } }),
    undefined,
    '### Review: Log in (ada, 2030-01-31)\nDid it.\nVerdict: fail. No test.',
  ],
  [
    entry('review', { cardTitle: 'Log in', review: { verdict: 'pass', by: 'bo' } }),
    undefined,
    '### Review: Log in (ada, 2030-01-31)\nDid it.\nVerdict: pass',
  ],
  [entry('migrated', { title: 'Plan' }), undefined, '### Report: Plan (ada, 2030-01-31)\nDid it.'],
])('an entry as agents read it: %#', (entry, name, text) => {
  expect(entryText(entry, name)).toBe(text)
})
