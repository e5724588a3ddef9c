/** Setting up the app, in the real one: what is chosen holds, shows, and reaches the agents. */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { usageSummary } from '../../../src/main/accounts/usageLog'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

const THEME = `{ // a theme as people share them
  "name": "Dusk", /* dark */
  "colors": { "editor.background": "#221133", "foreground": "#eeddff", },
}`

const keys = async (
  page: Page,
  ...combo: readonly ('Control' | 'Shift' | 'KeyB' | 'KeyC' | 'Comma' | 'Tab')[]
) => {
  for (const key of combo) await page.keyboard.down(key)
  for (const key of combo.toReversed()) await page.keyboard.up(key)
}

const ground = (page: Page) => page.evaluate(() => getComputedStyle(document.body).backgroundColor)

test('looks, shortcuts and what agents know of the person hold after a restart', async () => {
  const model = await scriptedModel()
  const folder = await temporaryFolder()
  const files = { theme: join(folder, 'Dusk.json'), other: join(folder, 'notes.json') }
  writeFileSync(files.theme, THEME)
  writeFileSync(files.other, '[]')
  const app = await startApp({
    project: await temporaryProject(),
    env: { ...model.env, APP_VIEW_DEFAULT: 'developer' },
  })
  const { page } = app
  const { press, sees, type } = screenOf(page)

  await keys(page, 'Control', 'Comma')
  await sees('How Halvo looks.')
  await page.locator('::-p-text(Nord)').click()
  await expect.poll(() => ground(page)).toBe('rgb(46, 52, 64)')
  await sees('Nord is a dark theme, so it decides this.')
  const picker = await page.waitForSelector('.settings input[type=file]')
  await picker?.uploadFile(files.other)
  await sees("That file doesn't look like a VS Code color theme")
  await picker?.uploadFile(files.theme)
  await expect.poll(() => ground(page)).toBe('rgb(34, 17, 51)')
  expect(await page.$('[role=alert]')).toBeNull()

  await press('Keyboard')
  await press('Lead chat: Ctrl Shift C')
  await keys(page, 'Shift', 'KeyB')
  await sees('Include Ctrl or Alt so')
  await page.keyboard.press('Tab')
  await keys(page, 'Control', 'Shift', 'KeyB')
  await sees('Swapped with “Board”.')
  await press('Board: Ctrl Shift C')
  await page.keyboard.press('Escape')
  await press('Account')
  await sees('No team server is set up. The README says how to add one, under Teams.')
  expect(await page.evaluate(() => globalThis.app.teamState())).toEqual({
    server: '',
    signedIn: false,
    teams: [],
  })
  const refused = page.evaluate(() => globalThis.app.teamSignIn('ana@halvo.test', 'password'))
  await expect(refused).rejects.toThrow('No team server is set up.')
  await press('About me')
  await type('Role', 'Keeper of bees')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('dialog'))
  await keys(page, 'Control', 'Shift', 'KeyC')
  await page.waitForSelector('.board')

  await app.restart()
  const after = screenOf(app.page)
  await expect.poll(() => ground(app.page)).toBe('rgb(34, 17, 51)')
  await keys(app.page, 'Control', 'Shift', 'KeyB')
  model.replies('Good morning.')
  await app.page.locator('.composer textarea').fill('Hello')
  await app.page.keyboard.press('Enter')
  await after.sees('Good morning.')
  expect(JSON.stringify(model.requests[0])).toContain('Keeper of bees')

  await keys(app.page, 'Control', 'Comma')
  await after.press('Keyboard')
  await after.press('Lead chat: Ctrl Shift B')
  await app.page.keyboard.press('Backspace')
  await after.named('Board: Ctrl Shift B', 'button').wait()
  expect(await after.textsOf('.shortcut .chip')).toEqual([])

  // The build's own list.
  await after.press('About')
  await app.page.locator('[type=search]').fill('react-dom mit')
  await app.page.locator('.credit summary').click()
  await after.sees('Permission is hereby granted')

  // A file that can't be written.
  const settings = join(app.userData, 'settings.json')
  rmSync(settings)
  mkdirSync(settings)
  await after.press('Notifications')
  await after.named('Chime when an agent finishes', 'checkbox').click()
  await after.sees("Your settings couldn't be saved (EISDIR), so nothing changed.")
  expect(await app.page.$$eval('.switch:checked', all => all.length)).toBe(4)
})

test('a view that can’t be saved says why', async () => {
  const full = (): never => {
    throw new Error('The disk is full.')
  }
  const { page } = await openWindow({}, { answers: { 'settings:set': full } })
  const { press, sees } = screenOf(page)
  await keys(page, 'Control', 'Comma')
  await press('General')
  await page.locator('label:has([name=view]:not(:checked))').click()
  await sees('The disk is full.')
})

test.each([
  ['developer', 12],
  ['simple', 4],
] as const)('every section of the %s view can be read and heard', async (view, sections) => {
  const { page } = await openWindow(
    {},
    {
      view,
      dev: true,
      answers: {
        'app:about': () => ({
          version: '1.2.3',
          licenses: [
            { name: 'soup', version: '1', license: 'MIT', url: 'https://soup.example', text: 'Do.' },
          ],
        }),
        'profile:get': () => ({ role: 'Baker', preferences: ['In rhyme'] }),
        'linear:status': () => ({ connected: false }),
        'ai:services': () => [{ id: 'claude', state: 'connected' }],
        'subscription:status': runtime => ({ runtime, installed: true, signedIn: false }),
        'dev:usage': () => usageSummary(),
        'dev:flags': () => ({ unlimitedUsage: true }),
      },
    },
  )
  await keys(page, 'Control', 'Comma')
  await page.locator('.settings-link').wait()
  const links = await page.$$('.settings-link')
  expect(links).toHaveLength(sections)
  for (const link of links) {
    await link.click()
    if (await page.$('.shortcut-keys')) await page.locator('.shortcut-keys').click()
    expect(await problemsOf(page)).toEqual([])
  }
})

test('what is typed is saved on the way out, or the person hears that it was not', async () => {
  const saved: unknown[] = []
  let isBroken = false
  const { page, told } = await openWindow(
    {},
    {
      view: 'simple',
      answers: {
        'profile:get': () => ({ preferences: ['In rhyme'] }),
        'profile:set': profile => {
          if (isBroken) throw new Error('The disk is full.')
          saved.push(profile)
        },
        'settings:set': settings => void saved.push(settings),
      },
    },
  )
  const { press, sees, type } = screenOf(page)
  const open = () => keys(page, 'Control', 'Comma')
  const isClosed = () => page.waitForSelector('dialog', { hidden: true })

  await open()
  await press('Notifications')
  await page.focus('[type=number]')
  await page.keyboard.press('Tab') // on the way to what comes next
  await keys(page, 'Shift', 'Tab') // back, which selects what it holds
  await page.keyboard.type('500')
  await page.keyboard.press('Escape')
  await isClosed()
  expect(saved).toMatchObject([{ attentionPopup: 'fade', attentionPopupSeconds: 120 }])
  await open()
  await press('Notifications')
  await page.locator('::-p-text(Ping)').click()
  await page.locator('::-p-text(Ping)').click()
  await expect.poll(() => told.filter(([channel]) => channel === 'settings:test-sound')).toHaveLength(2)

  await press('You')
  await type('What you know', 'bread,, cakes , ')
  await press('In rhyme')
  await expect.poll(() => saved.at(-1)).toEqual({ expertise: ['bread', 'cakes'], preferences: [], facts: [] })
  isBroken = true
  await press('Short answers')
  await sees('The disk is full.')
  expect(await page.$$eval('[aria-pressed=true]', all => all.length)).toBe(0)
  isBroken = false
  await press('Short answers')
  await page.waitForSelector('[role=alert]', { hidden: true })
  isBroken = true
  await type('Role', 'Baker')
  await page.keyboard.press('Escape')
  await sees('The disk is full.')
  expect(await page.$eval('[aria-label=Role]', field => (field as { value?: string }).value)).toBe('Baker')
  await page.keyboard.press('Escape')
  await isClosed()
})
