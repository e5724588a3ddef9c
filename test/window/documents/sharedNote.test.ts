/*
 * Builds the note page into one script in memory, runs it in the app's window and has three people
 * edit one note there. Keystrokes go through the real page, while opening, connecting and outside
 * revisions go through the global `sharedNote`, whose `markdown` shows what each copy would be
 * written out as. The steps build on each other: the undo part counts on what was typed before it,
 * and the last part on the revision that replaced the note.
 */
import { join } from 'node:path'
import { build } from 'vite'
import { expect, test } from 'vitest'
import { windowBundle } from '../../../scripts/build/bundles.js'
import { startApp } from '../../kit/app'
import type { SharedNotePage } from '../../kit/sharedNote'

declare const sharedNote: SharedNotePage

/**
 * Markdown has other spellings for much of this, such as `**it**` or `- one`, and needs only one
 * blank line where this has two. Exact comparisons with this text therefore show any rewriting.
 */
const NOTE = 'Say __it__.\n\n\n* one\n* two\n\n[![Logo](logo.png)](https://a.example)'

test('three people write one note, and its Markdown stays as it was where nobody wrote', async () => {
  // The result is evaluated as a plain script, so it has to be one self-contained chunk without
  // imports, and `import.meta`, which only modules may use, is replaced beforehand.
  const built = await build({
    ...windowBundle,
    publicDir: false,
    define: { 'process.env.NODE_ENV': '"development"', 'import.meta.url': '""' },
    build: {
      write: false,
      lib: { entry: join(import.meta.dirname, '../../kit/sharedNote.tsx'), formats: ['iife'], name: 'note' },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  })
  const files = [built].flat().flatMap(part => ('output' in part ? part.output : []))
  const script = files.find(file => file.type === 'chunk') ?? expect.unreachable()
  const { page } = await startApp()
  await page.evaluate(script.code)
  const texts = (): Promise<string[]> =>
    page.$$eval('section div.prose', all =>
      all.map(({ innerText }) => innerText.replaceAll(/\s+/g, ' ').trim()),
    )
  const markdown = (): Promise<string[]> => page.evaluate(() => Object.values(sharedNote.markdown))
  const type = async (name: string, keys: string): Promise<void> => {
    await page.locator(`#${name} .prose p`).click()
    await page.keyboard.press('End')
    await page.keyboard.type(keys)
  }

  // Both believe that they are alone, so both bring the text.
  await page.evaluate(note => {
    sharedNote.open('ana', note, false)
    sharedNote.open('ben', note, false)
  }, NOTE)
  await expect.poll(async () => (await texts()).length).toBe(2)
  // Each copy already holds the whole text when they meet. The merge must leave it there once, not
  // twice.
  await page.evaluate(() => sharedNote.connect(['ana', 'ben']))
  await page.evaluate(note => sharedNote.open('cy', note, true), NOTE)
  await expect.poll(texts).toEqual(Array(3).fill('Say it. one two Logo'))

  await type('ben', ' Now.')
  await expect.poll(markdown).toEqual(Array(3).fill(NOTE.replace('__it__.', '__it__. Now.')))
  await type('ana', ' Ana.')
  await expect.poll(markdown).toEqual(Array(3).fill(NOTE.replace('__it__.', '__it__. Now. Ana.')))
  expect(await page.$$eval('#cy .text-others li', all => all.map(({ textContent }) => textContent))).toEqual([
    'ana',
    'ben',
  ])
  expect(
    await page.$$eval('#cy .collaboration-carets__label', all => all.map(({ textContent }) => textContent)),
  ).toContain('ana')

  // Everyone takes back only what they wrote, and never the text that was there.
  await page.locator('#ben .prose p').click()
  // However many of the four presses Ben's own typing uses up, the rest must leave " Ana." and the
  // first text alone.
  for (let times = 0; times < 4; times++) {
    await page.keyboard.down('Control')
    await page.keyboard.press('z')
    await page.keyboard.up('Control')
  }
  await expect.poll(markdown).toEqual(Array(3).fill(NOTE.replace('__it__.', '__it__. Ana.')))

  // What comes into one window from outside reaches the others.
  await page.evaluate(() => sharedNote.revise('cy', 'Written by an agent'))
  await expect
    .poll(() => page.evaluate(() => [sharedNote.markdown.ana, sharedNote.markdown.ben]))
    .toEqual(Array(2).fill('Written by an agent'))

  // A line that somebody is about to write on stays one line.
  await type('cy', '\n  ')
  // Cy's second paragraph holds only two spaces, and neither revision mentions it. It must survive
  // both, without the new words landing in a paragraph of their own.
  for (const text of ['Written by an agent today', 'Written by an agent today, twice']) {
    await page.evaluate(revised => sharedNote.revise('cy', revised), text)
  }
  expect(await page.$$eval('#cy .prose p', all => all.map(({ textContent }) => textContent))).toEqual([
    'Written by an agent today, twice',
    '  ',
  ])
})
