/*
 * Checks what a card offers once its work is finished, and which preview its folder can give.
 * Fixtures for one checkout, one turn and one finished task are combined in table rows, each
 * changing only what its case is about. The preview cases replace the disk with a list of paths.
 */
import { expect, test } from 'vitest'
import type { TurnChanges, WorktreeRecord } from '../chat/work'
import type { Task } from '../tasks/tasks'
import { cardOutcome, previewPlan } from './outcome'

const checkout: WorktreeRecord = { path: '/c', branch: 'b', base: 'dev', sessions: {}, setup: '' }
const turn: TurnChanges = {
  id: 'turn',
  agentId: 'ada',
  taskId: 'task',
  at: 0,
  files: [{ path: '/menu', existed: true }],
}
const tasks = [{ id: 'task', status: 'done' } as Task]

// Checkouts are keyed by card id, so `card` is the card's own and `parent` its parent's. A row
// without `undo` expects none to be offered.
test.each([
  ['on its own branch', {}, { card: checkout }, [], { approve: true, undo: 'branch' }],
  ['that lands', {}, { card: { ...checkout, landAsked: 1 } }, [], { approve: false, undo: 'branch' }],
  ["in its parent's checkout", { parentId: 'parent' }, { parent: checkout }, [turn], { approve: false }],
  ['that merged', { column: 'done', doneNote: 'Done · merged into dev' }, {}, [turn], { approve: false }],
  ['that edited the folder', {}, {}, [turn], { approve: true, undo: 'checkpoints' }],
  ['whose work landed, and was checked after', {}, {}, [{ ...turn, landed: {} }], { approve: true }],
  ['that only ran commands', {}, {}, [{ ...turn, files: [] }], { approve: true }],
  ['whose turns were undone', {}, {}, [{ ...turn, undone: true }], { approve: true }],
  ['that still runs', { column: 'doing' }, { card: checkout }, [turn], { preview: false, approve: false }],
] as const)('what a card %s offers', (_, change, checkouts, turns, offer) => {
  const card = { id: 'card', column: 'review', taskId: 'task', ...change } as const
  // Checkouts may come as a record or as a Map, and both have to give the same answer.
  for (const worktrees of [checkouts, new Map(Object.entries(checkouts))])
    expect(cardOutcome(card, { tasks, worktrees, turns })).toEqual({ preview: true, ...offer })
})

// A blank address rules out the dev server even though a command is set. `dist` is tried before
// the folder itself, and an `index.html` under `src` counts for nothing.
test.each([
  [
    'http://localhost:3000',
    ['index.html'],
    { kind: 'dev', command: 'npm start', url: 'http://localhost:3000' },
  ],
  ['localhost:3000', [], { kind: 'dev', command: 'npm start', url: 'http://localhost:3000' }],
  [' ', ['index.html', 'dist/index.html'], { kind: 'build', dir: 'dist' }],
  ['', ['index.html'], { kind: 'build', dir: '.' }],
  ['', ['src/index.html'], { kind: 'none' }],
])('with the dev address %j and %j a preview is %j', (url, files, plan) =>
  expect(previewPlan({ command: 'npm start', url }, path => files.includes(path))).toEqual(plan),
)
