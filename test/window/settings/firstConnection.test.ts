/** From a computer without Claude Code or a key to the lead's first answer, in the whole app. */
import { describe, expect, test } from 'vitest'
import type { View } from '../../../src/shared/app/view'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { hasOwnClaude, newComputer } from '../../kit/newComputer'
import { temporaryProject } from '../../kit/project'
import { OPENED_LINK, PRINTED_LINK } from '../../kit/standInClaude'

const QUESTION = 'What do we sell?'

/** A new person who wrote to the lead and followed what came of it into the dialog. */
const newPerson = async (view: View) => {
  const model = await scriptedModel()
  const computer = await newComputer(model)
  const { page } = await startApp({
    project: await temporaryProject(),
    env: { ...computer.env, APP_VIEW_DEFAULT: view },
  })
  const sees = (text: string) => page.locator(`::-p-text(${text})`).wait()
  const press = (name: string) => page.locator(`::-p-aria(${name}[role="button"])`).click()
  /** Presses Enter on the button that has the focus by itself. */
  const enter = async (name: string): Promise<void> => {
    const focused = () =>
      page.evaluate(() => {
        const button = document.activeElement
        return button?.textContent || button?.ariaLabel
      })
    await expect.poll(focused).toBe(name)
    await page.keyboard.press('Enter')
  }
  const getsAnswer = async (): Promise<void> => {
    model.replies('Soup.')
    await enter('Send again')
    await sees('Soup.')
    expect(model.requests.map(({ text }) => text)).toEqual([expect.stringContaining(QUESTION)])
    expect(await page.$('.chat-note button.button-primary')).toBeNull()
  }
  await page.locator('.composer textarea').fill(QUESTION)
  await page.keyboard.press('Enter')
  await press('Connect your AI')
  await sees('Not installed')
  return { computer, page, sees, press, enter, getsAnswer }
}

describe.skipIf(hasOwnClaude)('a new person', () => {
  test('in the Focused view installs, signs in and is answered, whatever goes wrong on the way', async () => {
    const { computer, page, sees, press, enter, getsAnswer } = await newPerson('simple')
    await press('Install')
    await sees('Check your internet connection and try again.')
    await press('Show the command')
    await sees('install.sh')
    expect(await problemsOf(page)).toEqual([])

    // The install goes on without the dialog, which finds it again.
    computer.network('slow')
    await press('Install')
    await page.keyboard.press('Escape')
    await enter('Connect your AI')
    await sees('Installing…')
    computer.network('online')
    await press('Sign in')
    await press('Cancel sign-in')
    await enter('Sign in')
    await enter('Open')
    await expect.poll(() => computer.opened).toEqual([OPENED_LINK])
    expect(await page.$('[role=alert]')).toBeNull()
    expect(await problemsOf(page)).toEqual([])

    const paste = async (code: string): Promise<void> => {
      await page.locator('::-p-aria(Sign-in code)').fill(code)
      await page.keyboard.press('Enter')
    }
    await press('Open the code page')
    await expect.poll(() => computer.opened).toEqual([OPENED_LINK, PRINTED_LINK])
    await paste('half')
    await sees('Start sign-in again.')
    await enter('Sign in')
    await paste('whole#code')
    await sees('ada@example.com')
    await enter('Close')
    await getsAnswer()
  })

  test('in the Advanced view installs, updates, signs in and is answered', async () => {
    const { computer, page, sees, press, enter, getsAnswer } = await newPerson('developer')
    expect(await problemsOf(page)).toEqual([])
    computer.network('online')
    computer.claude.behave({ version: '2.0.0', updatesTo: '2.1.300' })
    await press('Install')
    await enter('Update')
    await enter('Sign in with Claude')
    await expect.poll(() => computer.opened).toEqual([OPENED_LINK])
    await enter('Cancel sign-in')
    await enter('Sign in with Claude')
    await expect.poll(() => computer.opened).toHaveLength(2)
    computer.claude.behave({ signedInByBrowser: true })
    await sees('Signed in as ada@example.com · Claude Max')
    await page.keyboard.press('Escape')
    await getsAnswer()
  })

  test('who leaves before the sign-in is led back, and may sign in outside the app', async () => {
    const { computer, page, sees, press } = await newPerson('simple')
    computer.network('online')
    await press('Install')
    await sees('Signed out')
    await page.keyboard.press('Escape')
    await page.locator('.composer textarea').fill('Hello?')
    await page.keyboard.press('Enter')
    await page.locator('::-p-xpath((//button[.="Connect your AI"])[2])').click()
    await sees('Signed out')
    computer.claude.behave({
      account: { email: 'ada@example.com', subscriptionType: 'max' },
      confirmed: true,
    })
    await press('Check again')
    await press('Close')
    await sees('Send again')
  })
})
