import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import type { TeamState } from '../../../src/shared/server/teamServer'
import { startApp } from '../../kit/app'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryProject } from '../../kit/project'
import { newPerson, teamServer } from '../../kit/teamServer'

const stateIn = (page: Page): Promise<TeamState> => page.evaluate(() => globalThis.app.teamState())

it('uses no team server unless one is set up', async () => {
  const { page } = await startApp({ project: await temporaryProject() })
  expect(await stateIn(page)).toEqual({ server: '', signedIn: false, teams: [] })
  const refused = page.evaluate(() => globalThis.app.teamSignIn('ana@halvo.test', 'password'))
  await expect(refused).rejects.toThrow('No team server is set up.')
})

it.runIf(hasKeyring)('takes the account and its view along to another start', async () => {
  const { env, sql } = await teamServer()
  const ana = await newPerson('Ana')
  const halvo = await startApp({
    project: await temporaryProject(),
    env: { ...env, ...(await startKeyring()) },
  })
  const signIn = (email: string, password: string): Promise<TeamState> =>
    halvo.page.evaluate((...words) => globalThis.app.teamSignIn(...words), email, password)
  await expect(signIn(ana.email, 'wrong')).rejects.toThrow('Invalid login credentials')
  expect(await signIn(ana.email, ana.password)).toMatchObject({ signedIn: true, name: 'Ana' })
  const view = async (): Promise<unknown> =>
    (await sql('select app_view from profiles where id = $1', ana.id))[0]?.app_view
  await expect.poll(view).toMatch(/simple|developer/)

  await halvo.restart()
  expect(await stateIn(halvo.page)).toMatchObject({ signedIn: true, userId: ana.id })
  expect(await halvo.page.evaluate(() => globalThis.app.teamSignOut())).toMatchObject({ signedIn: false })
})
