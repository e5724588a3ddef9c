/*
 * Drives followEngine against a fake engine, with fake timers and hand-run redraws, and checks
 * which state results. Before each test a feed starts with no answers waiting, so its first
 * request fails; a test then fills the answers, sends events, and lets time pass with settle or
 * the fake clock. Events reach the state when a frame is run or when an answer flushes the queue.
 * The variables below are shared by all tests and set anew before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptySnapshot } from '../../../../test/kit/snapshot'
import type { AppSnapshot, SnapshotPart } from '../../../shared/channels/app'
import type { WindowEvent } from '../../../shared/channels/officeEvents'
import type { ChatMessage } from '../../../shared/chat/chat'
import { followEngine, NOT_LOADED } from './engineFeed'
import type { AppState } from './officeState'
import { streaming } from './streaming'

const answer = (...projectIds: string[]): AppSnapshot => ({
  projects: projectIds.map(id => ({ id, name: id, folder: `/${id}` })),
  offices: Object.fromEntries(projectIds.map(id => [id, emptySnapshot])),
  version: '1.0.0',
  homeFolder: '/home/ada',
})
const spent = (today: number): WindowEvent => ({ type: 'spend', today, total: today })

let state: AppState
/** What each request for a snapshot will answer with, in order; none is left when it fails. */
let answers: AppSnapshot[]
let asked: number
let parts: (SnapshotPart | undefined)[]
let frames: (() => void)[]
let send: (projectId: string, event: WindowEvent) => void
let changeProjects: () => void
let start: (first: string | null) => () => void
let stop: () => void

const frame = (): void => {
  // splice empties the list before anything runs, so a redraw scheduled by one of these callbacks
  // waits for the next call.
  for (const run of frames.splice(0)) run()
}

/** Lets the answers to all requests arrive. */
const settle = async (): Promise<void> => {
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(() => {
  vi.useFakeTimers()
  state = NOT_LOADED
  answers = []
  asked = 0
  parts = []
  frames = []
  const nothing = (): void => {}
  const engine = {
    getSnapshot: async (part?: SnapshotPart) => {
      asked++
      parts.push(part)
      // Both events arrive while the request for "b" is still open, which is the moment at which
      // "a" is loaded and "b" is awaited.
      if (part?.only === 'b') for (const id of ['a', 'b']) send(id, spent(3))
      const next = answers.shift()
      // In an async function this rejects the promise, which the feed treats as a failed request.
      if (!next) throw new Error('The engine is busy.')
      return next
    },
    onEvent: (callback: typeof send) => {
      send = callback
      return nothing
    },
    onProjectsChanged: (callback: () => void) => {
      changeProjects = callback
      return nothing
    },
  }
  const update = (change: (state: AppState) => AppState): void => {
    state = change(state)
  }
  start = first => followEngine(engine, update, { first, schedule: run => frames.push(run) })
  stop = start(null)
})

afterEach(() => {
  stop()
  vi.useRealTimers()
})

test('a snapshot that fails is asked for again until one comes', async () => {
  await settle()
  expect([state.loaded, asked]).toEqual([false, 1])
  await vi.advanceTimersByTimeAsync(1000)
  answers = [answer('a')]
  await vi.advanceTimersByTimeAsync(1000)
  // Requests went out at 0, 1000 and 2000 ms; the third found an answer, and no further one
  // follows.
  expect([state.loaded, asked]).toEqual([true, 3])
  await vi.advanceTimersByTimeAsync(5000)
  expect(asked).toBe(3)
})

test('a snapshot takes the place of what came before it, and later events go on top', async () => {
  answers = [answer('a', 'b')]
  changeProjects()
  send('a', spent(1))
  send('gone', spent(1))
  await settle()
  expect(state.projects.map(({ id }) => id)).toEqual(['a', 'b'])
  expect(Object.keys(state.offices)).toEqual(['a', 'b'])
  // The event with 1 was queued before the answer came, so it is applied first and then replaced
  // along with the whole state.
  expect(state.offices.a?.spendToday).toBe(0)
  send('a', spent(2))
  frame()
  expect(state.offices.a?.spendToday).toBe(2)
})

test('the open project shows before the others are read, one by one, and keeps what happened meanwhile', async () => {
  await settle()
  stop()
  const { projects } = answer('a', 'b', 'c')
  const only = (id: string): AppSnapshot => ({ ...answer(id), projects })
  answers = [only('a')]
  parts = []
  stop = start('a')
  await settle()
  // The request for "b" fails, which leads at once to one for everything, the undefined part. That
  // fails too, so "a" stays as the only office until the retry a second later.
  expect([state.loaded, state.isPart, Object.keys(state.offices), parts]).toEqual([
    true,
    true,
    ['a'],
    [{ only: 'a' }, { only: 'b' }, undefined],
  ])
  // The second couldn't be read, so all is asked for again.
  answers = [answer('a', 'b')]
  await vi.advanceTimersByTimeAsync(1000)
  expect(Object.keys(state.offices)).toEqual(['a', 'b'])

  stop()
  const problems = ['B is damaged.']
  answers = [only('a'), { ...only('b'), problems }, only('c')]
  stop = start('a')
  await settle()
  expect([state.isPart, Object.keys(state.offices), state.problems]).toEqual([
    false,
    ['a', 'b', 'c'],
    problems,
  ])
  // What the second announced before its answer is part of that.
  expect([state.offices.a?.spendToday, state.offices.b?.spendToday]).toEqual([3, 0])

  stop()
  // The answer has no office for "gone", so the feed falls back to a full snapshot, and the one
  // project comes from that.
  answers = [{ ...only('a'), offices: {} }, answer('b')]
  stop = start('gone')
  await settle()
  expect([state.projects.length, Object.keys(state.offices)]).toEqual([1, ['b']])
})

test('streamed text leaves the state alone, and goes in the redraw that brings the message', () => {
  const message: ChatMessage = { id: 'm', kind: 'assistant', text: 'Hello', at: 1 }
  const seen: unknown[] = []
  const unsubscribe = streaming.subscribe('p', 'ada', () =>
    seen.push([streaming.get('p', 'ada'), state.offices.p?.messages.ada?.length]),
  )
  send('p', { type: 'delta', agentId: 'ada', text: 'Hel' })
  send('p', { type: 'delta', agentId: 'ada', text: 'lo' })
  frame()
  // toBe compares identity: with only deltas in the batch, update isn't called at all.
  expect(state).toBe(NOT_LOADED)
  send('p', { type: 'delta_clear', agentId: 'ada' })
  send('p', { type: 'message', agentId: 'ada', message })
  frame()
  // The subscriber runs once per frame, not once per delta. In the second frame it already finds
  // the message in the state, because the feed updates before it notifies.
  expect(seen).toEqual([
    ['Hello', undefined],
    ['', 1],
  ])
  unsubscribe()
})

test('nothing happens any more once it has stopped', async () => {
  await settle()
  answers = [answer('a')]
  send('p', spent(1))
  changeProjects()
  stop()
  frame()
  await vi.advanceTimersByTimeAsync(5000)
  // The second request had already taken its answer when the feed stopped. It arrives afterwards
  // and is ignored, and no retry follows.
  expect([state, asked]).toEqual([NOT_LOADED, 2])
})
