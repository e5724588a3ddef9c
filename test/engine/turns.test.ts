import { execFileSync } from 'node:child_process'
import { expect, test, vi } from 'vitest'
import type { ChatMessage } from '../../src/shared/chat'
import { setEnvironment } from '../kit/cleanup'
import { failure, hold, scriptedModel, tool } from '../kit/model'
import { openOffice, type OpenedOffice } from '../kit/office'
import { temporaryProject } from '../kit/project'

const open = async (): Promise<OpenedOffice> => openOffice(await temporaryProject())

const say = ({ office }: OpenedOffice, text: string): void =>
  office.act({ type: 'send', agentId: 'lead', text })

const idle = ({ office }: OpenedOffice): Promise<void> =>
  vi.waitFor(
    () => expect(office.mustGet('lead')).toMatchObject({ running: false, info: { status: 'idle' } }),
    {
      timeout: 15_000,
      interval: 20,
    },
  )

/** The chat as the person reads it. */
const chat = ({ office }: OpenedOffice): readonly string[] =>
  office.chatOf('lead').list.map(message => `${message.kind}: ${wordsOf(message)}`)

const wordsOf = (message: ChatMessage): string =>
  message.kind === 'tool' ? message.summary : 'text' in message ? message.text : ''

test('a follow-up goes on with the session, and each turn is charged its own part', async () => {
  const model = await scriptedModel()
  const opened = await open()
  model.replies('Four.')
  model.replies('Eight.')
  say(opened, 'Two and two?')
  await idle(opened)
  const { sessionId, costUsd } = opened.office.mustGet('lead').info
  say(opened, 'Twice that?')
  await idle(opened)

  expect(chat(opened)).toEqual([
    'user: Two and two?',
    'assistant: Four.',
    'user: Twice that?',
    'assistant: Eight.',
  ])
  expect(model.requests[1]?.body.messages.length).toBeGreaterThan(2)
  const { info } = opened.office.mustGet('lead')
  expect(info).toMatchObject({ sessionId, context: { model: expect.any(String) } })
  expect(costUsd).toBeGreaterThan(0)
  expect(info.costUsd).toBeCloseTo(2 * costUsd)
  expect(opened.events).toContainEqual({
    type: 'attention',
    agentId: 'lead',
    reason: 'finished',
    text: 'Eight.',
  })
})

test('a message reaches the running turn; a teammate’s waits for its own', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const { office } = opened
  const held = hold()
  model.replies('Red it is', held, [tool('TodoWrite', { todos: [] })], 'Blue, then.')
  model.replies('Green?')
  say(opened, 'Paint it')
  await held.reached
  say(opened, 'Make it blue')
  office.sendUserMessage('lead', 'Make it green', 'ann')
  expect(
    office.chatOf('lead').list.map(message => 'whileWorking' in message && message.whileWorking),
  ).toEqual([undefined, 'steered', 'waiting'])
  held.release()
  await idle(opened)

  expect(model.requests.map(({ text }) => text)).toEqual([
    'Paint it',
    expect.stringContaining('Make it blue'),
    'Make it green',
  ])
  expect(chat(opened).slice(-3)).toEqual([
    'assistant: Red it is',
    'assistant: Blue, then.',
    'assistant: Green?',
  ])
})

test('Stop ends a command at once, and what the agent had not read is answered', async () => {
  const model = await scriptedModel()
  const opened = await open()
  model.replies(tool('Bash', { command: 'touch started; sleep 4321' }), 'Never said.')
  model.replies('Blue.')
  say(opened, 'Paint it')
  await vi.waitFor(() => expect(sleeping()).toBe(true), 10_000)
  say(opened, 'Make it blue')
  opened.office.act({ type: 'stop', agentId: 'lead' })
  await vi.waitFor(() => expect(sleeping()).toBe(false), 1000)
  await idle(opened)

  expect(chat(opened)).toEqual([
    'user: Paint it',
    'tool: touch started; sleep 4321',
    'user: Make it blue',
    'note: Stopped.',
    'assistant: Blue.',
  ])
  expect(model.requests.map(({ text }) => text)).toEqual(['Paint it', 'Make it blue'])
  expect(opened.office.mustGet('lead').info.costUsd).toBeGreaterThan(0)
})

const GONE =
  "There's an issue with the selected model (claude-opus-5-6). It may not exist or you may not have access to it."

test.each([
  ['a bad request', failure(400, 'The prompt is odd.'), 'API Error: 400 The prompt is odd.'],
  ['a refused model', failure(404), GONE],
  [
    'a rate limit',
    failure(429),
    "Anthropic's rate limit stopped this turn after 5 tries. Wait a minute or two, then ask again.",
  ],
  [
    'an overloaded service',
    failure(529),
    "Anthropic's servers are overloaded right now, and 5 tries didn't get through. Ask again in a few minutes.",
  ],
])('%s ends the turn with one error, and the next message is answered', async (_, fails, text) => {
  setEnvironment({ CLAUDE_CODE_MAX_RETRIES: '1' })
  const model = await scriptedModel()
  const opened = await open()
  model.on(/^Hello/, fails, fails, fails)
  model.replies('I am back.')
  say(opened, 'Hello?')
  await idle(opened)
  say(opened, 'Are you there?')
  await idle(opened)
  expect(chat(opened)).toEqual([
    'user: Hello?',
    `note: ${text}`,
    'user: Are you there?',
    'assistant: I am back.',
  ])
})

test('an agent whose program dies says so, is charged, and goes on with its next message', async () => {
  const model = await scriptedModel()
  const opened = await open()
  model.replies('Let me see.', [tool('Bash', { command: 'kill -9 $PPID' })])
  model.replies('I am back.')
  say(opened, 'Hello?')
  await idle(opened)
  const { costUsd } = opened.office.mustGet('lead').info
  say(opened, 'Are you there?')
  await idle(opened)
  expect(chat(opened).slice(1)).toEqual([
    'assistant: Let me see.',
    'tool: kill -9 $PPID',
    'note: Error: Claude Code process terminated by signal SIGKILL',
    'user: Are you there?',
    'assistant: I am back.',
  ])
  expect(opened.office.chatOf('lead').list[2]).toMatchObject({ done: true, isError: true })
  expect(costUsd).toBeGreaterThan(0)
})

test('a long answer arrives whole, and word by word before that', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const text = 'All work and no play. '.repeat(10_000).trim()
  model.replies(text)
  say(opened, 'Tell me everything')
  await idle(opened)
  const deltas = opened.events.flatMap(event => (event.type === 'delta' ? event.text : []))
  expect(chat(opened)).toEqual(['user: Tell me everything', `assistant: ${text}`])
  expect(deltas.length).toBeGreaterThan(100)
  expect(deltas.join('')).toBe(text)
})

test('an agent whose session is gone starts a new one', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const { office } = opened
  const sessionId = '11111111-2222-4333-8444-555555555555'
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, sessionId }
  model.replies('Here I am.')
  say(opened, 'Hello?')
  await idle(opened)
  expect(chat(opened)).toEqual(['user: Hello?', 'assistant: Here I am.'])
  expect(office.state.agents.get('lead')?.sessionId).toMatch(/^(?!1111)/)
})

const sleeping = (): boolean =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).includes('sleep 4321\n')
