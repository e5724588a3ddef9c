import { once } from 'node:events'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { atEnd, setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import type { ConnectionConfig, ConnectionMethod, ConnectionStatus } from '../../shared/accounts/connection'
import { setUserDataFolder } from '../../shell/folders'
import { send } from '../app/send'
import { handlers } from '../ipc/channels'
import { registerConnection } from '../ipc/connection'
import { connectionProblem } from './claudeProgram'
import {
  getConfig,
  loadConnection,
  runtimeFor,
  saveConfig,
  sdkEnv,
  sideEnv,
  taskEnv,
  turnBudget,
} from './connection'
import { connectionStatus } from './connectionStatus'

// No machine that runs tests has a keychain to unlock.
vi.mock('../../shell/secrets', () => ({
  encrypt: async (text: string) => Buffer.from(text).map(byte => byte ^ 1),
  decrypt: async (bytes: Buffer) => bytes.map(byte => byte ^ 1).toString(),
}))
vi.mock('../app/send', () => ({ send: vi.fn() }))

registerConnection()
const ask = async (channel: string, ...args: unknown[]): Promise<unknown> => handlers.request(channel, args)

let folder: string
const file = (name: string): string => join(folder, name)

/** Starts with what lies in the user-data folder. */
const start = async (saved?: object, env: Readonly<Record<string, string>> = {}): Promise<void> => {
  setEnvironment(env)
  if (saved) writeFileSync(file('connection.json'), JSON.stringify(saved))
  await loadConnection()
}

beforeEach(async () => {
  folder = await temporaryFolder()
  setUserDataFolder(folder)
})

const KEY = 'sk-ant-0123456789-abcd'
const MASKED = 'sk-ant-…abcd'

describe('at the start', () => {
  test('a key in the environment of a new person is the connection', async () => {
    await start(undefined, { ANTHROPIC_API_KEY: `${KEY}\r\n` })
    expect(sdkEnv().ANTHROPIC_API_KEY).toBe(KEY)
    expect(await connectionStatus()).toMatchObject({
      connected: true,
      label: 'API key',
      detail: MASKED,
      apiKeyHint: MASKED,
      apiKeyFromEnvironment: true,
    })
    expect(connectionProblem()).toBeUndefined()
  })

  test.each([{ method: 'claude' }, {}, { method: 'pigeon' }])(
    '%j stays with the person’s plan',
    async saved => {
      await start(saved, { ANTHROPIC_API_KEY: KEY })
      expect(getConfig().method ?? 'claude').toBe('claude')
      expect(sdkEnv()).not.toHaveProperty('ANTHROPIC_API_KEY')
    },
  )

  test('a key that turns up in the environment takes no project off the plan that it worked by', async () => {
    writeFileSync(file('projects.json'), JSON.stringify([{ id: 'shop' }]))
    setEnvironment({ ANTHROPIC_API_KEY: KEY })
    const methodAfter = async (before?: ConnectionMethod) => {
      await loadConnection(before)
      return getConfig().method
    }
    expect(await methodAfter()).toBe('apiKey')
    expect(await methodAfter('claude')).toBe('claude')
    expect(await methodAfter('apiKey')).toBe('apiKey')
  })

  test('a build that needs a key takes no plan', async () => {
    await start({ method: 'claude' }, { FORCE_API_KEY: '1', CLAUDE_CODE_OAUTH_TOKEN: 'x' })
    expect(await connectionStatus()).toMatchObject({
      method: 'apiKey',
      keyRequired: true,
      connected: false,
      detail: 'No key saved',
    })
    expect(connectionProblem()).toBe('Add your API key in Settings → Connection, then try again.')
    expect(() => saveConfig({ method: 'claude' })).toThrow('This build uses your own Anthropic API key.')
    expect(() => saveConfig({})).toThrow()
  })
})

test('without its key, nothing runs on another account of this computer', async () => {
  const method = 'apiKey'
  await start({ method }, { CLAUDE_CODE_OAUTH_TOKEN: 'x' })
  expect(connectionProblem()).toBe('Add your API key in Settings → Connection, then try again.')
  expect(await connectionStatus()).toMatchObject({ connected: false, detail: 'No key saved' })
  saveConfig({ method, extraEnv: 'ANTHROPIC_API_KEY=\nANTHROPIC_AUTH_TOKEN=of-a-gateway' })
  expect(connectionProblem()).toBeUndefined()
  expect(await connectionStatus()).toMatchObject({ connected: true })
})

test.each<[ConnectionConfig, Partial<ConnectionStatus>]>([
  [
    { method: 'vertex', projectId: 'shop' },
    { connected: false, label: 'Google Vertex AI', detail: 'Finish setting it up' },
  ],
  [
    { method: 'vertex', projectId: 'shop', region: 'us-east5' },
    { connected: true, detail: 'us-east5' },
  ],
  [
    { method: 'foundry', region: 'x' },
    { connected: false, label: 'Microsoft Foundry' },
  ],
  [
    { method: 'foundry', resource: 'shop' },
    { connected: true, detail: 'shop' },
  ],
  [
    { method: 'bedrock', profile: 'work' },
    { connected: false, label: 'Amazon Bedrock' },
  ],
  [
    { method: 'anthropicAws', workspaceId: 'w' },
    { connected: true, label: 'Claude Platform on AWS', detail: '' },
  ],
])('%j: %j', async (config, status) => {
  await start(config)
  expect(await connectionStatus()).toMatchObject({ ...status, billedPerToken: true })
})

test('agents without a runtime of their own run on the chosen subscription', async () => {
  await start({ method: 'bedrock' })
  await ask('connection:defaultRuntime', 'codex')
  expect([undefined, 'goose'].map(own => runtimeFor(own))).toEqual(['codex', 'goose'])
  await expect(ask('connection:defaultRuntime', 'claude')).rejects.toThrow('No subscription for claude.')
  await ask('connection:defaultRuntime', null)
  expect(getConfig()).toEqual({ method: 'bedrock' })
  expect(runtimeFor(undefined)).toBeUndefined()
})

test('what depends on the kind of call or of billing', async () => {
  await start({ method: 'apiKey', maxTurnUsd: 2, extraEnv: 'ENABLE_CLAUDEAI_MCP_SERVERS=true' })
  expect(sideEnv()).toEqual({ ...sdkEnv(), ENABLE_CLAUDEAI_MCP_SERVERS: 'false' })
  expect(taskEnv()).toEqual({ ...sdkEnv(), CLAUDE_CODE_PROMPT_CACHE_TTL: '5m' })
  expect(turnBudget()).toBe(2)
  saveConfig({ ...getConfig(), method: 'claude' })
  expect(turnBudget()).toBeUndefined()
})

describe('an API key', () => {
  /** An API that answers every key with this status, until the test ends. */
  const apiThatAnswers = async (status: number): Promise<readonly unknown[]> => {
    const asked: unknown[] = []
    const server = createServer(({ url, headers }, response) => {
      asked.push([url, headers['x-api-key'], headers['anthropic-version']])
      response.writeHead(status).end()
    }).listen(0, '127.0.0.1')
    atEnd(() => server.close())
    await once(server, 'listening')
    const address = server.address()
    setEnvironment({
      ANTHROPIC_BASE_URL: `http://127.0.0.1:${typeof address === 'object' && address?.port}/`,
    })
    return asked
  }

  test('is checked, kept and used, and forgotten again', async () => {
    await start({ method: 'vertex', region: 'r' })
    const asked = await apiThatAnswers(200)
    expect(await ask('connection:apiKey', ` ${KEY}\n`)).toMatchObject({ connected: true, detail: MASKED })
    expect(asked).toEqual([['/v1/models', KEY, '2023-06-01']])
    expect(getConfig()).toEqual({ method: 'apiKey', region: 'r' })

    await loadConnection()
    expect(sdkEnv().ANTHROPIC_API_KEY).toBe(KEY)
    expect(await ask('connection:apiKey', null)).toMatchObject({ connected: false, detail: 'No key saved' })
    expect(readdirSync(folder)).toEqual(['connection.json'])
  })

  test.each([
    [401, KEY, 'Anthropic rejected that key. Check it and try again.'],
    [403, KEY, 'Anthropic rejected that key. Check it and try again.'],
    [529, KEY, "Couldn't check the key (HTTP 529). Try again in a moment."],
    [200, `${KEY}\n${KEY}`, 'Anthropic rejected that key. Check it and try again.'],
    [200, `${KEY}é`, 'Anthropic rejected that key. Check it and try again.'],
  ])('that gets a %i changes nothing: %j', async (status, key, message) => {
    await start({ method: 'vertex' })
    await apiThatAnswers(status)
    await expect(ask('connection:apiKey', key)).rejects.toThrow(message)
    expect(getConfig()).toEqual({ method: 'vertex' })
    expect(readdirSync(folder)).toEqual(['connection.json'])
  })

  test('that can’t be checked at its gateway says so', async () => {
    await start()
    const gateway = 'ANTHROPIC_BASE_URL=http://127.0.0.1:1'
    await expect(ask('connection:apiKey', KEY, gateway)).rejects.toThrow(
      /^Couldn't reach Anthropic .*try again\.$/,
    )
  })

  test('is found in no message, event, log or file', async () => {
    const log = (['log', 'warn', 'error'] as const).map(name => vi.spyOn(console, name))
    const told: unknown[] = []
    await start()
    const tryKey = async (key: string): Promise<void> => {
      told.push(await ask('connection:apiKey', key).catch((error: unknown) => [String(error), error]))
    }
    await apiThatAnswers(200)
    await tryKey(KEY)
    told.push(await ask('connection:get'))
    await apiThatAnswers(500)
    await tryKey(KEY)
    await tryKey(`${KEY}\n${KEY}`)
    setEnvironment({ ANTHROPIC_BASE_URL: 'http://127.0.0.1:1' })
    await tryKey(KEY)

    told.push(...log.map(spy => spy.mock.calls), vi.mocked(send).mock.calls)
    told.push(readdirSync(folder).map(name => readFileSync(file(name), 'latin1')))
    expect(inspect(told, { depth: null })).not.toContain(KEY.slice(8))
  })
})

test('the connection’s file, which may hold a cloud account’s key, is its owner’s alone', async () => {
  await start({ method: 'bedrock' })
  await ask('connection:set', { method: 'bedrock', extraEnv: 'AWS_SECRET_ACCESS_KEY=x' })
  expect(statSync(file('connection.json')).mode & 0o777).toBe(0o600)
  await expect(ask('connection:set', { method: 'pigeon' })).rejects.toThrow("This connection can't be saved.")
})
