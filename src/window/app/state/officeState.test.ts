/*
 * Checks how events change the window's copy of an office, both in content and in identity. Most
 * tests pass one event to `reduce` with the shared `office` and then use `toBe` for parts that
 * must stay the same object and `toEqual` for what they hold. The last test sends a batch through
 * `applyEvents`, which runs `reduce` for each event. No test changes `office` itself, so they can
 * all share it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { card } from '../../../../test/kit/card'
import { emptySnapshot } from '../../../../test/kit/snapshot'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { WindowEvent } from '../../../shared/channels/officeEvents'
import type { ChatMessage } from '../../../shared/chat/chat'
import type { OutputEntry } from '../../../shared/chat/work'
import { idRecord } from './idRecord'
import { applyEvents, emptyOffice, reduce } from './officeState'
import type { AppState, OfficeState } from './officeState'

/**
 * The text defaults to the id, so a test gives a text only where a message must differ from one
 * with the same id.
 */
const said = (id: string, text = id): ChatMessage => ({ id, text, kind: 'assistant', at: 1 })
const output = (path: string, at = 1): OutputEntry => ({ path, agentId: 'writer', tool: 'Write', at })
const entry: ChangelogEntry = { id: 'e', at: 1, kind: 'note', agentId: 'lead', summary: '' }
const task = { agentId: 'lead', title: '', brief: '', status: 'queued', createdAt: 1, updatedAt: 1 } as const

/**
 * The count of 350 is far above the one entry held here, so a test can tell whether counting
 * starts from the number or from the list.
 */
const office: OfficeState = {
  ...emptyOffice,
  messages: idRecord({ lead: [said('1'), said('2')], writer: [said('3')] }),
  board: [card('a'), card('b')],
  outputs: [output('/x'), output('/y')],
  olderTasks: idRecord({ t1: ['lead', 'done'], t2: ['lead', 'done'] }),
  changelog: [entry],
  changelogCount: 350,
}

afterEach(() => {
  vi.useRealTimers()
})

/** The names of the fields that an event gave a new identity. */
const touched = (event: WindowEvent): string[] => {
  const before = new Map(Object.entries(office))
  // Compares by identity, so an equal but newly made list counts as touched. A plain number counts
  // only if it differs, which is why the `spend` event below brings 2 and 3 against the zeros of
  // the empty office.
  return Object.entries(reduce(office, event)).flatMap(([name, value]) =>
    value === before.get(name) ? [] : [name],
  )
}

test.each<[WindowEvent, string[]]>([
  [{ type: 'message', agentId: 'lead', message: said('4') }, ['messages']],
  [{ type: 'task', task: { ...task, id: 'new' } }, ['tasks']],
  [{ type: 'task', task: { ...task, id: 't1' } }, ['tasks', 'olderTasks']],
  [{ type: 'messages_older', agentId: 'lead', messages: [], more: false }, ['messages', 'olderMessages']],
  [{ type: 'cards', cards: [card('a', { title: 'A' })] }, ['board']],
  [{ type: 'changelog', entry }, ['changelog', 'changelogCount']],
  [{ type: 'work', commands: [] }, ['commands']],
  [{ type: 'spend', today: 2, total: 3 }, ['spendToday', 'spendInAll']],
])('only what an event is about gets a new identity: %j', (event, fields) => {
  // Sorted on both sides, since the names come in the order of the office's fields and not in that
  // of the table.
  expect(touched(event).toSorted()).toEqual(fields.toSorted())
})

test('an event that the window ignores gives the same office', () => {
  expect(reduce(office, { type: 'delta', agentId: 'lead', text: 'Hi' })).toBe(office)
})

test('a message changes only the chat it is in', () => {
  const { messages } = reduce(office, { type: 'message_update', agentId: 'lead', message: said('1', 'new') })
  expect(messages.lead).toEqual([said('1', 'new'), said('2')])
  // Replacing a message copies the list but not its other messages, so views of those need no
  // redraw.
  expect(messages.lead?.[1]).toBe(office.messages.lead?.[1])
  expect(messages.writer).toBe(office.messages.writer)
})

test('an update of a message that is not loaded adds nothing', () => {
  const update = (agentId: string): WindowEvent => ({ type: 'message_update', agentId, message: said('9') })
  expect(reduce(office, update('lead')).messages.lead).toBe(office.messages.lead)
  // An agent without a chat gets an empty one, and the update is still not added.
  expect(reduce(office, update('new')).messages.new).toEqual([])
})

test('an agent may have the name of something every object inherits', () => {
  let state = emptyOffice
  // On an ordinary object, looking up `constructor` finds an inherited function instead of
  // nothing, and assigning a list to `__proto__` changes the prototype instead of adding an entry.
  for (const agentId of ['constructor', '__proto__']) {
    state = reduce(state, { type: 'message', agentId, message: said('1') })
    state = reduce(state, { type: 'messages_older', agentId, messages: [said('0')], more: true })
    expect(state.messages[agentId]).toEqual([said('0'), said('1')])
    expect(state.olderMessages[agentId]).toBe(true)
  }
  // The snapshot brings ordinary objects, so this holds only because their entries are copied into
  // records without a prototype.
  const fresh = reduce(state, {
    type: 'snapshot',
    snapshot: { ...emptySnapshot, messages: {}, worktrees: {} },
  })
  expect([fresh.messages['constructor'], fresh.worktrees['constructor']]).toEqual([undefined, undefined])
})

test('a task that was left out is listed and no longer counted apart', () => {
  const { tasks, olderTasks } = reduce(office, { type: 'task', task: { ...task, id: 't1' } })
  expect(tasks.map(({ id }) => id)).toEqual(['t1'])
  expect(olderTasks).toEqual({ t2: ['lead', 'done'] })
})

test('changed cards stay where they are, and cards that are not on the board stay away', () => {
  const { board } = reduce(office, {
    type: 'cards',
    cards: [card('c'), card('b', { title: 'old' }), card('b', { title: 'B' })],
  })
  // Of two changes to `b` in one event the later wins, and `c` is passed over because the event
  // has no `ids` to put it on the board.
  expect(board).toEqual([card('a'), card('b', { title: 'B' })])
  expect(board[0]).toBe(office.board[0])
})

test('cards come and go without those that stay', () => {
  const { board } = reduce(office, { type: 'cards', cards: [card('c')], ids: ['b', 'c'] })
  // With `ids` the event decides what is on the board and in which order: `a` is not named and
  // goes, `b` is taken from the old board, and `c` from the event's cards.
  expect(board).toEqual([card('b'), card('c')])
  expect(board[0]).toBe(office.board[1])
})

test('a proposal is added once and then replaced', () => {
  const hire = { name: 'Ada', role: 'Tester', instructions: '' }
  const proposal = {
    id: 'p',
    kind: 'specialist',
    createdAt: 1,
    fromId: 'lead',
    agent: hire,
    members: [],
  } as const
  const once = reduce(office, { type: 'proposal', proposal: { ...proposal, status: 'proposed' } })
  const twice = reduce(once, { type: 'proposal', proposal: { ...proposal, status: 'approved' } })
  // The second event finds the id `p` in the list and takes its place, so one proposal is left and
  // not two.
  expect(twice.proposals.map(({ status }) => status)).toEqual(['approved'])
})

test('an output that was written again moves to the end', () => {
  const { outputs } = reduce(office, { type: 'output', output: output('/x', 2) })
  // Outputs are told apart by path: the old `/x` is taken out and the new one appended, which
  // leaves `/y` first.
  expect(outputs).toEqual([output('/y'), output('/x', 2)])
})

test('the changelog counts on from what the engine said, or from what is there', () => {
  const count = (state: OfficeState): number | undefined =>
    reduce(state, { type: 'changelog', entry }).changelogCount
  expect(count(office)).toBe(351)
  // Without a count the one entry in the list is the start, so 1 + 1 gives 2. The empty office has
  // no list either and starts from 0.
  expect(count({ ...office, changelogCount: undefined })).toBe(2)
  expect(count(emptyOffice)).toBe(1)
})

test('a snapshot leaves nothing of the state before it', () => {
  // The time of opening comes from the clock and not from the event, so the clock is held at 5.
  vi.useFakeTimers({ now: 5 })
  const opened = reduce(office, { type: 'doc_opened', agentId: 'lead', docId: 'd' })
  expect(opened.docOpened).toEqual({ agentId: 'lead', docId: 'd', at: 5 })
  // `docOpened` is the window's own field and not part of a snapshot, so it is gone afterwards.
  expect(reduce(opened, { type: 'snapshot', snapshot: emptySnapshot })).toEqual(emptySnapshot)
})

test('a batch makes one new state and leaves other projects alone', () => {
  const state: AppState = { loaded: true, projects: [], offices: idRecord({ here: office, there: office }) }
  const next = applyEvents(state, [
    ['here', { type: 'spend', today: 1, total: 1 }],
    ['here', { type: 'spend', today: 2, total: 2 }],
    ['new', { type: 'delta_clear', agentId: 'lead' }],
  ])
  expect(next.projects).toBe(state.projects)
  expect(next.offices.here?.spendToday).toBe(2)
  expect(next.offices.there).toBe(office)
  // A project not seen before starts from `emptyOffice`, and `delta_clear` hands back the office
  // it was given, so it is that very object.
  expect(next.offices.new).toBe(emptyOffice)
  // The batch writes into a copy of the record, so the earlier state gains no `new`.
  expect(state.offices).toEqual({ here: office, there: office })
})
