/*
 * Runs AcpAgent against real child processes that follow a script, and checks both what the client
 * gives back and what the program heard from it. A play names the steps for a request, and `heard`
 * returns what arrived under a name such as `session/new`. Most tests get a greeted agent from
 * `started`, since the capabilities that decide its later requests are known only after
 * `initialize`. The last test needs no process: it reads choices straight from an answer.
 */
import { existsSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { acpStandIn, asks, calls, ends, type Play, says } from '../../../../test/kit/acpStandIn'
import { atEnd, setEnvironment } from '../../../../test/kit/cleanup'
import { isRunning } from '../../../../test/kit/isRunning'
import { temporaryFolder } from '../../../../test/kit/project'
import { endAfterKill } from '../afterKill'
import { AcpAgent } from './acpAgent'
import { choices } from './protocol'

// With `spy` the real function still runs and its calls are recorded, so the test of a killed
// program can wait on them.
vi.mock(import('../afterKill'), { spy: true })

const SERVER = {
  name: 'workspace',
  http: 'http://127.0.0.1:1/',
  stdio: { command: 'relay', args: [], env: [] },
}

/**
 * The stop is registered before the greeting, so a program whose `initialize` fails is ended too.
 * Stopping twice is harmless, since `stop` keeps one promise.
 */
async function started(play: Play, env = {}) {
  const { bin, heard } = await acpStandIn(play)
  const agent = new AcpAgent('Robot', bin, [], tmpdir(), env)
  atEnd(() => agent.stop())
  await agent.initialize()
  return { agent, heard }
}

test('a program gets its tool servers in the form it takes, and resumes only if it says so', async () => {
  const plain = await started({})
  await plain.agent.newSession('/work', [SERVER])
  expect(plain.heard('session/new')).toEqual([
    { cwd: '/work', mcpServers: [{ name: 'workspace', ...SERVER.stdio }] },
  ])
  // Without the `loadSession` capability this is refused before a request is sent.
  await expect(plain.agent.loadSession('s', '/work', [])).rejects.toThrow("This agent can't resume sessions.")

  const agentCapabilities = { loadSession: true, mcpCapabilities: { http: true } }
  const able = await started({ initialize: [[{ result: { agentCapabilities } }]] })
  await able.agent.loadSession('s', '/work', [SERVER])
  expect(able.heard('session/load')[0]?.mcpServers).toEqual([
    { type: 'http', name: 'workspace', url: SERVER.http, headers: [] },
  ])
})

test('stray lines, failing handlers and unknown requests leave a prompt running', async () => {
  const log = join(await temporaryFolder(), 'trace')
  setEnvironment({ ACP_LOG: log })
  // No JSON, JSON that is no record, an answer whose id is text, and one to id 99: the prompt must
  // outlast them all.
  const stray = ['Starting…', 'null', '{"id":"2","result":{}}', '{"id":99,"result":{}}'].map(print => ({
    print,
  }))
  const read = { ask: 'fs/read_text_file', params: {} }
  const { agent, heard } = await started({
    'session/prompt': [[...stray, says('One'), says('Two'), asks({ title: 'a' }), asks({}), read, ends()]],
  })
  const seen: unknown[] = []
  // Throws on every update; two entries in `seen` show that the first error didn't keep the second
  // update away.
  agent.onUpdate = (_session, update) => {
    seen.push(update)
    throw new Error('Broken.')
  }
  // Title 'a' gets the second option, `allow_once`. The call without a title throws, which must
  // reach the program as `cancelled`, never as permission.
  agent.onPermission = async (_session, { title }, options) => {
    if (!title) throw new Error('Broken.')
    return options[1]?.optionId
  }
  expect(await agent.prompt('s', 'Hello')).toEqual({ stopReason: 'end_turn' })
  expect(seen).toHaveLength(2)
  expect(heard('answer')).toMatchObject([
    { result: { outcome: { outcome: 'selected', optionId: 'allow_once' } } },
    { result: { outcome: { outcome: 'cancelled' } } },
    { error: { code: -32601, message: 'Not supported: fs/read_text_file' } },
  ])
  // The Z ends the ISO time, and `<` marks a line that came from the program.
  expect(readFileSync(log, 'utf8')).toContain('Z Robot < Starting…\n')
})

test('failures say what the program said', async () => {
  const { agent } = await started({
    authenticate: [[{ error: { code: -32000, message: 'Sign in.', data: { why: 'new' } } }]],
    'session/prompt': [[{ complain: '1\n2\n3\n4\n5\n6\n', exit: 3 }]],
  })
  await expect(agent.request('authenticate', {})).rejects.toMatchObject({
    code: -32000,
    data: { why: 'new' },
  })
  // Six lines were complained and the error keeps the last five, so "1" is missing.
  await expect(agent.prompt('s', 'Hello')).rejects.toThrow(/^Robot stopped: exit code 3\n2\n3\n4\n5\n6$/)
  await expect(agent.prompt('s', 'Hello')).rejects.toThrow("Robot isn't running")

  // The constructor doesn't throw for a missing program; the child's `error` event fails the
  // waiting greeting.
  const missing = new AcpAgent('Robot', '/no/such/program', [], tmpdir())
  await expect(missing.initialize()).rejects.toThrow(/^Robot stopped: .*ENOENT/)
})

test('stopping fails what waits, and a launch can take variables out', async () => {
  // Set before the start, because the constructor copies the environment when it launches the
  // program.
  setEnvironment({ SOMEBODY_ELSES_KEY: 'secret' })
  const { agent, heard } = await started({ 'session/prompt': [[]] }, { SOMEBODY_ELSES_KEY: undefined })
  expect(heard('start')[0]?.env).not.toHaveProperty('SOMEBODY_ELSES_KEY')
  // The expectation is attached before `stop`, so the rejection finds a handler. The pattern ends
  // after "stopped" because a deliberate stop gives no reason.
  const waiting = expect(agent.prompt('s', 'Hello')).rejects.toThrow(/^Robot stopped$/)
  await agent.stop()
  await waiting
})

test('the commands of a program that is killed end with it', async () => {
  const file = join(await temporaryFolder(), 'pid')
  // `exec` keeps the shell's process id, so the number in the file is that of the running `sleep`.
  const run = { run: `echo $$ > '${file}'; exec sleep 600` }
  const { agent, heard } = await started({ 'session/prompt': [[run, calls({ toolCallId: '1' })]] })
  const over = expect(agent.prompt('s', 'Wait')).rejects.toThrow('Robot stopped')
  // A file that is missing or still empty counts as 0, which keeps the poll going.
  const pid = (): number => Number(existsSync(file) && readFileSync(file, 'utf8'))
  await expect.poll(pid).toBeGreaterThan(0)
  // The kill must wait until the command's id has been handed over; after it, the program can't be
  // asked for its children.
  await expect.poll(() => vi.mocked(endAfterKill).mock.lastCall?.[1]).toContain(pid())
  process.kill(Number(heard('start')[0]?.pid), 'SIGKILL')
  await over
  await expect.poll(() => isRunning(pid())).toBe(false)
})

test('an option comes before a list of models, and its groups are made one list', () => {
  const [a, b] = ['a', 'b'].map(value => ({ value, name: value.toUpperCase() }))
  const models = { currentModelId: 'c', availableModels: [{ modelId: 'c', name: 'C' }] }
  // One grouped option and one bare one, to come out as the flat list a, b.
  const options = [{ group: 'first', options: [a] }, b]
  const configOptions = [{ id: 'model', type: 'select', currentValue: 'b', options }]
  expect(choices({ configOptions, models }, 'model')).toEqual({
    via: 'config',
    configId: 'model',
    current: 'b',
    options: [a, b],
  })
  expect(choices({ models }, 'model')).toMatchObject({ via: 'models', options: [{ value: 'c' }] })
  expect(choices({ configOptions, models }, 'mode')).toBeUndefined()
})
