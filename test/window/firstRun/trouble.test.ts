/** What can go wrong between the first start and a business that works. Nobody is trapped, and nothing is sent twice. */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { failure, scriptedModel } from '../../kit/model'
import { temporaryFolder } from '../../kit/project'
import { screenOf } from '../../kit/screen'

/**
 * Goes from the name to the last answer, leaving the description empty, and stops before "Meet
 * your manager" so that the caller decides when the brief goes out.
 */
const founded = async (page: Page): Promise<void> => {
  const { press, type, sees } = screenOf(page)
  await type('Business name', 'Rye')
  await press('Continue')
  await sees('What does Rye do?')
  await press('Continue')
  await type('What you want help with first', 'More customers.')
}

test('a key alone is enough, a folder that can’t be made or is gone costs a step, and endless questions end', async () => {
  const model = await scriptedModel()
  const root = join(await temporaryFolder(), 'work')
  // A file stands where the folder for projects should be, so making a folder inside it fails with
  // ENOTDIR.
  writeFileSync(root, 'This is no folder.')
  const running = await startApp({ env: { FIRST_RUN_ANSWERED: undefined, WORKSPACE_ROOT: root } })
  const now = () => screenOf(running.page)
  await now().press('Get started')
  await now().sees('API key is connected')
  await now().press('Continue')
  // As a folder name this would mean the parent folder. The screen keeps showing it, while the
  // folder is called "Untitled".
  await now().type('Business name', '..')
  await now().press('Continue')
  await now().sees('What does .. do?')
  await now().press('Continue')
  await now().sees(`Couldn't make the folder ${join(root, 'Untitled')} (ENOTDIR).`)
  // With the file out of the way, the same button tries again and makes the root as well as the
  // project's folder.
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
  // The refused key is met once: neither the failure nor the way into the chat sends the brief
  // again.
  expect(model.requests).toHaveLength(1)
  expect(readdirSync(root)).toEqual(['Rye'])

  // From the name on once more, with a manager who never stops asking. It is stopped once.
  model.forget()
  // The person answers three questions. The app itself replies to "Four?" and asks for an end, and
  // "Sound good?" then leads to the offer of more to say. That makes five requests: the brief,
  // three answers and the stop.
  for (const question of ['One?', 'Two?', 'Three?', 'Four?', 'Sound good?']) model.replies(question)
  // Puts the app back to the name step while it runs, with no project left from the first round.
  await running.page.evaluate(async () => {
    for (const { id } of (await app.getSnapshot()).projects) await app.removeProject(id)
    await app.setSettings({ ...(await app.getSettings()), firstRun: { step: 'name' } })
  })
  await founded(running.page)
  await now().press('Meet your manager')
  for (const question of ['One?', 'Two?', 'Three?']) {
    await now().sees(question)
    await now().type('Your answer', 'Yes.')
    await now().press('Continue')
  }
  await now().sees('Your manager has more to say.')
  expect(model.requests.map(({ text }) => text).at(-1)).toContain("That's enough questions for now.")
  expect(model.requests).toHaveLength(5)
})
