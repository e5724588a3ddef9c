import { beforeAll, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { OPENED_LINK, standInClaude } from '../../../test/kit/standInClaude'
import { setUserDataFolder } from '../../shell/folders'
import { openAddress } from '../../shell/open'
import { handlers } from './channels'
import { registerServices } from './services'

vi.mock('../../shell/open', () => ({ openAddress: vi.fn() }))
vi.mock('../app/send', () => ({ send: vi.fn() }))

beforeAll(registerServices)

const ask = async (channel: string, ...args: unknown[]): Promise<unknown> => handlers.request(channel, args)

test('only a link of the sign-in that runs is opened', async () => {
  setUserDataFolder(await temporaryFolder())
  await standInClaude()
  await ask('ai:openLink', `${OPENED_LINK}&before`)
  await ask('ai:signIn', 'claude')
  // The end of the first doesn't take the second with it.
  await ask('ai:signIn', 'claude')
  await ask('ai:services', true)
  await ask('ai:openLink', 'https://claude.ai.evil.example/')
  await ask('ai:openLink', OPENED_LINK)
  await ask('ai:signInCancel')
  await ask('ai:openLink', `${OPENED_LINK}&after`)
  expect(vi.mocked(openAddress).mock.calls).toEqual([[OPENED_LINK]])
})
