/** From no AI account to one that works. */
import { expect, test, vi } from 'vitest'
import type { ConnectionConfig, ConnectionStatus } from '../../../src/shared/accounts/connection'
import type { SignedInPlan } from '../../../src/shared/channels/connection'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'
import { typeOver } from '../../kit/typeOver'

const signedOut: ConnectionStatus = {
  method: 'claude',
  billedPerToken: false,
  keyRequired: false,
  connected: false,
  label: 'Not signed in',
}
const withKey: ConnectionStatus = {
  ...signedOut,
  method: 'apiKey',
  apiKeyHint: 'sk-ant-…abcd',
  connected: true,
  label: 'API key',
}

test('a key is checked, saved, used and tried out', async () => {
  const saved: (ConnectionConfig | string | null)[] = []
  const gateways: string[] = []
  let refusal = ''
  const { page } = await openWindow(undefined, {
    answers: {
      'connection:get': () => ({
        config: { method: 'claude' },
        status: saved.length > 1 ? withKey : signedOut,
      }),
      'connection:waiting': () => ({ tasks: 0, projects: 0 }),
      'connection:set': config => {
        saved.push(config)
        return withKey
      },
      'connection:apiKey': (key, extraEnv = '') => {
        gateways.push(extraEnv)
        if (key === 'wrong') throw new Error('Anthropic rejected that key. Check it and try again.')
        saved.push(key)
        return { ...signedOut, apiKeyHint: withKey.apiKeyHint }
      },
      'connection:test': () => {
        if (refusal) throw new Error(refusal)
        return `Hello. ${'How are you? '.repeat(9)}`
      },
    },
  })
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  await page.locator('::-p-text(Anthropic API key)').click()
  const { press, sees, type } = screenOf(page)
  const extraEnv = 'ANTHROPIC_BASE_URL=https://gateway.test'
  await press('Extra environment variables')
  await type('Extra environment variables', extraEnv)
  const field = 'input[type=password]'
  await page.locator(field).fill('   ')
  await page.keyboard.press('Enter')
  await typeOver(page, field, 'wrong')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(Anthropic rejected that key.)').wait()
  expect(await page.$eval(field, input => (input as { value?: string }).value)).toBe('')
  await typeOver(page, field, 'sk-ant-1')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(Key saved and verified.)').wait()
  await page.locator('::-p-text(sk-ant-…abcd)').wait()
  await page.locator('::-p-text(Use this)').click()
  await page.locator('::-p-text(Saved.)').wait()

  await type('Stop a turn after ($)', '1O')
  await press('Test connection')
  await sees('Type an amount in dollars')
  await type('Stop a turn after ($)', '10')
  await press('Close')
  await answerQuestion(page, 'Keep editing')
  await press('Save')
  await sees('Saved.')
  await press('Test connection')
  await page.locator('::-p-text(Connected. Claude replied: “Hello. How are you?)').wait()
  const limited = { method: 'apiKey', maxTurnUsd: 10, extraEnv }
  expect(saved).toEqual(['sk-ant-1', { method: 'apiKey', extraEnv }, limited, limited])
  expect(gateways).toEqual([extraEnv, extraEnv])

  // Agents keep the way that works while another one is tried out.
  refusal = 'The request failed: no credentials'
  await page.locator('::-p-text(Amazon Bedrock)').click()
  await press('Test connection')
  await sees(refusal)
  expect(saved.slice(-2)).toEqual([{ ...limited, method: 'bedrock' }, limited])
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('dialog'))
})

test('a key takes the place of the plan only if the person has it start what waits for that', async () => {
  const connected: unknown[] = []
  const { page } = await openWindow(undefined, {
    answers: {
      'connection:get': () => ({
        config: { method: 'claude' },
        status: { ...signedOut, connected: true, label: 'Claude Max', apiKeyHint: withKey.apiKeyHint },
      }),
      'connection:waiting': () => ({ tasks: 12, projects: 6 }),
      'connection:set': ({ method }) => {
        connected.push(method)
        return signedOut
      },
      'connection:apiKey': key => {
        connected.push(key)
        return signedOut
      },
      'ai:services': () => [],
    },
  })
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  await page.locator('::-p-text(Anthropic API key)').click()
  const { press } = screenOf(page)
  const field = 'input[type=password]'
  await typeOver(page, field, 'sk-ant-1')
  for (const button of ['Use this', 'Test connection', 'Replace']) {
    await press(button)
    expect(await answerQuestion(page, 'Cancel')).toMatch(
      /^12 tasks in 6 projects wait for your plan\. Start them on this key\?/,
    )
  }
  expect(await page.$eval(field, input => (input as { value?: string }).value)).toBe('sk-ant-1')
  expect(connected).toEqual([])
  await press('Replace')
  await answerQuestion(page, 'Start them on this key')
  await vi.waitFor(() => expect(connected).toEqual(['sk-ant-1']))
})

test('a plan that is signed in says so while agents work by an API key', async () => {
  let plan: SignedInPlan | undefined = { plan: 'Claude Max', email: 'ada@example.com' }
  const claude = { id: 'claude', supported: true, installCommand: '', state: 'connected', version: '2.1.300' }
  const { page } = await openWindow(undefined, {
    answers: {
      'connection:get': () => ({ config: { method: 'apiKey' }, status: withKey }),
      'connection:plan': () => plan,
      'connection:logout': () => {
        plan = undefined
        return { ...withKey }
      },
      'ai:services': () => [claude],
    },
  })
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  const { press, sees } = screenOf(page)
  await sees('Key saved')
  await page.locator('::-p-text(Claude account)').click()
  await sees('Signed in as ada@example.com · Claude Max')
  await press('Sign out')
  await sees('Not signed in')
})

test('a build that needs a plan or a key asks for one until it has it', async () => {
  const steps: string[] = []
  const required = { ...signedOut, keyRequired: true }
  const { page, tell } = await openWindow(undefined, {
    answers: {
      'connection:get': () => ({ config: {}, status: required }),
      'subscription:status': runtime => ({
        runtime,
        installed: runtime === 'codex',
        signedIn: false,
        install: 'Run: install it',
      }),
      'subscription:sign-in': runtime => {
        steps.push(`sign in to ${runtime}`)
        return { runtime, installed: true, signedIn: true }
      },
      'connection:defaultRuntime': runtime => {
        steps.push(`run on ${runtime}`)
        return required
      },
    },
  })
  await page.locator('dialog').wait()
  // No key press can start a sign-in by accident.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('DIALOG')
  await page.locator('::-p-text(Sign in with Google)').click()
  await page.locator('::-p-text(Run: install it)').wait()
  await page.keyboard.press('Escape')
  await page.locator('::-p-text(Sign in with OpenAI)').click()
  await expect.poll(() => steps).toEqual(['sign in to codex', 'run on codex'])
  await page.locator('::-p-text(Connect a plan you already pay for)').wait()
  tell('connection:changed', { ...required, subscription: 'codex' })
  await page.waitForFunction(() => !document.querySelector('dialog'))
})
