/** Someone who has a business begins another one. */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'

/**
 * The folder must exist before the app is set up, because its path goes into the environment. Both
 * tests share it, so what the first one makes is still there for the second.
 */
const root = await temporaryFolder()
const openProject = sharedApp({ WORKSPACE_ROOT: root })

test('an owner begins a second business from its kind, leaves, and begins again', async () => {
  const { app, id, model } = await openProject({
    view: 'simple',
    home: true,
    script: model => {
      // The general answer comes first and the one for the new business after it, so the later
      // rule has to win.
      model.on(() => true, 'Noted.')
      model.on(/Night meals/, 'Who would buy the first box?')
    },
  })
  const { press, sees, type, textsOf, named } = screenOf(app.page)
  // It has been there for a while.
  await app.page.evaluate(id => globalThis.app.setPinned(id, false), id)
  const businesses = () => textsOf('.business-card h2')

  await press('Your businesses')
  await press('Client work or an agency')
  await sees('A new client business')
  await type('Business name', 'Rye')
  await type('What the business does', 'Bread.')
  await press('Continue')
  await type('What you want help with first', 'More customers.')
  // The owner leaves at the last question, with everything filled in but nothing confirmed. No
  // business may come of that, so 'Project' stays alone.
  await press('Your businesses')
  await expect.poll(businesses).toEqual(['Project'])

  await press("A new idea I'm testing")
  await sees('A new idea')
  await type('Business name', 'Night meals')
  await type('What the business does', 'Meal boxes for night-shift nurses.')
  await press('Continue')
  const need = await named('What you want help with first', 'textbox').waitHandle()
  // The answer 'More customers.' belongs to the business that was given up. An empty field shows
  // that beginning again carries nothing over.
  expect(await need.evaluate(field => (field as HTMLTextAreaElement).value)).toBe('')
  await type('What you want help with first', 'Would anyone pay for one?')
  await press('Meet your manager')
  await sees('Who would buy the first box?')
  // The kind that was pressed at the start has to reach the model in words, not only shape the
  // questions on the screen.
  expect(model.requests.map(({ text }) => text).join('\n')).toContain("a new idea I'm testing")
  await press('Your businesses')
  await expect.poll(businesses).toEqual(['Night meals', 'Project'])
  await expect
    .poll(() => textsOf('.business-card .business-name p'))
    .toEqual(['Avery, no hires yet', 'Lead, no hires yet'])
})

test('nobody is led through a first run that they can’t see, and a kill costs a new business nothing', async () => {
  const { app: running, model } = await openProject({ view: 'simple' })
  // The page is looked up on every call, because a restart or a kill gives the app a new one and
  // helpers tied to the old page would fail.
  const now = () => screenOf(running.page)
  // Matching by the start of the name also catches a second folder with something added to 'Rye',
  // which an exact comparison would miss.
  const made = () => readdirSync(root).filter(name => name.startsWith('Rye'))
  // The test calls its own handle `running`, so `app` in this function is the bridge in the
  // window. Only `firstRun` is changed, the other settings are read and put back.
  await running.page.evaluate(async () => {
    await app.setSettings({ ...(await app.getSettings()), firstRun: { step: 'welcome' } })
  })
  await now().sees('Get started')
  await running.restart()
  await running.page.waitForSelector('.composer textarea')

  // The text is awaited on both sides of the kill: first so that the step has really been reached,
  // then to show that the app comes back to that same step.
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
  // Until the manager is met, the new business lives only in the app, without a folder.
  expect(made()).toEqual([])

  // The reply has to be ready before 'Meet your manager' is pressed, since that sends the first
  // request.
  model.replies('Who buys?')
  await now().type('What you want help with first', 'More customers.')
  await now().press('Meet your manager')
  await killedOn('Who buys?')
  expect(made()).toEqual(['Rye'])
  // After the kill the brief must not be sent a second time, which would show up here as another
  // request.
  expect(model.requests).toHaveLength(1)
  await now().press('Your businesses')
  await running.page.waitForSelector('main.home')
})
