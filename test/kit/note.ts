/** The text of a note on screen, as a person writes in it, and its file. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'

/** Puts the caret behind these words of the open text, as a click there would. */
export const caretAfter = async (page: Page, words: string, tries = 5): Promise<void> => {
  const place = await page.waitForFunction(
    sought => {
      const text = document.createTreeWalker(
        document.querySelector('.prose') ?? document.body,
        NodeFilter.SHOW_TEXT,
      )
      while (text.nextNode()) {
        const at = text.currentNode.textContent?.indexOf(sought) ?? -1
        if (at < 0) continue
        const range = document.createRange()
        range.setStart(text.currentNode, at + sought.length - 1)
        range.setEnd(text.currentNode, at + sought.length)
        text.currentNode.parentElement?.scrollIntoView({ block: 'nearest' })
        const { right, top, height } = range.getBoundingClientRect()
        return { x: right, y: top + height / 2 }
      }
      return undefined
    },
    {},
    words,
  )
  const { x, y } = (await place.jsonValue()) ?? { x: 0, y: 0 }
  await page.mouse.click(x, y)
  // A notice that comes or goes above the text moves it under the pointer.
  if (tries > 1 && !(await isCaretAfter(page, words))) await caretAfter(page, words, tries - 1)
}

const isCaretAfter = (page: Page, words: string): Promise<boolean> =>
  page.evaluate(sought => {
    const { focusNode, focusOffset = 0 } = getSelection() ?? {}
    const range = document.createRange()
    range.setStart(document.querySelector('.prose') ?? document.body, 0)
    if (focusNode) range.setEnd(focusNode, focusOffset)
    return range.toString().replaceAll('\u2060', '').endsWith(sought)
  }, words)

/** Pastes what another program has copied, by its types; a picture when there is none. */
export const pasteInto = (page: Page, copied: Readonly<Record<string, string>>): Promise<void> =>
  page.$eval(
    '.prose',
    (prose, copied) => {
      const clipboardData = new DataTransfer()
      for (const [type, text] of Object.entries(copied)) clipboardData.setData(type, text)
      if (!clipboardData.types.length)
        clipboardData.items.add(new File(['…'], 'image.png', { type: 'image/png' }))
      prose.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    },
    copied,
  )

/** What a note's file has below its frontmatter. */
export const noteBody = async (folder: string, id: string): Promise<string> => {
  const file = await readFile(join(folder, '.halvo', 'notes', `${id}.md`), 'utf8')
  return file.replace(/^---\n[^]*?\n---\n\n/, '')
}
