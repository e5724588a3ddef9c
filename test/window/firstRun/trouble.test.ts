/** What can go wrong between the first start and a business that works. Nobody is trapped, and nothing is sent twice. */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { Settings } from '../../../src/shared/app/settings'
import { startApp } from '../../kit/app'
import { failure, scriptedModel } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'

const LONG = { timeout: 240_000 }

/** The screen that asks for the name, of a person whose agents run on a key. */
const ASKED_FOR_NAME = { step: 'name' } as const

const goTo = (page: Page, firstRun: Settings['firstRun']): Promise<void> =>
  page.evaluate(async run => {
    await app.setSettings({ ...(await app.getSettings()), firstRun: run })
  }, firstRun)

const founded = async (page: Page): Promise<void> => {
  const { press, type, sees } = screenOf(page)
  await type('Business name', 'Rye')
  await press('Continue')
  await sees('What does Rye do?')
  await press('Continue')
  await type('What you want help with first', 'More customers.')
}

test(
  'a key alone is enough, and a folder that can’t be made or is gone costs nothing but a step',
  LONG,
  async () => {
    const model = await scriptedModel()
    const root = join(await temporaryFolder(), 'work')
    writeFileSync(root, 'This is no folder.')
    const running = await startApp({ env: { FIRST_RUN_ANSWERED: undefined, WORKSPACE_ROOT: root } })
    const now = () => screenOf(running.page)
    await now().press('Get started')
    await now().sees('API key is connected')
    await now().press('Continue')
    await now().type('Business name', '..')
    await now().press('Continue')
    await now().sees('What does .. do?')
    await now().press('Continue')
    await now().sees(`Couldn't make the folder ${join(root, 'Untitled')} (ENOTDIR).`)
    rmSync(root)
    await now().press('Continue')
    await now().sees('Where do you most need help?')
    expect(readdirSync(root)).toEqual(['Untitled'])

    await running.kill(() => rmSync(root, { recursive: true }))
    await now().sees('What takes most of your time right now?')
    model.replies(failure(401, 'invalid x-api-key'))
    // As if the app had been ended before it noted that the business is made.
    await running.page.evaluate(createIn => app.createProject({ name: 'Rye', createIn }), root)
    await founded(running.page)
    await now().press('Meet your manager')
    await now().sees('Your manager ran into a problem.')
    await now().press('Continue in the manager chat')
    await running.page.waitForSelector('.composer textarea')
    expect(model.requests).toHaveLength(1)
    expect(readdirSync(root)).toEqual(['Rye'])
  },
)

test('a manager who never stops asking is stopped once', LONG, async () => {
  const model = await scriptedModel()
  const root = await temporaryFolder()
  const running = await startApp({ env: { FIRST_RUN_ANSWERED: undefined, WORKSPACE_ROOT: root } })
  const { press, type, sees } = screenOf(running.page)
  await sees('Get started')
  await goTo(running.page, ASKED_FOR_NAME)
  for (const question of ['One?', 'Two?', 'Three?', 'Four?', 'Sound good?']) model.replies(question)
  await founded(running.page)
  await press('Meet your manager')
  for (const question of ['One?', 'Two?', 'Three?']) {
    await sees(question)
    await type('Your answer', 'Yes.')
    await press('Continue')
  }
  await sees('Your manager has more to say.')
  expect(model.requests.map(({ text }) => text).at(-1)).toContain("That's enough questions for now.")
  expect(model.requests).toHaveLength(5)
})

test(
  'someone who has projects is led through no first run that nobody could see, and begins another business',
  LONG,
  async () => {
    const model = await scriptedModel()
    const root = await temporaryFolder()
    const running = await startApp({ project: await temporaryProject(), env: { WORKSPACE_ROOT: root } })
    const now = () => screenOf(running.page)
    await goTo(running.page, { step: 'welcome' })
    await now().sees('Get started')
    await running.restart()
    await running.page.waitForSelector('.composer textarea')

    const killedOn = async (text: string): Promise<void> => {
      await now().sees(text)
      await running.kill()
      await now().sees(text)
    }
    // Killed at each step, it ends up with one folder and one brief.
    await now().press('Your businesses')
    await now().press('Client work or an agency')
    await killedOn('A new client business')
    await now().type('Business name', 'Rye')
    await now().type('What the business does', 'Bread.')
    await now().press('Continue')
    await killedOn('Where do you most need help?')
    expect(readdirSync(root)).toEqual([])

    model.replies('Who buys?')
    await now().type('What you want help with first', 'More customers.')
    await now().press('Meet your manager')
    await killedOn('Who buys?')
    expect(readdirSync(root)).toEqual(['Rye'])
    expect(model.requests).toHaveLength(1)
    await now().press('Your businesses')
    await running.page.waitForSelector('main.home')
  },
)
