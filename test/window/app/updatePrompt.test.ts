import { expect, test } from 'vitest'
import { ASKS_TO_LEAVE, type SelfUpdateState } from '../../../src/shared/channels/updates'
import { problemsOf } from '../../kit/accessibility'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

test('the card offers the newer code first, then the release, and can be answered over a dialog', async () => {
  const asked: string[] = []
  const note = (what: string) => (when?: string) => void asked.push(when ? `${what} ${when}` : what)
  const { page, tell } = await openWindow(
    {},
    {
      answers: {
        'update:status': () => ({ version: '0.2.0' }),
        'selfupdate:state': () => ({ status: 'none' }),
        'selfupdate:run': note('run'),
        'selfupdate:cancel': note('cancel'),
        'selfupdate:dismiss': note('dismiss'),
        'update:install': note('install'),
        'team:files': () => [],
        'project:settings:get': () => ({ defaults: {} }),
      },
      view: 'simple',
    },
  )
  const { press, sees, type } = screenOf(page)
  const inState = (state: SelfUpdateState): void => tell('selfupdate:state', state)
  await sees('Halvo 0.2.0 is ready.')
  // Beside the sidebar are the chat's buttons.
  const endOf = (selector: string) => page.$eval(selector, element => element.getBoundingClientRect().right)
  expect(await endOf('.update-card')).toBeLessThan(await endOf('.sidebar'))

  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  await page.locator('dialog').wait()
  inState({ status: 'available', dev: false })
  await sees('Code changed since this build.')
  await press('Rebuild & restart')
  await press('When agents finish')
  inState({ status: 'waiting' })
  await press('Cancel')
  inState({ status: 'failed', error: 'A comma is missing.' })
  await sees('A comma is missing.')
  expect(await problemsOf(page)).toEqual([])
  await press('Try again')
  await press('Dismiss')

  inState({ status: 'none' })
  await press('Restart to update')
  await expect.poll(() => asked).toEqual(['run now', 'run idle', 'cancel', 'run now', 'dismiss', 'install'])
  await page.keyboard.press('Escape')
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await type('Business name', 'Still water')
  await press('Restart to update')
  await answerQuestion(page, 'Keep editing')
  const waits = () => page.$(`[${ASKS_TO_LEAVE}]`)
  expect(await waits()).not.toBeNull()
  inState({ status: 'waiting', forDialog: true })
  await sees('Restarting when you close the dialog…')
  inState({ status: 'available', dev: false })
  await press('When agents finish')
  await sees('You have unsaved changes')
  expect(asked).toHaveLength(6)
  await press('Discard')
  await expect.poll(() => asked.length).toBe(7)
  expect(await waits()).toBeNull()

  inState({ status: 'none' })
  await press('Later')
  await page.waitForSelector('.update-card', { hidden: true })
  tell('update:ready', { version: '0.3.0' })
  inState({ status: 'building' })
  await sees('Building the new version…')
  inState({ status: 'none' })
  await page.waitForSelector('.update-card', { hidden: true })
})
