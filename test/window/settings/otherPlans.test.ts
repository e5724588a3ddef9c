/** A person without Claude connects ChatGPT, on the real Codex, or Google, in the whole app. */
import { writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { largeProgram } from '../../../scripts/largePrograms.js'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { problemsOf } from '../../kit/accessibility'
import { onCodex } from '../../kit/acpPrograms'
import { startApp } from '../../kit/app'
import { chatgptAccount, DEVICE_CODE } from '../../kit/chatgptAccount'
import { endEngine } from '../../kit/engine'
import { scriptedModel } from '../../kit/model'
import { hasOwnClaude, newComputer } from '../../kit/newComputer'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { GOOGLE_CODE, GOOGLE_LINK, standInAgy } from '../../kit/standInAgy'
import { typeOver } from '../../kit/typeOver'

/** The app in the Focused view, with "Connect your AI" open, and a way to press the buttons of one service. */
const connecting = async (service: string, env: Readonly<Record<string, string | undefined>>) => {
  const app = await startApp({
    project: await temporaryProject(),
    env: { ...env, APP_VIEW_DEFAULT: 'simple' },
  })
  const { page } = app
  const open = () => page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  const sees = (text: string) => page.locator(`::-p-text(${text})`).wait()
  const press = (name: string) =>
    page.locator(`::-p-xpath(//section[@aria-label="${service}"]//button[.="${name}"])`).click()
  await sees('Not connected')
  await open()
  return { app, page, open, sees, press }
}

describe.skipIf(hasOwnClaude)('without Claude', () => {
  test.runIf(hasPrograms('openssl'))(
    'ChatGPT is installed and signed in to, and the lead answers on it',
    async () => {
      const model = await scriptedModel()
      const codex = await onCodex(model, { provider: 'requires_openai_auth = true' })
      const [account, computer, programs] = [
        await chatgptAccount(),
        await newComputer(model),
        await temporaryFolder(),
      ]
      // The test's copy stands in for the download.
      const npm = `#!/bin/sh\n[ "$*" = "ci --ignore-scripts" ] && ln -s '${largeProgram('chatgpt')}/node_modules' .\n`
      writeFileSync(join(programs, 'npm'), npm, { mode: 0o755 })
      writeFileSync(join(programs, 'package-lock.json'), '{}')
      const { page, open, sees, press } = await connecting('ChatGPT', {
        ...computer.env,
        ...codex.env,
        ...account.env,
        CHATGPT_PROGRAMS: programs,
        PATH: [programs, computer.env.PATH].join(delimiter),
      })
      const askForCode = async (): Promise<void> => {
        await press('Sign in')
        await sees('this screen updates by itself')
        await press('My browser is on another device: use a code instead')
      }
      await press('Install')

      account.behave({ refusesCodes: true })
      await askForCode()
      await sees('ChatGPT refused code sign-in.')
      account.behave({ refusesCodes: false })
      await askForCode()
      await sees(DEVICE_CODE)
      await press('Cancel sign-in')
      await askForCode()
      await sees(DEVICE_CODE)
      expect(await page.$('[role=alert]')).toBeNull()
      expect(await problemsOf(page)).toEqual([])
      account.typeCode()
      await sees('ada@example.com · Weekly 62% left')
      await sees("ChatGPT: what's left")
      await page.keyboard.press('Escape')
      await sees('Plan left: 62%')

      model.replies('Soup.')
      await page.locator('.composer textarea').fill('What do we sell?')
      await page.keyboard.press('Enter')
      await sees('Soup.')

      account.behave({ revoked: true })
      await open()
      await sees('Your ChatGPT sign-in has expired or was revoked.')
      await page.keyboard.press('Escape')
      await sees('Not connected')
    },
  )

  test('Google is updated, signed in to and out of, and nothing of it outlasts the app', async () => {
    const agy = await standInAgy({ version: '1.5.0' })
    const computer = await newComputer(await scriptedModel())
    const { app, page, sees, press } = await connecting('Google', {
      ...computer.env,
      GEMINI_API_KEY: 'another',
    })
    const paste = async (code: string): Promise<void> => {
      await typeOver(page, '::-p-aria(Sign-in code)', code)
      await page.keyboard.press('Enter')
    }
    await sees('Your Antigravity (1.5.0) is too old')
    await press('Update')
    await press('Sign in')
    await press('Open')
    await expect.poll(() => computer.opened).toEqual([GOOGLE_LINK])
    await paste('https://antigravity.google/oauth-callback?state=other&code=1')
    await sees('Paste the code the Antigravity page shows')
    await paste('wrong')
    await sees("Antigravity couldn't finish Google sign-in.")
    await press('Sign in')
    await paste(GOOGLE_CODE)
    await sees('5-hour 90% left · Weekly 20% left')
    await sees('Plan left: 20%')
    await sees("Google: what's left")
    expect(await problemsOf(page)).toEqual([])
    await press('Sign out')
    await page.waitForSelector('.plan-limits', { hidden: true })
    expect(agy.starts.filter(({ env }) => 'GEMINI_API_KEY' in env)).toEqual([])

    // One waits for a code, and one never answers.
    await press('Sign in')
    await sees('Paste it here.')
    agy.behave({ hangs: true })
    await page.locator('::-p-aria(Check again)').click()
    await expect.poll(() => agy.starts.at(-1)?.args[0]).toBe('usage')
    await endEngine(app.engine)
    for (const { pid } of agy.starts) await expect.poll(() => isRunning(pid)).toBe(false)
  })
})

const isRunning = (pid: number): boolean => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
