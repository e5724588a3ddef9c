import { beforeAll, expect, test, vi } from 'vitest'
import { openOffice } from '../../../test/kit/office'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { standInAgy } from '../../../test/kit/standInAgy'
import { OPENED_LINK, standInClaude } from '../../../test/kit/standInClaude'
import { setUserDataFolder } from '../../shell/folders'
import { openAddress } from '../../shell/open'
import { loadConnection } from '../accounts/connection'
import { planStates } from '../accounts/plans'
import { offices } from '../app/state'
import { registerApp } from './app'
import { handlers } from './channels'
import { registerServices } from './services'

vi.mock('../../shell/open', () => ({ openAddress: vi.fn() }))
vi.mock('../app/send', () => ({ send: vi.fn() }))

// Both registrations are needed, since the first test also signs in through
// `subscription:sign-in`, which `registerServices` doesn't handle.
beforeAll(() => {
  registerApp()
  registerServices()
})

const ask = async (channel: string, ...args: unknown[]): Promise<unknown> => handlers.request(channel, args)

test('work goes on when the person has signed in outside the app, or to another plan by its own program', async () => {
  const { office } = await openOffice(await temporaryProject({ git: false }))
  offices.set('project', office)
  setUserDataFolder(await temporaryFolder())
  await loadConnection()
  const claude = await standInClaude()
  await standInAgy({ version: '1.5.21' })
  office.saveRun({ status: 'paused', account: { reason: 'Not logged in.', at: 1 } })
  await ask('ai:services', true)
  // Claude isn't signed in yet, so the check finds no connection and the pause for the account
  // stays.
  expect(office.state.autopilot.account).toBeDefined()
  claude.behave({ account: { email: 'ada@example.com', subscriptionType: 'max' }, confirmed: true })
  await ask('ai:services', true)
  expect(office.state.autopilot.account).toBeUndefined()

  const plans = (): readonly string[] => planStates().map(({ runtime }) => runtime)
  expect(plans()).toEqual(['claude'])
  await ask('subscription:sign-in', 'antigravity')
  // The plan is waited for, because it may turn up after the channel has already answered.
  await vi.waitFor(() => expect(plans()).toContain('antigravity'))
  // `offices` is shared by the module, so the next test would still find this office.
  offices.clear()
})

test('only a link of the sign-in that runs is opened', async () => {
  setUserDataFolder(await temporaryFolder())
  await standInClaude()
  // No sign-in runs yet, so the link is dropped. Of the four links asked for in this test, just
  // the third gets through.
  await ask('ai:openLink', `${OPENED_LINK}&before`)
  await ask('ai:signIn', 'claude')
  // The end of the first doesn't take the second with it.
  await ask('ai:signIn', 'claude')
  // A check of the services in between must leave the running sign-in alone, or the good link
  // below would be refused.
  await ask('ai:services', true)
  await ask('ai:openLink', 'https://claude.ai.evil.example/')
  await ask('ai:openLink', OPENED_LINK)
  await ask('ai:signInCancel')
  // After the cancel no service is left to judge the link, so even its own kind is dropped.
  await ask('ai:openLink', `${OPENED_LINK}&after`)
  expect(vi.mocked(openAddress).mock.calls).toEqual([[OPENED_LINK]])
})
