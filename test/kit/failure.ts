/** What the window showed when a test failed, since a wait that ran out says only what never came. */
import type { Page } from 'puppeteer-core'
import { onTestFinished, TestRunner } from 'vitest'

const MOST_CHARACTERS = 6_000

/** Call it after what ends the app is registered. Outside a test there is nothing to tell. */
export function tellAtFailure(page: () => Page): void {
  const test = TestRunner.getCurrentTest()
  if (!test || test.concurrent) return
  onTestFinished(async () => {
    if (test.result?.state !== 'fail') return
    const shown = await page()
      .evaluate(() => document.body.innerText)
      .catch((error: unknown) => `The page doesn't answer: ${String(error)}`)
    console.log(shown.slice(0, MOST_CHARACTERS))
  })
}
