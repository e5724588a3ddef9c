/** The usual rules for people who can't see well or don't use a mouse. */
import { readFile } from 'node:fs/promises'
import type { Result, RunOptions } from 'axe-core'
import type { Page } from 'puppeteer-core'

const CHECKER = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url)

declare global {
  // oxlint-disable-next-line no-var -- only this declares a global
  var axe: { run(options: RunOptions): Promise<{ readonly violations: readonly Result[] }> }
}

/** What is seriously wrong on the page, in light and in dark. */
export const problemsOf = async (page: Page): Promise<readonly string[]> => {
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(await readFile(CHECKER, 'utf8'))
  const problems: string[] = []
  // In the dark only the colours are others.
  const looks = { light: {}, dark: { runOnly: ['color-contrast', 'link-in-text-block'] } } satisfies Record<
    string,
    RunOptions
  >
  for (const [scheme, rules] of Object.entries(looks)) {
    await page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: scheme }])
    problems.push(
      ...(await page.evaluate(async rules => {
        const { violations } = await axe.run({ ...rules, resultTypes: ['violations'], preload: false })
        return violations
          .filter(({ impact }) => impact === 'serious' || impact === 'critical')
          .flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target.join(' ')}`))
      }, rules)),
    )
  }
  return problems
}
