/*
 * Checks how the office keeps its cards: defaults, order within a column, the tie between
 * description and sections, moves, outcomes and sprints. Each test opens a fresh office, changes
 * cards through its methods or through the actions the window sends, and reads the board back.
 * Where a test needs a state that saving wouldn't give, such as two cards with one order number,
 * it saves a card first and puts an altered copy on the board.
 */
import { expect, test, vi } from 'vitest'
import { todoCard } from '../../../src/main/office/board/cardPatch'
import type { BoardCard, CardPatch } from '../../../src/shared/board/board'
import type { Task } from '../../../src/shared/tasks/tasks'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

const emptyOffice = async () => (await openOffice(await temporaryProject())).office

test('a new card comes last in its column, with what it lacks filled in', async () => {
  const office = await emptyOffice()
  // The gap is deliberate: with 0, 1 and 5 taken, the next card must get 6, one past the highest,
  // and not 3, the number of cards.
  for (const order of [0, 1, 5]) office.board.put({ ...office.saveCard({}), order })
  expect(office.saveCard({ title: '   ', size: 'small', branch: 'not yet' }, 'writer')).toMatchObject({
    title: 'Untitled',
    column: 'todo',
    order: 6,
    difficulty: 'light',
    createdBy: 'writer',
  })
  // The branch value is dropped altogether, so the key itself must be missing.
  expect(office.board.list.at(-1)).not.toHaveProperty('branch')
  // An id that the board doesn't know makes a new card under that id. Its column is empty, so its
  // order starts at 0.
  expect(office.saveCard({ id: 'mine', column: 'doing' })).toMatchObject({
    id: 'mine',
    order: 0,
    createdBy: 'me',
  })
})

test('two cards that teammates put at one place stand in one order for everybody', async () => {
  const office = await emptyOffice()
  const heard = (id: string, createdAt: number): void =>
    office.board.put({ ...office.saveCard({ id }), order: 0, createdAt })
  heard('later', 2)
  heard('earlier', 1)
  // Both have order 0, so the creation time decides, whichever card arrived first.
  expect(office.board.idsIn('todo')).toEqual(['earlier', 'later'])
})

const BRIEF = '## Problem\n\nOld\n\n## Solution\n\nNew'
const SECTIONS = { problem: 'Old', solution: 'New' }

// Each row holds a card as first saved, a patch for it, and the fields expected afterwards. A key
// set to undefined asks for removal, while a missing key leaves the field alone. So files:
// undefined drops the Touches section, but a title can't be removed that way.
test.each<[string, CardPatch, CardPatch, CardPatch]>([
  [
    'a section that was given comes into the description, and all else stays where it stands',
    { description: `Keep the old URL.\n\n${BRIEF}\n\n## Links\n\nhere` },
    { doneWhen: 'It works' },
    {
      description: `Keep the old URL.\n\n${BRIEF}\n\n## Done when\n\nIt works\n\n## Links\n\nhere`,
    },
  ],
  [
    'a section that is taken away goes from the description',
    { description: `${BRIEF}\n\n## Touches\n\n- a.ts` },
    { files: undefined },
    { description: BRIEF },
  ],
  [
    'a done-when alone stands beside a plain text',
    { description: 'Plain' },
    { doneWhen: 'x' },
    { description: 'Plain' },
  ],
  ['sections follow a new description', { description: 'Plain' }, { description: BRIEF }, SECTIONS],
  [
    'and go with one that has none',
    { description: BRIEF, doneWhen: 'x' },
    { description: 'Plain' },
    { problem: undefined, solution: undefined, doneWhen: undefined },
  ],
  ['no card loses what every card has', { title: 'Title' }, { title: undefined }, { title: 'Title' }],
])('%s', async (_case, card, patch, expected) => {
  const office = await emptyOffice()
  const { id } = office.saveCard(card)
  expect(office.saveCard({ id, ...patch })).toMatchObject(expected)
})

test('a moved card takes its place, and leaves behind what only counted in its old column', async () => {
  const office = await emptyOffice()
  for (const id of ['a', 'b', 'c']) office.saveCard({ id })
  office.saveCard({ id: 'r', column: 'review' })
  // A failed landing and a running merge belong to Review, so the move to To do below must clear
  // both.
  const landError = { reason: 'r', detail: '', tries: 1, at: 1 }
  office.saveCard({ id: 'r', landError, merging: true })
  const order = (column: string): readonly string[] =>
    office.board.list
      .filter(card => card.column === column)
      .toSorted((a, b) => a.order - b.order)
      .map(({ id }) => id)

  office.moveCard('r', 'todo', 'b')
  expect(order('todo')).toEqual(['a', 'r', 'b', 'c'])
  expect(office.board.get('r')).toMatchObject({ landError: undefined, merging: undefined })
  // The card named as the one to stand before is in To do, not in Done, and the move must still
  // work.
  office.moveCard('a', 'done', 'b')
  office.saveCard({ id: 'a', doneNote: 'Done · approved' })
  office.moveCard('c', 'done')
  expect(order('done')).toEqual(['a', 'c'])
  // Without a card to stand before, it goes to the end of the column, behind r and b, and its done
  // note goes with the move.
  office.moveCard('a', 'todo')
  expect(office.board.get('a')?.doneNote).toBeUndefined()
  // Moving a card that doesn't exist must neither throw nor change the order.
  office.moveCard('gone', 'todo')
  expect(order('todo')).toEqual(['r', 'b', 'a'])
})

test('only the cards in its way give way to a moved card', async () => {
  const { office, events } = await openOffice(await temporaryProject())
  // Two with one number, as two people may have put them there.
  for (const [id, order] of Object.entries({ a: 0, b: 1, c: 1, d: 2, e: 3, f: 9, g: 10 })) {
    office.board.put({ ...office.saveCard({ id }), order })
  }
  office.saveCard({ id: 'x', column: 'doing' })
  // Returns the column read as one word, and how many cards besides x the latest cards event
  // carried. The moves build on each other: each starts from the numbers the one before it left.
  const moveBefore = (beforeId?: string): unknown => {
    office.moveCard('x', 'todo', beforeId)
    const event = events.findLast(({ type }) => type === 'cards')
    const others = event && 'cards' in event ? event.cards.filter(({ id }) => id !== 'x') : []
    return [office.board.idsIn('todo').join(''), others.length]
  }
  // Between e at 3 and f at 9 there is room, so no other card changes. Between a at 0 and b at 1
  // there is none, so one gives way, and between b and c, which share a number, two do.
  expect(['a', 'b', 'c', 'f', 'g', undefined].map(moveBefore)).toEqual([
    ['xabcdefg', 0],
    ['axbcdefg', 1],
    ['abxcdefg', 2],
    ['abcdexfg', 0],
    ['abcdefxg', 1],
    ['abcdefgx', 0],
  ])
})

test('a finished task says where its card is', async () => {
  const office = await emptyOffice()
  const task: Task = {
    id: 't',
    agentId: 'lead',
    title: 't',
    brief: '',
    status: 'done',
    createdAt: 1,
    updatedAt: 1,
  }
  office.state.tasks.put(task)
  office.saveCard({ id: 'c', taskId: 't' })
  const review = { notes: '', by: 'lead', at: 1 }
  // Done note and review are cleared before the patch applies, so nothing of them carries over
  // from one call to the next. The reviewer isn't cleared, which is why one call below resets it
  // by hand.
  const said = (patch: CardPatch & Pick<BoardCard, 'column'>): string | undefined => {
    office.board.put({ ...office.saveCard({ id: 'c', doneNote: undefined, review: undefined, ...patch }) })
    office.refreshOutcome({ id: 'c' })
    return office.state.tasks.get('t')?.outcome?.note
  }
  // A merge note is cut to a plain Done, while an approval is told in full. A reviewing agent
  // appears by name, or by its id if the office doesn't know it; with no reviewer set, the review
  // waits for you.
  expect([
    said({ column: 'done', doneNote: 'Merged into “x”' }),
    said({ column: 'done', doneNote: 'Done · approved' }),
    said({ column: 'review', review: { ...review, verdict: 'running' } }),
    said({ column: 'review', review: { ...review, verdict: 'running', by: 'gone' } }),
    said({ column: 'review', reviewer: 'person:Robin' }),
    said({ column: 'review', reviewer: undefined }),
    said({ column: 'todo', review: { ...review, verdict: 'fail' } }),
    said({ column: 'backlog' }),
    said({ column: 'doing' }),
  ]).toEqual([
    'Done',
    'Done · approved',
    'Under review by Lead',
    'Under review by gone',
    'In Review for Robin',
    'In Review for you',
    'Back in To do · failed review',
    'Back in Backlog',
    'In Doing',
  ])
  // The outcome is for finished tasks: while the task runs, even a card in Done gives it no note.
  office.state.tasks.put({ ...task, status: 'running' })
  expect(said({ column: 'done' })).toBeUndefined()
})

test('what the person was asked is settled once a finished card no longer asks it', async () => {
  const office = await emptyOffice()
  // The spy still calls the real method, and just records what it was called with.
  const settled = vi.spyOn(office, 'resolveNeeds')
  const status = (task: string, status: Task['status']): void =>
    office.state.tasks.put({
      id: task,
      agentId: 'lead',
      title: '',
      brief: '',
      status,
      createdAt: 1,
      updatedAt: 1,
    })
  status('done', 'done')
  status('input', 'input')
  const needsInput = { reason: 'asked', question: 'Which?', since: 1 } as const
  // Both cards get a question, then an unrelated edit, then lose the question. The edit must
  // settle nothing, and for the task still in input, losing the question must not settle it
  // either.
  for (const taskId of ['done', 'input']) {
    const { id } = office.saveCard({ taskId })
    office.saveCard({ id, needsInput })
    office.saveCard({ id, title: 'Other' })
    office.saveCard({ id, needsInput: undefined })
  }
  expect(settled.mock.calls).toEqual([['done', 'No longer needed']])
})

test('the window edits, moves and deletes cards', async () => {
  const office = await emptyOffice()
  const bad = new Map([['t', 1]])
  office.act({ type: 'card_save', card: { id: 'a', title: 'A', column: 'backlog', blocked: 'why' } })
  office.act({ type: 'card_save', card: { id: 'a', blocked: 'why' } })
  office.badRuns.set('a', bad)
  // This edit changes title and column but not the block, so the block and the very same map of
  // bad runs must survive it.
  office.act({ type: 'card_save', card: { id: 'a', title: 'B', column: 'todo' } })
  expect(office.board.get('a')).toMatchObject({ title: 'B', column: 'todo', blocked: 'why' })
  expect(office.badRuns.get('a')).toBe(bad)
  // Lifting the block also forgets the bad runs, so the card starts with a clean count.
  office.act({ type: 'card_save', card: { id: 'a', blocked: undefined } })
  expect(office.badRuns.has('a')).toBe(false)
  // Deleting the card must take its id out of the note's links, but keep the note and its link to
  // the other card.
  const { id: noteId } = office.saveNote({ title: 'n', cardIds: ['a', 'other'] })
  office.act({ type: 'card_delete', id: 'a' })
  // A late edit from a window that still shows the deleted card must not bring it back.
  office.act({ type: 'card_save', card: { id: 'a', doneWhen: 'Typed as it went.' } })
  expect(office.board.size).toBe(0)
  expect(office.notes).toMatchObject([{ id: noteId, cardIds: ['other'] }])
})

test('a quick to-do lands in the sprint that was picked', async () => {
  const office = await emptyOffice()
  const note = 'Fix the login page. It is slow'
  // Title and brief are blank, so the card has to take its text from the note: the first sentence
  // becomes the title, the whole note the description.
  const add = (target: Parameters<typeof office.addTodo>[1]): BoardCard =>
    office.addTodo(todoCard({ title: ' ', brief: ' ', files: [] }, note), target)
  // There is no sprint yet, so asking for this sprint leaves the card without one instead of
  // failing.
  expect(add({ thisSprint: true })).toMatchObject({
    title: 'Fix the login page',
    description: note,
    column: 'todo',
    sprintId: undefined,
  })
  const sprint = { goal: '', createdAt: 1, cardIds: [], burndown: [] }
  office.sprints = [
    { ...sprint, id: 'closed', status: 'closed' },
    { ...sprint, id: 'now', status: 'active' },
    { ...sprint, id: 'second', status: 'active' },
    { ...sprint, id: 'next', status: 'planning' },
  ]
  // Of two active sprints the first is taken unless the target names another. A sprint in planning
  // can be named too, but a closed one is ignored, and the card then lands in no sprint.
  expect(
    [
      add({ thisSprint: true }),
      add({ thisSprint: true, sprintId: 'second' }),
      add({ thisSprint: false, sprintId: 'next' }),
      add({ thisSprint: false, sprintId: 'closed' }),
      add({ thisSprint: false }),
    ].map(({ sprintId }) => sprintId),
  ).toEqual(['now', 'second', 'next', undefined, undefined])
})
