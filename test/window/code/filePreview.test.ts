/*
 * Clicks the files that a reply names and reads what the preview dialog makes of each: formatted
 * Markdown, plain text, or a sentence on why there is nothing to show. All five files exist when
 * the reply comes, since the last one must get its button before it is deleted.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'

/**
 * Two mebibytes, 2 × 1024 × 1024. In full.txt the first line and its break take 5 bytes, so the
 * file is exactly this size and still shown, while over.txt has one byte more.
 */
const LIMIT = 2_097_152

test('the Focused view shows a file to read, or says why it has nothing to show', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'See `PLAN.MD`, `full.txt`, `over.txt`, `data.db` and `gone.txt`.')
  const project = await temporaryProject({
    git: false,
    files: {
      'PLAN.MD': '---\ntitle: Spring\n---\n\nOpen **early**.\n',
      'full.txt': `a  b\n${'x'.repeat(LIMIT - 5)}`,
      'over.txt': 'x'.repeat(LIMIT + 1),
      'data.db': Uint8Array.from([65, 0, 66]),
      'gone.txt': '',
    },
  })
  const { page } = await startApp({ project, env: { APP_VIEW_DEFAULT: 'simple' } })
  await page.locator('.composer textarea').fill('Where is the plan?')
  await page.keyboard.press('Enter')

  const look = async (name: string, shown: RegExp): Promise<void> => {
    await page.locator(`::-p-aria([name="${name}"][role="button"])`).click()
    await page.waitForSelector(`dialog[aria-label="${name}"]`)
    await expect.poll(() => page.$eval('.file-preview-body', body => body.innerHTML)).toMatch(shown)
    if (name === 'PLAN.MD') expect(await problemsOf(page)).toEqual([])
    await page.keyboard.press('Escape')
    // The dialog must be gone before the next button can be clicked.
    await page.waitForSelector('dialog', { hidden: true })
  }
  await look('PLAN.MD', /^<pre class="printed">title: Spring<\/pre>.*<p>Open <strong>early<\/strong>/)
  await look('full.txt', /^<pre>a {2}b\nx+<\/pre>$/)
  await look('over.txt', /This file is too large to show here\./)
  // The file has a zero byte between two letters, which is enough for it not to count as text.
  await look('data.db', /This file isn't text, so there's nothing to show here\./)
  await page.waitForSelector('::-p-aria([name="gone.txt"][role="button"])')
  await rm(join(project.folder, 'gone.txt'))
  await look('gone.txt', />That file doesn't exist\.</)
})
