/** One note in the windows of two people, on a network that comes and goes. */
import { readFileSync, writeFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { hasKeyring } from '../../kit/keyring'
import { caretAfter, noteBody } from '../../kit/note'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const NOTE = '---\ntitle: Menu\nupdated: 1000\n---\n\nSoup.\n\nBread.\n'

/**
 * Waits for the text itself, because the carets are placed in it. A restarted window needs this
 * again.
 */
const openNote = async ({ app: { page } }: Teammate): Promise<void> => {
  await page.locator('.place::-p-text(Scratchpads)').click()
  await page.locator('.doc-row::-p-text(Menu), .note-row::-p-text(Menu)').click()
  await page.waitForSelector('.prose')
}

/**
 * Makes the shown text and the saved Markdown comparable: "Soup.\n\nBread.\n" becomes "Soup.
 * Bread.".
 */
const words = (text: string): string => text.replaceAll(/\s+/g, ' ').trim()

const textOf = async ({ app: { page } }: Teammate): Promise<string> => {
  const text = await page.$eval('.prose', shown => {
    // Works on a copy, since removing nodes from the live text would change the editor. The other
    // person's caret sits inside the text and would add its own content to the words.
    const copy = shown.cloneNode(true) as HTMLElement
    for (const caret of copy.querySelectorAll('.collaboration-carets__caret')) caret.remove()
    // Joined block by block, because `textContent` of the whole would run paragraphs together as
    // "Soup.Bread.".
    return [...copy.children].map(({ textContent }) => textContent).join(' ')
  })
  // U+2060 is an invisible joiner that `\s` doesn't match, so it has to go separately.
  return words(text.replaceAll('\u2060', ''))
}

const typeAfter = async ({ app: { page } }: Teammate, words: string, text: string): Promise<void> => {
  await caretAfter(page, words)
  // The pause between keys spreads the typing out, so two people who type at once really overlap.
  await page.keyboard.type(text, { delay: 30 })
}

it.runIf(hasKeyring)('keeps all that two people write in one note', { timeout: 2 * WALK_MS }, async () => {
  const { ana, ben } = await teammates({ shared: true, files: { '.halvo/notes/menu.md': NOTE } })
  const both = [ana, ben]
  const texts = () => Promise.all(both.map(textOf))
  const saved = () => Promise.all(both.map(({ project }) => noteBody(project.folder, 'menu')))
  // Both windows have to show the text first, then both files have to hold it. Agreement on the
  // screen alone wouldn't prove that it was saved.
  const agree = async (text: string): Promise<void> => {
    await expect.poll(texts, { timeout: 60_000 }).toEqual([text, text])
    await expect.poll(async () => (await saved()).map(words), { timeout: 60_000 }).toEqual([text, text])
  }

  // At the same moment.
  await Promise.all(both.map(openNote))
  await Promise.all([typeAfter(ana, 'Soup.', ' With leeks.'), typeAfter(ben, 'Bread.', ' With butter.')])
  await agree('Soup. With leeks. Bread. With butter.')

  // Another program writes her file.
  const file = `${ana.project.folder}/.halvo/notes/menu.md`
  // Takes the focus out of the text before the file changes.
  await ana.app.page.locator('.note-title').click()
  writeFileSync(file, readFileSync(file, 'utf8').replace('Soup.', 'Stew.'))
  // Ben's window is asked, so the change has gone from her disk to him.
  await expect.poll(() => textOf(ben), { timeout: 30_000 }).toContain('Stew.')
  await agree('Stew. With leeks. Bread. With butter.')

  // Without a network each goes on alone.
  ben.wire.set('cut')
  // His wire is cut during both edits, so neither has seen the other's words when it is up again.
  await typeAfter(ana, 'leeks.', ' Hot.')
  await typeAfter(ben, 'butter.', ' Salted.')
  ben.wire.set('up')
  await agree('Stew. With leeks. Hot. Bread. With butter. Salted.')

  await typeAfter(ben, 'Salted.', ' Warm.')
  // He restarts right after his last key, with no wait for a save, while she goes on writing.
  // "Warm." has to survive that.
  await Promise.all([ben.app.restart(), typeAfter(ana, 'Hot.', ' Daily.')])
  await openNote(ben)
  await agree('Stew. With leeks. Hot. Daily. Bread. With butter. Salted. Warm.')

  // It goes while he writes in it.
  await Promise.all([
    typeAfter(ben, 'Warm.', ' Toasted and more'),
    ana.act({ type: 'note_delete', id: 'menu' }),
  ])
  await ben.app.page.locator('::-p-text(No scratchpads yet)').wait()
  // A later note shows that his changes still reach her. When it arrives alone, "Menu" was not
  // brought back by the words he typed during the deletion.
  await ben.act({ type: 'note_save', note: { title: 'Later', body: '' } })
  const titles = async () => (await ana.office()).notes.map(({ title }) => title)
  await expect.poll(titles, { timeout: 60_000 }).toEqual(['Later'])
})
