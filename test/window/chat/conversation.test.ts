import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { startApp } from '../../kit/app'
import { hold, scriptedModel, slowly, tool } from '../../kit/model'
import type { ScriptedModel } from '../../kit/model'
import { type TemporaryProject, temporaryProject } from '../../kit/project'

// Each test starts the app and has several turns with the real Claude Code.
vi.setConfig({ testTimeout: 60_000 })

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30" fill="red"/></svg>'

const CARD = { id: 'abc12345', title: 'Fix login', column: 'doing', description: '', order: 0, noteIds: [] }

async function openChat(): Promise<{
  page: Page
  model: ScriptedModel
  project: TemporaryProject
  say: (text: string) => Promise<void>
}> {
  const model = await scriptedModel()
  const project = await temporaryProject({
    files: {
      'menu.md': '# Menu\n',
      'one.svg': PICTURE,
      'two.svg': PICTURE,
      '.halvo/board.json': JSON.stringify({ cards: [{ ...CARD, createdAt: 1, updatedAt: 1 }] }),
    },
  })
  const { page } = await startApp({ project })
  await page.evaluate(async () => {
    const settings = await globalThis.app.getSettings()
    await globalThis.app.setSettings({ ...settings, view: { ...settings.view, mode: 'developer' } })
  })
  const say = async (text: string): Promise<void> => {
    await page.locator('.composer textarea').fill(text)
    await page.keyboard.press('Enter')
  }
  return { page, model, project, say }
}

/** What the page shows of the elements that a selector finds. */
const texts = (page: Page, selector: string): Promise<readonly string[]> =>
  page.$$eval(selector, found =>
    found.map(each => (each instanceof HTMLElement ? each.innerText.trim() : '')),
  )

test('steps show as they happen, and fold away from the answer', async () => {
  const { page, model, say } = await openChat()
  const writing = hold()
  model.replies(
    tool('Read', { file_path: 'menu.md' }),
    slowly('abc12345 is **next**.\n\nThen '),
    writing,
    'lunch.',
  )
  await say('What is next?')

  await writing.reached
  // A locator looks again only when elements change, and misses a text that grows in its place.
  await expect
    .poll(() => texts(page, '.streaming'), { timeout: 30_000 })
    .toEqual([expect.stringContaining('Then')])
  expect(await texts(page, '.steps li')).toEqual([expect.stringContaining('Read menu.md')])
  expect(await texts(page, '.streaming strong, .streaming .card-link')).toEqual([
    expect.stringContaining('Fix login'),
    'next',
  ])
  writing.release()

  const work = page.locator('.worked ::-p-text(1 step)')
  await work.wait()
  expect(await page.$('.steps, .streaming, .live-status')).toBeNull()
  await work.click()
  await page.locator('.steps ::-p-text(Read menu.md)').wait()

  // The person answers a passage, and finds the way back to it.
  await page.locator('.reply ::-p-aria([name="Reply"][role="button"])').click()
  model.replies('Soup.')
  await say('Which lunch?')
  await page.locator('.reply ::-p-text(Soup.)').wait()
  expect(model.requests.at(-1)?.text).toContain('> Then lunch.')
  await page.locator('.mine .reply-chip ::-p-text(is next)').click()
  await page.locator('.reply.msg-flash').wait()
})

test('text from an agent can neither act nor take the window with it', async () => {
  const { page, model, say } = await openChat()
  model.replies(
    [
      '<img src=x onerror="document.title=1"> <script>document.title = 1</script>',
      '[click](javascript:document.title=1) [page](https://a.example/b)',
      '![secret](https://evil.example/?k=1)',
      'Sent to \u202Eselpmaxe\u202C.',
    ].join('\n\n'),
  )
  await say('Show me')
  await page.locator('.reply ::-p-text(Sent to [U+202E]selpmaxe)').wait()
  const reply = (await texts(page, '.reply')).join()
  expect(reply).toContain('<script>document.title = 1</script>')
  expect(await page.$$eval('.reply a', links => links.map(link => link.getAttribute('href')))).toEqual([
    'https://a.example/b',
  ])

  // A picture on the web is asked for only when the person wants it.
  expect(await page.$('.reply img')).toBeNull()
  const picture = page.waitForRequest(request => request.url() === 'https://evil.example/?k=1')
  await page.locator('.reply ::-p-text(evil.example)').click()
  await picture

  model.replies(`${'>'.repeat(5000)} deep`)
  await say('Deeper')
  await page.locator('.md-source ::-p-text(deep)').wait()
  model.replies('Fine.')
  await say('Still there?')
  await page.locator('.reply ::-p-text(Fine.)').wait()
  expect(await page.title()).not.toBe('1')
})

test('pictures of the project open in the viewer, by pointer and by key', async () => {
  const { page, model, project, say } = await openChat()
  model.replies('![first](one.svg) ![second](./two.svg) ![lost](gone.png)')
  await say('Pictures, please')
  await page.waitForFunction(() => document.querySelectorAll('.md-picture img').length === 2)

  await page.locator('::-p-aria([name="second"][role="button"])').click()
  const shown = (): Promise<readonly string[]> =>
    texts(page, 'dialog.viewer .viewer-bar > :not(button, .viewer-gap)')
  await page.locator('dialog.viewer').wait()
  expect(await shown()).toEqual(['second', '2 / 2', '100%'])
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('+')
  expect(await shown()).toEqual(['first', '1 / 2', '150%'])
  await page.keyboard.press('ArrowLeft')
  expect(await shown()).toEqual(['second', '2 / 2', '100%'])

  await page.locator('dialog.viewer ::-p-text(Copy)').click()
  await page.locator('dialog.viewer ::-p-text(Copied)').wait()

  await page.keyboard.press('Escape')
  expect(await page.$('dialog.viewer')).toBeNull()
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('second')

  await project.write({ 'one.svg': PICTURE.replace('width="40"', 'width="55"') })
  model.replies('![wider](one.svg)')
  await say('Make it wider')
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.md-picture img[alt=wider]')?.naturalWidth === 55,
  )
})
