/*
 * Drives an `AttentionGate` on fake timers and checks when it tells the person something, what it
 * joins together and what it leaves out. Items go in through `gate.add` or `ask`, and `heardAfter`
 * moves the clock and returns what came out. A telling leaves two entries in `told`: the reason
 * from `chime`, then the texts from `deliver`, joined by a plus sign. Finishes wait for a settle
 * time of 2000 ms, while asks are out within 300.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AttentionGate } from './attentionGate'
import type { AttentionItem, OnScreen } from './attentionGate'

let told: string[]
let focused: boolean
let gate: AttentionGate

beforeEach(() => {
  vi.useFakeTimers()
  told = []
  focused = false
  const output = {
    chime: (reason: string) => told.push(reason),
    deliver: (items: readonly AttentionItem[]) => told.push(items.map(({ text }) => text).join(' + ')),
  }
  // Focus is passed as a function, so the gate sees a change of `focused` made after an item was
  // added.
  gate = new AttentionGate(output, () => focused, 2000)
})

afterEach(() => {
  vi.useRealTimers()
})

const item = (place: string, text: string, more: Partial<AttentionItem> = {}): AttentionItem => {
  const [id = '', agentId = ''] = place.split('/')
  const project = { id, name: id, folder: `/${id}` }
  return { project, agentId, agentName: agentId, reason: 'finished', text, ...more }
}

const ask = (place: string, text: string, key?: string) =>
  gate.add(item(place, text, { reason: 'needs_you', key }))

/** What the person hears in a time, which begins anew. */
const heardAfter = (ms: number): string[] => {
  vi.advanceTimersByTime(ms)
  return told.splice(0)
}

test('tells of all finishes together, once the last has settled', () => {
  gate.add(item('shop/ann', 'First draft'))
  gate.add(item('shop/bo', 'Prices'))
  expect(heardAfter(1999)).toEqual([])
  // Ann's second finish comes 1 ms before the others would be told. It replaces her draft, starts
  // the wait over for Bo's too, and puts her after him.
  gate.add(item('shop/ann', 'Final text'))
  expect(heardAfter(1999)).toEqual([])
  expect(heardAfter(1)).toEqual(['finished', 'Prices + Final text'])
  expect(heardAfter(10_000)).toEqual([])
})

test('waits for a team at work, and then for it to settle, but for no other team', () => {
  gate.setBusy('shop', true)
  gate.add(item('shop/ann', 'Text'))
  gate.add(item('blog/ann', 'Post'))
  expect(heardAfter(2000)).toEqual(['finished', 'Post'])
  expect(heardAfter(60_000)).toEqual([])
  gate.setBusy('shop', false)
  expect(heardAfter(1999)).toEqual([])
  // Work that resumes 1 ms before the end calls the wait off; the full 2000 ms are needed again
  // after the next stop.
  gate.setBusy('shop', true)
  expect(heardAfter(60_000)).toEqual([])
  gate.setBusy('shop', false)
  gate.setBusy('another', true)
  expect(heardAfter(2000)).toEqual(['finished', 'Text'])
})

test('a reply that the person waits for is told while others work', () => {
  gate.setBusy('shop', true)
  gate.add(item('shop/bo', 'Prices'))
  // `isReply` lets this one past the busy team without taking Bo's finish along.
  gate.add(item('shop/ann', 'It opens at 8.', { isReply: true }))
  expect(heardAfter(2000)).toEqual(['finished', 'It opens at 8.'])
  gate.setBusy('shop', false)
  expect(heardAfter(2000)).toEqual(['finished', 'Prices'])
})

test('a project that is removed says no more', () => {
  gate.setBusy('shop', true)
  gate.add(item('shop/ann', 'Text'))
  gate.forget('shop')
  gate.setBusy('shop', false)
  expect(heardAfter(5000)).toEqual([])
})

test.each<[string, boolean, OnScreen, string[]]>([
  ['the agent’s chat', true, { projectId: 'shop', agentId: 'ann' }, []],
  ['the project without a chat', true, { projectId: 'shop' }, []],
  ['another agent’s chat', true, { projectId: 'shop', agentId: 'bo' }, ['finished', 'Text']],
  ['another project', true, { projectId: 'blog', agentId: 'ann' }, ['finished', 'Text']],
  ['the chat behind other windows', false, { projectId: 'shop', agentId: 'ann' }, ['finished', 'Text']],
])('looks at the screen when the time comes: %s', (_, looking, view, heard) => {
  // Added while nobody looks and no view is set: what counts is the state when the wait ends. A
  // view without an agent covers Ann too.
  gate.add(item('shop/ann', 'Text'))
  focused = looking
  gate.view = view
  expect(heardAfter(2000)).toEqual(heard)
})

test('asks in a moment, and once for each key until it is resolved', () => {
  ask('shop/ann', 'Which colour?', 'card:1')
  // The key is still unresolved, so this is dropped and the first wording stands.
  ask('shop/ann', 'Which colour, please?', 'card:1')
  expect(heardAfter(300)).toEqual(['needs_you', 'Which colour?'])
  gate.resolve('shop', 'card:1')
  ask('shop/ann', 'Which size?', 'card:1')
  expect(heardAfter(300)).toEqual(['needs_you', 'Which size?'])
})

test('tells of several asks together, without those that are resolved by then', () => {
  for (const card of [1, 2, 3]) ask('shop/lead', `Start card ${card}?`, `card:${card}`)
  gate.resolve('shop', 'card:2')
  expect(heardAfter(300)).toEqual(['needs_you', 'Start card 1? + Start card 3?'])
})

test('an ask that was on screen stays silent off screen', () => {
  focused = true
  gate.view = { projectId: 'shop', agentId: 'ann' }
  ask('shop/ann', 'Which colour?', 'card:1')
  focused = false
  // Unlike a finish, the first ask was judged as it came in, and its key counts as dealt with, so
  // the repeat is silent though nobody looks now.
  ask('shop/ann', 'Which colour?', 'card:1')
  expect(heardAfter(5000)).toEqual([])
})

test('projects and asks without a key don’t silence each other', () => {
  ask('shop/lead', 'Keep going?', 'auto-pause')
  ask('blog/lead', 'Keep going too?', 'auto-pause')
  expect(heardAfter(300)).toEqual(['needs_you', 'Keep going? + Keep going too?'])
  // Keys belong to their project: `shop` still has its own unresolved, so 'Still?' is dropped.
  // Without a key, even equal texts are both told.
  gate.resolve('blog', 'auto-pause')
  ask('shop/lead', 'Still?', 'auto-pause')
  ask('shop/lead', 'May I?')
  ask('shop/lead', 'May I?')
  expect(heardAfter(300)).toEqual(['needs_you', 'May I? + May I?'])
})
