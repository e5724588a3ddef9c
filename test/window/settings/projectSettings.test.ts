/** The dialog with a project's settings: what is saved, and what asks before it is lost. */
import { expect, test } from 'vitest'
import { settingsFrom } from '../../../src/main/files/projectSettings'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import { openWindow } from '../../kit/window'

/** The dialog of a project whose settings live as long as the test. */
const openSettings = async (saved: object = {}) => {
  const kept = { settings: settingsFrom({ ...saved }) }
  const asked: unknown[] = []
  const window = await openWindow(undefined, {
    answers: {
      'project:settings:get': () => kept.settings,
      'project:settings:set': (_: string, settings: ProjectSettings) => {
        kept.settings = settingsFrom({ ...settings })
      },
      'project:rename': (_, name) => void asked.push(name),
      'git:ensureWorkBranch': (_, name) => void asked.push(name),
      'team:files': () => [],
    },
  })
  const { page } = window
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await page.locator('dialog ::-p-text(Stillpoint settings)').wait()
  const sees = (text: string) => page.locator(`dialog ::-p-text(${text})`).wait()
  const press = (name: string) => page.locator(`dialog ::-p-aria(${name}[role="button"])`).click()
  const isGone = () => page.waitForFunction(() => !document.querySelector('dialog'))
  return { ...window, kept, asked, sees, press, isGone }
}

test('a changed name asks before it is lost', async () => {
  const { page, sees, press, isGone, asked } = await openSettings()
  await page.locator('dialog input').fill('Harbour')
  await sees('Unsaved changes')
  await page.keyboard.press('Escape')
  await sees('You have unsaved changes')
  await press('Keep editing')
  await page.keyboard.press('Escape')
  await sees('You have unsaved changes')
  await page.locator('.question-dialog ::-p-aria(Save[role="button"])').click()
  await isGone()
  expect(asked).toEqual(['Harbour'])
})
