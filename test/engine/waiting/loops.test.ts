/*
 * Checks how the office judges the results of an agent's tool calls: as a loop that should end the
 * turn, or as progress. No model runs; `open` sets up a running task and a turn by hand, and its
 * `call` records a call and then hands its result to `countFailure` and `noteCall`, in that order.
 * The tests then read `pendingPark` on the agent and `block` on the task. Both build up from call
 * to call, so each test opens an office of its own.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { LiveAgent } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

type Result = { readonly failed?: boolean; readonly output?: string }
type Working = {
  readonly office: Office
  readonly agent: LiveAgent
  /** A tool comes back. */
  readonly call: (name: string, input: object, result?: Result) => void
}

/** An agent in the middle of a card's turn. */
const open = async (): Promise<Working> => {
  const { office } = await openOffice(await temporaryProject())
  const agent = office.mustGet('lead')
  const task = { id: 't', agentId: 'lead', title: 'Menu', brief: '', createdAt: 1, updatedAt: 1 } as const
  office.state.tasks.put({ ...task, status: 'running' })
  // The turn and `call` share this map. The office is told just an id and looks up here what was
  // called.
  const calls = new Map<string, string>()
  agent.abort = new AbortController()
  agent.turn = {
    id: 'turn',
    taskId: 't',
    cwd: office.folder,
    startedAt: Date.now(),
    runtime: 'claude',
    files: new Map(),
    calls,
    allowedCalls: new Set(),
  }
  const call: Working['call'] = (name, input, { failed = false, output = '' } = {}) => {
    // The map only grows, so its size gives a new id each time: 'call 0', 'call 1' and so on. The
    // entry has to be set before the office is told of the result.
    const id = `call ${calls.size}`
    calls.set(id, `${name} ${JSON.stringify(input)}`)
    office.countFailure(agent, id, failed, output)
    office.noteCall(agent, id, failed, output)
  }
  return { office, agent, call }
}

const TESTS = { command: 'npx vitest run' }

test('a call that fails three times in the same way ends the turn', async () => {
  const { agent, call } = await open()
  // Four failures each, one more than a loop needs, and still no stop: failures of these two tools
  // don't count.
  for (const name of ['mcp__office__hire', 'TaskUpdate']) {
    for (let time = 0; time < 4; time++) call(name, {}, { failed: true })
  }
  // The same command three times, but with a different output each time, which isn't the same
  // failure.
  for (const name of ['a', 'b', 'c']) call('Bash', TESTS, { failed: true, output: `FAIL ${name}` })
  const edit = { file_path: 'a' }
  // The success in the middle starts the count again, so just two failures stand at the end.
  for (const failed of [true, true, false, true, true])
    call('Edit', edit, { failed, output: 'No such text.' })
  expect(agent.pendingPark).toBeUndefined()

  call('mcp__drive__read', {}, { failed: true })
  // The third failure in a row for this edit. Neither the other tool's failure in between nor the
  // spaces around the message make it a new one.
  call('Edit', edit, { failed: true, output: ' No such text. ' })
  expect(agent.pendingPark).toEqual({
    reason: 'loop',
    question: 'Edit failed 3 times with the same input. Last error: No such text.',
  })
  await vi.waitFor(() => expect(agent.abort?.signal.aborted).toBe(true))
})

test('the same failures of a check are a loop, whenever they come', async () => {
  const { agent, call } = await open()
  // The outputs differ in nothing but the time. The check before each call shows that the stop
  // comes with the third and not sooner.
  for (const time of ['10:00:01', '10:00:09', '10:01:00']) {
    expect(agent.pendingPark).toBeUndefined()
    call('Bash', TESTS, { failed: true, output: `${time} FAIL a` })
  }
  expect(agent.pendingPark?.reason).toBe('loop')
})

test('new calls, changed checks, notes and files made elsewhere count as progress', async () => {
  const { office, agent, call } = await open()
  const folder = await temporaryFolder()
  const elsewhere = await temporaryProject({ files: { 'shot.png': '', 'other.png': '' }, git: false })
  const block = (): unknown => office.taskById('t')?.block
  // Two equal reads and one command make three calls, of which two are fresh. A file that isn't
  // there counts as no output.
  call('Read', { file_path: join(folder, 'gone.png') })
  call('Read', { file_path: join(folder, 'gone.png') })
  call('Bash', TESTS, { failed: true, output: 'FAIL a\nFAIL b' })
  expect(block()).toEqual({ calls: 3, fresh: 2 })
  expect(agent.turn?.progressed).toBeUndefined()

  // One failure fewer than before, so the check has changed, and that counts under `checks`.
  call('Bash', TESTS, { failed: true, output: 'FAIL b' })
  call('mcp__workspace__notes_write', {}, { failed: true })
  call('mcp__workspace__notes_write', {})
  // Names one file outside the project and one inside it. Just the outside one counts as an
  // output, and naming it again in the second call doesn't count twice. The failed note is left
  // out in the same way.
  const output = `Saved "${elsewhere.folder}/shot.png" and ${office.folder}/README.md.`
  call('mcp__browser__browser_screenshot', {}, { output })
  call('mcp__browser__browser_screenshot', {}, { output })
  expect(block()).toEqual({ calls: 8, fresh: 5, checks: 1, outputs: 1, notes: 1 })
  expect(agent.turn?.progressed).toBe(true)
  expect(office.taskById('t')?.blockProgress).toBe(true)
})
