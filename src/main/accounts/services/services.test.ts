import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { acpStandIn } from '../../../../test/kit/acpStandIn'
import { setEnvironment } from '../../../../test/kit/cleanup'
import { temporaryFolder } from '../../../../test/kit/project'
import { standInAgy } from '../../../../test/kit/standInAgy'
import type { ServiceState } from '../../../shared/channels/connection'
import { setUserDataFolder } from '../../../shell/folders'
import { runHidden } from '../../runtimes/runHidden'
import { loadConnection, setDefaultRuntime } from '../connection'
import { followConnected, serviceLimits } from './following'
import { checkGoogle } from './googleRow'
import { rowsOf } from './rowCache'
import { chooseAuthMethod, signIn, signInStatus } from './subscriptionSignIn'

// The folder has to be set before the connection is loaded, so that each test starts from an empty
// folder of its own.
beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  await loadConnection()
})

const limits = [{ id: 'seven_day', label: 'Weekly', utilization: 38 }]
/**
 * ChatGPT is connected in every set and has limits. `agentsNeed` is what keeps it from being ready
 * for agents.
 */
const rows = (claude: ServiceState, agentsNeed?: string, google: ServiceState = 'connected') => [
  rowsOf('claude', '')(claude),
  rowsOf('chatgpt', '')('connected', { agentsNeed, limits }),
  rowsOf('google', '')(google),
]

test('the team follows a service only when Claude is known not to work', () => {
  // An API key works, and a check that failed says nothing.
  expect(followConnected(rows('notInstalled'), true)).toBeUndefined()
  expect(followConnected(rows('problem'), false)).toBeUndefined()

  // From here each step builds on the default that the one before it set. ChatGPT lacks its
  // adapter, so Google's runtime becomes the default. Next both are ready, and the default stays
  // where it is. Then Google is signed out, and the default moves to codex, whose limits are shown
  // below.
  expect(followConnected(rows('signedOut', 'The adapter'), false)).toBe('antigravity')
  expect(followConnected(rows('signedOut'), false)).toBeUndefined()
  expect(followConnected(rows('signedOut', undefined, 'signedOut'), false)).toBe('codex')
  expect(serviceLimits(rows('signedOut'), false)).toMatchObject({ service: 'chatgpt', windows: limits })
  expect(serviceLimits(rows('signedOut'), true)).toBeUndefined()
  setDefaultRuntime(null)
  expect(serviceLimits(rows('signedOut'), false)).toBeUndefined()
})

test('an older agy is judged by a session, and signs in on the profile that agents use', async () => {
  setEnvironment({ GEMINI_API_KEY: 'another', google_api_key: 'another' })
  const agy = await standInAgy({ version: null })
  expect(await checkGoogle()).toMatchObject({
    state: 'problem',
    message: expect.stringContaining("doesn't start"),
  })
  // One step below 1.5.22, so the refusal can only come from the session.
  agy.behave({ version: '1.5.21', refusal: 'SUBSCRIPTION_REQUIRED' })
  expect((await checkGoogle()).message).toContain('eligible Google AI plan')
  agy.behave({ version: '1.5.21' })
  expect((await checkGoogle()).state).toBe('signedOut')

  expect(await signIn('antigravity')).toMatchObject({ signedIn: true, how: 'subscription' })
  expect(await checkGoogle()).toMatchObject({ state: 'connected', limits: undefined })
  expect(agy.starts.map(({ args }) => args[0])).not.toContain('usage')
  // Both spellings are looked for, since a key from the person's environment must not reach agy in
  // any case.
  expect(agy.starts.filter(({ env }) => 'GEMINI_API_KEY' in env || 'google_api_key' in env)).toEqual([])
})

test("a sign-in by the agent counts only when Codex's login is there afterwards", async () => {
  const home = await temporaryFolder()
  const file = join(home, 'auth.json')
  setEnvironment({ CODEX_HOME: home })
  // The agent answers `authenticate` with success both times, but only the second answer writes a
  // login to the file. That is why the first sign-in is rejected and the second counts.
  const { bin, heard } = await acpStandIn({
    initialize: [[{ result: { authMethods: [{ id: 'api-key' }, { id: 'chat-gpt' }] } }]],
    authenticate: [
      [{ result: {} }],
      [{ write: file, text: '{"tokens":{"access_token":"a"}}' }, { result: {} }],
    ],
  })
  writeFileSync(file, 'No JSON')
  await expect(signIn('codex', bin)).rejects.toThrow("The sign-in didn't finish.")
  expect((await signIn('codex', bin)).how).toBe('subscription')
  expect(heard('authenticate')[0]).toEqual({ methodId: 'chat-gpt' })
  writeFileSync(file, '{"tokens":{"access_token":""},"OPENAI_API_KEY":"k"}')
  expect(signInStatus('codex', bin).how).toBe('api-key')

  // The browser is chosen over the device login although it is listed second.
  expect(chooseAuthMethod([{ id: 'oauth-device' }, { id: 'browser-login' }])).toBe('browser-login')
  expect(() => signInStatus('opencode')).toThrow('No sign-in for opencode.')
})

test('a hidden login that was killed has failed', async () => {
  // The shell kills itself with signal 9, and 128 + 9 gives the 137 expected below. Starting
  // succeeds; the failure arrives through `done`.
  const login = await runHidden({ bin: 'sh', args: ['-c', 'kill -9 $$'] })
  await expect(login.done).rejects.toThrow('The login exited with code 137.')
})
