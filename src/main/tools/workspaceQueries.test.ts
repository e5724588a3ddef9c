/*
 * Checks what agents get when they query cards, tasks and notes, and which shell lines count as
 * only reading the app's data. The query tests share one small board and the `task` builder, and
 * compare whole views, so a field that appears or goes missing fails them. The last test splits a
 * line into commands itself before it asks `readsAppData`.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { Note } from '../../shared/documents/notes'
import type { Task } from '../../shared/tasks/tasks'
import { readsAppData } from '../steps/places/appDataReads'
import { cardView, findCards, searchNotes, taskViews } from './workspaceQueries'

const times = { createdAt: 0, updatedAt: 0 }

const task = (id: string, more: Partial<Task> = {}): Task => ({
  id,
  agentId: 'ada',
  title: id,
  brief: '',
  status: 'done',
  ...times,
  ...more,
})

/**
 * Two cards carry the task m1, so that the tests can tell a search for all of them from the choice
 * of the first.
 */
const board = [
  card('menu', { taskId: 'm1', assignee: 'ada', sprintId: 's1' }),
  card('login', { title: 'Login', description: 'The page is slow', column: 'doing', assignee: 'ada' }),
  card('other', { title: 'Page', solution: 'A quick LOGIN', taskId: 'm1' }),
]

// An id outweighs the other filters: login is found although it isn't in the column done. The
// words of a text may stand in any order, case and field, as "LOGIN" does in a solution.
test.each([
  [{}, ['menu', 'login', 'other']],
  [{ id: 'login', column: 'done' }, ['login']],
  [{ taskId: 'm1' }, ['menu', 'other']],
  [{ assignee: 'ada', column: 'todo' }, ['menu']],
  [{ sprint: 's1' }, ['menu']],
  [{ text: ' login  page ' }, ['login', 'other']],
  [{ text: 'nowhere' }, []],
] as const)('the query %j finds %j', (query, ids) => {
  expect(findCards(board, query).map(({ id }) => id)).toEqual(ids)
})

test('a card shows its brief and its report only when it is looked at closely', () => {
  const note = { id: 'n', title: 'Found', body: 'A lot', by: 'ada', at: 0 }
  const full = card('menu', { taskId: 'm1', description: 'Make it', workNotes: [note], doneWhen: 'It opens' })
  const tasks = new Map([['m1', task('m1', { result: 'r'.repeat(5000) })]])
  // `toEqual` passes over undefined fields, so the ones that this card lacks needn't be named.
  const short = {
    id: 'menu',
    title: 'menu',
    column: 'todo',
    task: 'm1',
    taskStatus: 'done',
    doneWhen: 'It opens',
    notes: [],
    workNotes: [{ id: 'n', title: 'Found', by: 'ada' }],
  }
  expect(cardView(full, tasks)).toEqual(short)
  expect(cardView(full, tasks, true)).toEqual({
    ...short,
    workNotes: [{ id: 'n', title: 'Found', by: 'ada', body: 'A lot' }],
    brief: 'Make it',
    result: 'r'.repeat(4000),
  })
  // A card can name a task that the map doesn't hold; the view then does without its status and
  // report.
  expect(cardView(full, new Map(), true)).toMatchObject({ taskStatus: undefined, result: undefined })
})

test('tasks are listed with their first card, their place in line and the first line of their report', () => {
  const long = 'x'.repeat(200)
  const tasks = [
    task('m1', { result: `\n ${long} \nMore\n` }),
    task('q', { status: 'queued', queuePos: 2, agentId: 'bo' }),
    task('r', { status: 'running', queuePos: 1, result: ' ' }),
  ]
  // The 200 characters are cut to 159 and an ellipsis, 160 in all. The running task has a
  // `queuePos`, but only a queued one shows its place, and a blank report counts as none.
  expect(taskViews(tasks, board, {})).toEqual([
    {
      id: 'm1',
      agent: 'ada',
      title: 'm1',
      status: 'done',
      card: 'menu',
      column: 'todo',
      result: `${'x'.repeat(159)}…`,
    },
    { id: 'q', agent: 'bo', title: 'q', status: 'queued', inLine: 2 },
    { id: 'r', agent: 'ada', title: 'r', status: 'running' },
  ])
  expect(taskViews(tasks, board, { agent: 'ada', status: 'done', full: true })).toMatchObject([
    { id: 'm1', result: `${long} \nMore` },
  ])
})

// Snippets come in the order of the body, not of the search: "END start" gives the start first.
test.each([
  ['  ', undefined],
  ['prices', []],
  ['Start', [`start ${'a'.repeat(94)}…`]],
  ['END start', [`start ${'a'.repeat(94)}…`, `…${'a'.repeat(59)} end`]],
  ['smile', [`…${'b'.repeat(58)} smile`]],
])('a search for %j shows where the words stand', (text, snippets) => {
  const note = (body: string): Note => ({
    id: body.slice(0, 5),
    title: 'Prices',
    body,
    cardIds: [],
    ...times,
  })
  // In the second body "smile" stands at 70, so its snippet begins at 10, between the two halves
  // of the emoji. The stray half has to go, which leaves 58 of the letters.
  const notes = [note(`start\n\n${'a'.repeat(300)} end`), note(`${'b'.repeat(9)}😀${'b'.repeat(58)} smile`)]
  const found = searchNotes(notes, text, 1)
  expect(found[0]?.snippets).toEqual(snippets)
  // An empty list is truthy: "prices" stands in the titles only, so a note is found without
  // snippets. Both notes match, and the limit of 1 keeps one.
  expect(found.length).toBe(snippets ? 1 : 0)
})

test('an agent finds a word that has soft hyphens in its note', () => {
  const hours = { id: 'hours', title: '', body: 'Die Öff\u00ADnungs\u00ADzeiten', cardIds: [], ...times }
  expect(searchNotes([hours], 'öffnungszeiten')).toMatchObject([{ snippets: ['Die Öffnungszeiten'] }])
})

const FOLDERS = ['/home/robin/shop/.halvo', '/home/robin/.config/halvo/projects/ab12cd34']

// Folder names count whole: `.halvo/files` is left out, `.halvo/files-of-ours` isn't. One redirect
// or one other command, such as `make`, makes the whole line fail.
test.each([
  ['cat .halvo/board.json', true],
  ['HOME=/x /bin/cat /home/robin/shop/.halvo/board.json', true],
  ['grep done ../projects/ab12cd34/state.json | head', true],
  ['ls .halvo', true],
  ['cat .halvo/board.json > board.json', false],
  ['head /home/robin/shop/.halvo/uploads/prices.csv', false],
  ['ls .halvo/files', false],
  ['cat .halvo/files-of-ours', true],
  ['cat .halvo/board.json && make', false],
  ['grep -rn price /home/robin/.halvo/worktrees/shop/menu-3f9a2c/src', false],
  ['ls /home/robin/.halvo/worktrees/shop/menu-3f9a2c', false],
  ['cat /home/robin/.halvo/worktrees/shop/menu-3f9a2c/.halvo/board.json', true],
  ['cat /home/robin/shop/.halvo/claims.json', false],
  ['ls /home/robin/shop', false],
  ['rm .halvo/board.json', false],
])('%s only reads the app’s data: %s', (line, reads) => {
  const commands = line.split(/ (?:\||&&) /).map(command => {
    // What follows " > " is a target, not a word: `cat a > b` gives the words cat and a, and the
    // redirect b.
    const [words = '', ...redirects] = command.split(' > ')
    return { words: words.split(' '), redirects }
  })
  expect(readsAppData(commands, FOLDERS)).toBe(reads)
})
