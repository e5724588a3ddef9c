/*
 * Checks on real files how the board and the sprints hold up when other programs write to them.
 * The app saves or reads a list, the file is then changed directly, and the next read, merge or
 * save has to cope. What was last read or written is remembered for each file and is the base of a
 * merge, so the order of these calls decides the result.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { card } from '../../../test/kit/card'
import { temporaryFolder } from '../../../test/kit/project'
import { boardFile, boardPath, readBoard, writeBoard } from './project/boardFile'
import { sprintList, writeSprints } from './project/sprintsFile'

let folder: string

beforeEach(async () => {
  folder = await temporaryFolder()
  vi.spyOn(console, 'error').mockReturnValue()
})

/** What another program does. */
const put = (content: unknown): void => {
  // A fresh project has no data folder until something is saved. Strings are written as they are,
  // so that a case can hold broken JSON.
  mkdirSync(dirname(boardPath(folder)), { recursive: true })
  writeFileSync(boardPath(folder), typeof content === 'string' ? content : JSON.stringify(content))
}

const copies = (): readonly string[] =>
  readdirSync(dirname(boardPath(folder))).filter(name => name !== 'board.json')

test('the file is text that people and git can read', () => {
  writeBoard(folder, [{ ...card('a'), noteIds: ['n'] }])
  writeBoard(folder, [{ ...card('a'), noteIds: ['n'] }, card('b')])
  const cards = [{ ...card('a'), noteIds: ['n'] }, card('b')]
  expect(readFileSync(boardPath(folder), 'utf8')).toBe(`${JSON.stringify({ cards }, null, 2)}\n`)
  writeBoard(folder, [])
  expect(readFileSync(boardPath(folder), 'utf8')).toBe('{\n  "cards": []\n}\n')
})

describe('what a file may hold', () => {
  test.each([
    ['no list', { cards: 3 }, []],
    ['half a file', '{"cards":[{"id":"a"', []],
    ['a merge conflict', '<<<<<<< HEAD\n{"cards":[]}\n=======\n', []],
    [
      'what is no card',
      { cards: [null, 'a', { title: 'No id' }, { id: 7 }, { id: '' }, { id: 'a' }] },
      ['a'],
    ],
    ['the same id twice', { cards: [card('a', { title: 'First' }), card('a', { title: 'Second' })] }, ['a']],
  ])('%s is kept beside it before it is saved again', (_case, content, ids) => {
    // Nothing is saved in this test: reading alone has to leave the one copy, with the exact text
    // from before.
    put(content)
    const before = readFileSync(boardPath(folder), 'utf8')
    expect(readBoard(folder).map(({ id }) => id)).toEqual(ids)
    expect(copies().map(name => readFileSync(join(dirname(boardPath(folder)), name), 'utf8'))).toEqual([
      before,
    ])
  })

  // A field the app doesn't know, such as `theirs`, is kept. Values of a wrong kind are dropped,
  // so the records no longer say all that the file said, which is why a copy is expected.
  test('a card gets what it lacks, and loses what its readers would fail on', () => {
    const own = { id: 'a', column: 'later', blockedBy: 'b', assignee: 7, review: 'pass', theirs: [1] }
    const ownerAnswers = [{ question: 'Fish?', answer: 'No' }]
    put({ cards: [own, { ...card('b'), ownerAnswers: [null, ...ownerAnswers], waiting: {} }] })
    expect(readBoard(folder)).toEqual([
      { ...card('a', { title: 'Untitled' }), createdAt: 0, updatedAt: 0, theirs: [1] },
      card('b', { ownerAnswers }),
    ])
    expect(copies()).toHaveLength(1)
  })
})

test('before a list is saved, what changed only on disk is taken in', () => {
  writeBoard(folder, [
    card('stays'),
    card('edited here'),
    card('edited there'),
    card('edited twice'),
    card('deleted there'),
    card('deleted here'),
  ])
  // A merge tells what changed here by object identity. `stays` and `deletedThere` therefore go
  // into `mine` as the very objects that were read; a spread copy would count as an edit, and the
  // deleted card would come back.
  const [stays, here, there, twice, deletedThere] = readBoard(folder)
  if (!stays || !here || !there || !twice || !deletedThere) throw new Error('Cards are missing.')
  expect(boardFile.changedOutside(folder)).toBe(false)
  const mine = [
    stays,
    { ...here, title: 'Mine' },
    { ...there, order: 1 },
    { ...twice, title: 'Mine' },
    deletedThere,
    card('new here'),
  ]

  // Written past the app, so the six cards saved above remain the base. "deleted here" is in that
  // base but not in `mine`, and goes; "new there" is in neither, and stays.
  put({
    cards: [
      card('new there'),
      stays,
      here,
      { ...there, title: 'Theirs' },
      { ...twice, title: 'Theirs' },
      card('deleted here'),
    ],
  })
  expect(boardFile.changedOutside(folder)).toBe(true)
  const merged = boardFile.merge(folder, mine)
  // Both sides changed this card, but different fields: the order from here and the title from the
  // disk are both kept. "edited twice" has one field changed on both sides, and there the title
  // from here wins.
  expect(merged[3]?.order).toBe(1)
  expect(merged.map(({ id, title }) => `${id}: ${title}`)).toEqual([
    'new there: new there',
    'stays: stays',
    'edited here: Mine',
    'edited there: Theirs',
    'edited twice: Mine',
    'new here: new here',
  ])
  // The merge read the file again, so its present state counts as known although nothing was
  // saved.
  expect(boardFile.changedOutside(folder)).toBe(false)
})

test('sprints that came with a pull survive a save from memory', () => {
  const [mine] = writeSprints(folder, [
    { id: 'a', goal: 'Launch', status: 'active', createdAt: 1, cardIds: [], burndown: [] },
  ])
  const file = join(folder, '.halvo', 'sprints.json')
  writeFileSync(file, JSON.stringify({ sprints: [mine, { id: 'b', goal: 'Pulled' }] }))
  // Sprint `b` isn't in the list passed here, nor was it known before, so it can only come from
  // the disk.
  writeSprints(folder, mine ? [{ ...mine, goal: 'Launch well' }] : [])
  expect(sprintList.read(folder)?.map(({ goal }) => goal)).toEqual(['Launch well', 'Pulled'])
})

test('a project whose folder is gone stays gone', () => {
  rmSync(folder, { recursive: true })
  writeBoard(folder, [card('a')])
  expect(existsSync(folder)).toBe(false)
})
