/** What people paste into a note from other programs, and what of it is saved. */
import { expect, test } from 'vitest'
import { caretAfter, pasteInto } from '../../kit/note'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

test('pasted Markdown is formatted, other lines stay lines, and a picture isn’t lost without a word', async () => {
  const offer = { id: 'Offer', title: 'Offer', kind: 'document', ownerId: 'lead', cardIds: [] } as const
  // The note is handed to the window directly, and what it would save is read from the recorded
  // `actions` instead of a file.
  const { page, actions } = await openWindow(
    { notes: [{ ...offer, body: 'Hello', createdAt: 1, updatedAt: 1 }] },
    { answers: { 'docs:shared': () => [] } },
  )
  // An empty text stands for a clipboard without any text format.
  const paste = (text: string): Promise<void> => pasteInto(page, text ? { 'text/plain': text } : {})
  await page.locator('.sidebar ::-p-text(Documents)').click()
  await caretAfter(page, 'Hello')
  await page.keyboard.press('Enter')
  // Each line becomes a paragraph, and the stars of the sum must not turn into emphasis.
  await paste('Main Street 1\n2 * 3 * 4')
  await page.keyboard.press('Enter')
  // Here the marks do count as Markdown. The single line break after "today" is kept as a hard
  // one, written as a backslash at the line's end.
  await paste('# Menu\n\nSoup **today**,\nand `bread`\n\n- one\n- two\n  1. deep')
  const pasted =
    'Hello\n\nMain Street 1\n\n2 * 3 * 4\n\n# Menu\n\nSoup **today**,\\\nand `bread`\n\n- one\n- two\n  1. deep'
  // Polled, because every key and paste may lead to a save and only the last one holds it all.
  await expect.poll(() => actions.at(-1)).toMatchObject({ note: { body: pasted } })
  await paste('')
  await screenOf(page).sees("can't be pasted into a note")
})

/**
 * The source of the box images in the pasted checklist. It must not show up in what is saved.
 */
const BOX = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA='

/**
 * A Markdown cell has one line, so blocks inside it are flattened: the list that starts at 2
 * becomes `2. Soup<br>3. Bread`, and the bullet becomes a character. The empty cell stays, or
 * "Tea" would move to the first column. The table with a single cell is only a frame, so its
 * caption and content become ordinary blocks. In the checklist the inner list sits beside its item
 * rather than in it, and still has to end up nested.
 */
const PASTED: Readonly<Record<string, readonly [html: string, saved: string]>> = {
  Tables: [
    `<table><tr><td><p class=MsoNormal>Who</p></td><td><h2>What</h2></td></tr>
    <tr><td><p class=MsoNormal>Ana</p></td><td><ol start="2"><li>Soup</li><li>Bread</li></ol></td></tr>
    <tr><td></td><td><ul><li>Tea</li></ul></td></tr></table>
    <table><caption>By the door</caption><tr><td><h2>Note</h2><ul><li>Closed</li></ul></td></tr></table>`,
    '| Who | What |\n| - | - |\n| Ana | 2. Soup<br>3. Bread |\n| | • Tea |\n\nBy the door\n\n## Note\n\n- Closed',
  ],
  Checklist: [
    `<ul><li role="checkbox" aria-checked="false"><img src="${BOX}" alt="unchecked"><p>Soup</p></li>
    <ul><li role="checkbox" aria-checked="true"><img src="${BOX}" alt="checked"><p>hot</p></li></ul></ul>`,
    '- [ ] Soup\n  - [x] hot',
  ],
}

test('a pasted table stays whole whatever its cells hold, and a checklist keeps its ticks', async () => {
  const { page, actions } = await openWindow(
    {
      notes: Object.keys(PASTED).map(id => ({
        id,
        title: id,
        body: `About ${id}`,
        kind: 'document',
        ownerId: 'lead',
        cardIds: [],
        createdAt: 1,
        updatedAt: 1,
      })),
    },
    { answers: { 'docs:shared': () => [] } },
  )
  await page.locator('.sidebar ::-p-text(Documents)').click()
  for (const [id, [html, saved]] of Object.entries(PASTED)) {
    await page.locator(`.docs-list ::-p-text(${id})`).click()
    await caretAfter(page, `About ${id}`)
    await page.keyboard.press('Enter')
    // The plain text has other words, so falling back to it would be noticed.
    await pasteInto(page, { 'text/html': html, 'text/plain': 'Without formats' })
    // The id is compared too, so a save of the previous note can't count for this one.
    await expect.poll(() => actions.at(-1)).toMatchObject({ note: { id, body: `About ${id}\n\n${saved}` } })
  }
})
