import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { checkClaude, claudeRow, signedInPlan } from '../../../src/main/accounts/services/claudeRow'
import {
  cancelClaudeSignIn,
  claudeLogin,
  claudeLoginInTerminal,
  startClaudeSignIn,
  submitClaudeCode,
} from '../../../src/main/accounts/services/claudeSignIn'
import { getConfig, saveConfig } from '../../../src/main/accounts/connection'
import { testConnection } from '../../../src/main/accounts/testConnection'
import { usageRecords } from '../../../src/main/accounts/usageLog'
import { claudeVersion, installedClaude, updateClaude } from '../../../src/main/runtimes/claudeCode'
import { probeClaude } from '../../../src/main/runtimes/claudeProbe'
import type { ServiceRow } from '../../../src/shared/channels/connection'
import { setUserDataFolder } from '../../../src/shell/folders'
import { openAddress } from '../../../src/shell/open'
import { setEnvironment } from '../../kit/cleanup'
import { failure, scriptedModel } from '../../kit/model'
import { withoutClaude } from '../../kit/newComputer'
import { temporaryFolder } from '../../kit/project'
import { type Behaviour, OPENED_LINK, PRINTED_LINK, standInClaude } from '../../kit/standInClaude'

// Vitest moves this above the imports, so the sign-in code already gets the mock. By itself it
// opens nothing; a test that needs a person in the browser gives it one action.
vi.mock('../../../src/shell/open', () => ({ openAddress: vi.fn() }))
// Whoever runs the tests may have a Claude Code of their own there.
vi.mock('../../../src/main/runtimes/installFolders', async original => ({
  ...(await original<object>()),
  packageDirs: () => [],
}))

const MAX = { email: 'ada@example.com', subscriptionType: 'max' }

beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  setEnvironment({ PATH: withoutClaude().join(delimiter) })
  saveConfig({ method: 'claude' })
})

describe('a Claude Code', () => {
  // Each row names only the fields that matter, since toMatchObject passes over the others.
  // 2.1.279 and 2.1.280 lie on either side of the limit: the first is refused as too old, the
  // second is taken.
  test.each<[string, Behaviour, Partial<ServiceRow>]>([
    [
      'that doesn’t start',
      { version: null },
      {
        state: 'problem',
        message: "Claude Code is installed but doesn't start. Update it, or reinstall it.",
      },
    ],
    [
      'that is too old',
      { version: '2.1.279' },
      {
        state: 'outdated',
        message: 'Your Claude Code (2.1.279) is too old for Halvo. Update it to continue.',
      },
    ],
    ['that is signed out', { version: '2.1.280' }, { state: 'signedOut', version: '2.1.280' }],
    [
      'that is signed in',
      { account: MAX, confirmed: true },
      { state: 'connected', plan: 'Claude Max', detail: MAX.email },
    ],
    ['whose sign-in a request confirms', { account: MAX }, { state: 'connected', plan: 'Claude Max' }],
    [
      'that is billed by use',
      { account: { apiKeySource: 'login' } },
      { state: 'connected', plan: 'Claude Console' },
    ],
    [
      'whose sign-in was revoked',
      { account: MAX, refusal: 'authentication_failed' },
      { state: 'signedOut', message: 'Your Claude sign-in has expired or was revoked. Sign in again.' },
    ],
    [
      'whose request fails',
      { account: MAX, refusal: 'overloaded' },
      {
        state: 'problem',
        message: 'Claude Code is signed in, but a test request failed. Try again in a moment.',
      },
    ],
    [
      'that ends in the middle of its answer',
      { cut: true },
      {
        state: 'problem',
        message: "Claude Code didn't start. Try updating it, then check again.",
      },
    ],
  ])('%s', async (_, behaviour, row) => {
    await standInClaude(behaviour)
    expect(await checkClaude()).toMatchObject(row)
  })

  test('that is too old gives way to one that the person installed elsewhere', async () => {
    const { program } = await standInClaude({ account: MAX, confirmed: true })
    await standInClaude({ version: '2.1.279' })
    const { PATH } = process.env
    expect(await checkClaude()).toMatchObject({ state: 'connected' })
    expect(installedClaude()).toBe(program)
    // What else lies in its folder is no business of the agents.
    expect(process.env.PATH).toBe(PATH)
  })

  // The third column is the request that the program leaves unanswered. Silence at the start ends
  // in a message for the person, silence about limits in an unclear result.
  test.each<[string, Behaviour, string, object]>([
    ['nothing', { silent: true }, 'initialize', { message: 'Claude Code took too long to answer.' }],
    ['nothing of limits', { account: MAX, silent: 'usage' }, 'get_usage', { kind: 'unclear' }],
  ])('that says %s is given 30 seconds', async (_, behaviour, request, answer) => {
    const claude = await standInClaude(behaviour)
    // Only these two are faked. setImmediate stays real, because the loop below needs it to let
    // the program's output in.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // Runs even when an expectation fails, so that no later test is left with the faked clock.
    onTestFinished(() => void vi.useRealTimers())
    const probe = probeClaude(claude.program, process.env)
    // The clock may move only once the program has the request; any sooner, and the limit for that
    // request might not be running yet.
    while (!claude.heard.includes(request)) await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await probe).toMatchObject(answer)
    await vi.advanceTimersByTimeAsync(10_000) // The agent SDK gives the program a moment to end.
  })

  test('updates itself, or says why it can’t', async () => {
    const { program, behave } = await standInClaude()
    await expect(updateClaude(program, process.env)).rejects.toThrow(
      "Claude Code couldn't update itself. No permission to write there.",
    )
    behave({ updatesTo: '2.2.0' })
    await updateClaude(program, process.env)
    expect(await claudeVersion(program, process.env)).toBe('2.2.0')
  })
})

/** The folders of sign-ins, which hold their links. */
const signInFolders = (): readonly string[] =>
  readdirSync(tmpdir()).filter(name => name.startsWith('halvo-claude-login-'))

describe('signing in', () => {
  test('by the browser makes the plan the connection', async () => {
    const { behave } = await standInClaude()
    // Another method with a region, to see that signing in changes the method and keeps the
    // region.
    saveConfig({ method: 'bedrock', region: 'r' })
    expect((await claudeRow()).state).toBe('signedOut')
    // Plays the person: opening the link is what completes the sign-in. It has to be set before
    // claudeLogin, which opens it.
    vi.mocked(openAddress).mockImplementationOnce(() => behave({ signedInByBrowser: true }))
    await claudeLogin('claudeai')
    expect(openAddress).toHaveBeenCalledWith(OPENED_LINK)
    expect(getConfig()).toEqual({ method: 'claude', region: 'r' })
    expect(await claudeRow()).toMatchObject({ state: 'connected', detail: MAX.email })
    expect(signInFolders()).toEqual([])
  })

  test('by a code that the person pastes', async () => {
    await standInClaude()
    const onEnd = vi.fn()
    expect(await startClaudeSignIn(onEnd)).toEqual({ url: OPENED_LINK, codeUrl: PRINTED_LINK })
    const refusal = 'Paste the code the sign-in page shows, then try again.'
    // Empty, with a space inside, and far too long. A refused code doesn't use up the one try: the
    // next is still accepted, even with white space around it.
    for (const code of ['', 'two words', 'x'.repeat(5000)])
      expect(() => submitClaudeCode(code)).toThrow(refusal)
    submitClaudeCode(' abc#def\n')
    expect(() => submitClaudeCode('abc#def')).toThrow(
      'A code was already sent. Start sign-in again to retry.',
    )
    await vi.waitFor(() => expect(onEnd).toHaveBeenCalledWith({ ok: true }))
    // After the end there is no sign-in to send a code to, so the message differs from the one for
    // a second code.
    expect(() => submitClaudeCode('abc#def')).toThrow("Sign-in isn't running. Start it again.")
  })

  test.runIf(process.platform === 'linux')('in a terminal', async () => {
    await standInClaude({ opens: null, signedInByBrowser: true })
    const folder = await temporaryFolder()
    // Takes the place of a terminal without a window: shift drops the first argument, and exec
    // runs the others as a command.
    writeFileSync(join(folder, 'x-terminal-emulator'), '#!/bin/sh\nshift\nexec "$@"\n', { mode: 0o755 })
    // The folder comes first, so that its script is found before a terminal of this computer.
    setEnvironment({ PATH: [folder, process.env.PATH].join(delimiter), SHELL: '/bin/true' })
    await claudeLoginInTerminal()
    await vi.waitFor(async () => expect((await checkClaude()).state).toBe('connected'))
  })

  test('with the only link that there is', async () => {
    // With no link opened, the printed one has to serve for both.
    await standInClaude({ opens: null })
    const link = await startClaudeSignIn(vi.fn())
    expect(link).toEqual({ url: PRINTED_LINK, codeUrl: PRINTED_LINK })
    await cancelClaudeSignIn()
  })

  const UNFINISHED = "Claude Code couldn't finish signing in. Start sign-in again."

  // The code abc gets past submitClaudeCode, which takes it without a #; it is the sign-in itself
  // that then fails.
  test.each<[string, () => unknown, string]>([
    ['a wrong code', () => submitClaudeCode('abc'), UNFINISHED],
    ['a cancel', cancelClaudeSignIn, UNFINISHED],
  ])('ends with %s', async (_, act, message) => {
    await standInClaude()
    const onEnd = vi.fn()
    await startClaudeSignIn(onEnd)
    await act()
    await vi.waitFor(() => expect(onEnd).toHaveBeenCalledWith({ ok: false, message }))
    expect(signInFolders()).toEqual([])
  })

  // Three tries come to nothing: one is replaced, one cancelled, and one made with a program that
  // is too old. None may touch the saved connection.
  test('leaves a connection that works alone until it is confirmed', async () => {
    const claude = await standInClaude()
    const connection = { method: 'bedrock', region: 'r' } as const
    saveConfig(connection)
    const [first, second] = [vi.fn(), vi.fn()]
    await startClaudeSignIn(first)
    await startClaudeSignIn(second)
    // Agents work on by it, and so they do when the app is killed now.
    expect(getConfig()).toEqual(connection)
    await cancelClaudeSignIn()
    await vi.waitFor(() => expect(second).toHaveBeenCalled())
    claude.behave({ version: '2.1.0' })
    // Adds to the behaviour above: the version stays 2.1.0, which is what the login fails on.
    vi.mocked(openAddress).mockImplementationOnce(() => claude.behave({ signedInByBrowser: true }))
    await expect(claudeLogin('claudeai')).rejects.toThrow('Your Claude Code (2.1.0) is too old')
    expect(getConfig()).toEqual(connection)
  })

  test('fails when Claude Code ends before it shows a link, or isn’t there', async () => {
    const { program } = await standInClaude({ refusesSignIn: true })
    const onEnd = vi.fn()
    await expect(startClaudeSignIn(onEnd)).rejects.toThrow(
      'Claude Code stopped before it showed a sign-in link.',
    )
    // The failure is told twice: the promise rejects, as there is no link to return, and the
    // callback still hears of the end.
    expect(onEnd).toHaveBeenCalledWith({ ok: false, message: UNFINISHED })
    rmSync(program)
    await expect(startClaudeSignIn(onEnd)).rejects.toThrow("Claude Code isn't installed yet.")
    await expect(claudeLogin('console')).rejects.toThrow('Sign in with your Claude plan.')
  })

  test('a second time replaces the first, whose end leaves it alone', async () => {
    await standInClaude()
    const [first, second] = [vi.fn(), vi.fn()]
    await startClaudeSignIn(first)
    await startClaudeSignIn(second)
    // The first has to be over before the code is sent. If its end cleared what the second uses,
    // the code would be refused.
    await vi.waitFor(() => expect(first).toHaveBeenCalledWith({ ok: false, message: UNFINISHED }))
    submitClaudeCode('abc#def')
    await vi.waitFor(() => expect(second).toHaveBeenCalledWith({ ok: true }))
  })
})

test('a plan that is signed in is known while agents work by an API key', async () => {
  const claude = await standInClaude({ account: MAX, confirmed: true })
  setEnvironment({ ANTHROPIC_API_KEY: 'sk-1' })
  saveConfig({ method: 'apiKey' })
  expect(await signedInPlan()).toEqual({ plan: 'Claude Max', email: MAX.email })
  // The plan isn't remembered from the call before: once the account is gone, so is the plan.
  claude.behave({ account: null })
  expect(await signedInPlan()).toBeUndefined()
})

test('a connection is tried out with one small request', async () => {
  const model = await scriptedModel()
  saveConfig({ method: 'apiKey' })
  model.replies(' connected\n')
  expect(await testConnection()).toBe('connected')
  expect(usageRecords().at(-1)?.what).toBe('connection check')
  expect(model.requests[0]?.tools).toEqual([])
  // A 401 fails the trial with the service's own words, while a 529 is tried again, so that the
  // reply queued after it is the one that counts.
  model.replies(failure(401, 'The key was revoked.'))
  await expect(testConnection()).rejects.toThrow(/^The request failed: .*The key was revoked\./)
  model.replies(failure(529), 'connected')
  expect(await testConnection()).toBe('connected')
})

test('a cloud account that isn’t signed in fails the test with what to do', async () => {
  // Shuts off places where credentials of this computer could be found: the metadata service of a
  // cloud machine, the config file and the home folder.
  setEnvironment({
    AWS_EC2_METADATA_DISABLED: 'true',
    AWS_CONFIG_FILE: '/dev/null',
    HOME: await temporaryFolder(),
  })
  saveConfig({ method: 'bedrock', region: 'us-east-1' })
  await expect(testConnection()).rejects.toThrow(
    /^The request failed: .*Could not load AWS credentials .* Check or refresh your AWS credentials and try again\.$/,
  )
})
