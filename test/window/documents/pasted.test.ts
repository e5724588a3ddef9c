/** What people paste into a note from other programs, and what of it is saved. */
import { expect, test } from 'vitest'
import { caretAfter, pasteInto } from '../../kit/note'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

test('pasted Markdown is formatted, other lines stay lines, and a picture isn’t lost without a word', async () => {
  const offer = { id: 'Offer', title: 'Offer', kind: 'document', ownerId: 'lead', cardIds: [] } as const
  const { page, actions } = await openWindow(
    { notes: [{ ...offer, body: 'Hello', createdAt: 1, updatedAt: 1 }] },
    { answers: { 'docs:shared': () => [] } },
  )
  const paste = (text: string): Promise<void> => pasteInto(page, text ? { 'text/plain': text } : {})
  await page.locator('.sidebar ::-p-text(Documents)').click()
  await caretAfter(page, 'Hello')
  await page.keyboard.press('Enter')
  await paste('Main Street 1\n2 * 3 * 4')
  await page.keyboard.press('Enter')
  await paste('# Menu\n\nSoup **today**,\nand `bread`\n\n- one\n- two\n  1. deep')
  const pasted =
    'Hello\n\nMain Street 1\n\n2 * 3 * 4\n\n# Menu\n\nSoup **today**,\\\nand `bread`\n\n- one\n- two\n  1. deep'
  await expect.poll(() => actions.at(-1)).toMatchObject({ note: { body: pasted } })
  await paste('')
  await screenOf(page).sees("can't be pasted into a note")
})

/** A word processor's page: its styles stand above it, and each paragraph of a list has its sign as text. */
const wordPage = (...blocks: readonly string[]): string =>
  `<html><head><style><!-- h1 {font-weight:bold;}
  span.Warning {font-weight:bold;} --></style></head><body><!--StartFragment-->${blocks.join('\n')}<!--EndFragment--></body></html>`

const GAP = `<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;&nbsp; </span>`

const wordItem = (level: number, sign: string, words: string, tag = 'p'): string =>
  `<${tag} class=MsoListParagraph style='margin-left:${level * 36}.0pt;mso-list:l0 level${level} lfo1'>` +
  `<![if !supportLists]><span\nstyle='font-family:Symbol'><span style='mso-list:Ignore'>${sign}${GAP}</span></span>` +
  `<![endif]><span lang=EN>${words}<o:p></o:p></span></${tag}>`

const BOX = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA='

const PASTED: Readonly<Record<string, readonly [html: string, saved: string]>> = {
  Bullets: [
    wordPage(
      '<p class=MsoNormal>We need:</p>',
      wordItem(1, '·', 'Flour'),
      wordItem(2, 'o', 'white'),
      wordItem(3, '§', 'fine'),
      wordItem(1, '·', '<b>Eggs</b>'),
      '<p class=MsoNormal>Thanks</p>',
    ),
    'We need:\n\n- Flour\n  - white\n    - fine\n- **Eggs**\n\nThanks',
  ],
  Numbers: [
    wordPage(
      wordItem(1, '3.', 'Mix'),
      wordItem(2, 'a)', 'dry'),
      wordItem(2, 'b)', 'wet'),
      wordItem(1, '4.', 'Bake'),
      '<p class=MsoNormal>Wait.</p>',
      wordItem(1, 'v.', 'Eat'),
      wordItem(1, '1.', 'Wash up'),
      '<p class=MsoNormal>Terms</p>',
      wordItem(2, '4.2', 'As in 4.1'),
    ),
    '3. Mix\n   1. dry\n   2. wet\n4. Bake\n\nWait.\n\n5. Eat\n\n1) Wash up\n\nTerms\n\n4.2 As in 4.1',
  ],
  'Paragraphs in lists': [
    wordPage(
      wordItem(1, '1.', 'Pay'),
      wordItem(2, '(a)', 'cash'),
      "<p class=MsoNormal style='margin-left:1.0in'>in coins</p>",
      wordItem(2, '(b)', 'card'),
      '<p class=MsoListParagraph>within a week</p>',
      wordItem(2, '(c)', 'cheque'),
      wordItem(1, '2.', 'Leave'),
      '<p class=MsoNormal>At the margin</p>',
      wordItem(2, '(b)', 'by bus'),
      wordItem(1, '3.', 'Return'),
      "<p class=MsoNormal style='margin-left:36.0pt'>Of another list</p>",
      wordItem(1, '1.', 'Rest'),
      wordItem(1, 'h.', 'Eighth'),
      '<p class=MsoNormal>Then</p>',
      wordItem(1, 'i.', 'Ninth'),
    ),
    '1. Pay\n   1. cash\n\n      in coins\n   2. card\n\n   within a week\n\n   3. cheque\n2. Leave\n\n' +
      'At the margin\n\n(b) by bus\n\n3. Return\n\nOf another list\n\n1. Rest\n2. Eighth\n\nThen\n\n9. Ninth',
  ],
  Headings: [
    wordPage(
      '<p class=MsoTitle>Plan</p>',
      wordItem(1, '1', 'Aims', 'h1'),
      '<p class=MsoNormal><o:p>&nbsp;</o:p></p>',
      '<p class=MsoHeading7>Deep</p>',
      "<p class=MsoNormal>A <span style='font-style:italic'>new</span> <span class=Warning>rule <span style='font-weight:normal'>here</span></span></p>",
    ),
    '# Plan\n\n# 1 Aims\n\n###### Deep\n\nA *new* **rule** here',
  ],
  Tables: [
    wordPage(
      '<table><tr><td><p class=MsoNormal>Who</p></td><td><h2>What</h2></td></tr>',
      `<tr><td><p class=MsoNormal>Ana</p></td><td>${wordItem(1, '2.', 'Soup')}${wordItem(1, '3.', 'Bread')}</td></tr>`,
      '<tr><td><p class=MsoNormal><o:p>&nbsp;</o:p></p></td><td><ul><li>Tea</li></ul></td></tr></table>',
      '<table><caption>By the door</caption><tr><td><h2>Note</h2><ul><li>Closed</li></ul></td></tr></table>',
    ),
    '| Who | What |\n| - | - |\n| Ana | 2. Soup<br>3. Bread |\n| | • Tea |\n\nBy the door\n\n## Note\n\n- Closed',
  ],
  Mail: [
    `<p class="MsoListParagraph">1.${GAP}Soup</p><p class="MsoListParagraph" style="margin-left:72pt"><span>o${GAP}</span>hot</p>`,
    '1. Soup\n   - hot',
  ],
  Online: [
    `<b style="font-weight:normal"><p role="heading" aria-level="2">Menu<span class="EOP">&nbsp;</span></p><br>
    <ul><li><p><span style="font-weight:700">Soup</span></p></li><ul><li><p>hot</p></li></ul></ul><br></b>
    <p>or</p><div class="ListContainerWrapper"><ol start="2"><li aria-level="1"><p>Tea</p></li></ol></div>
    <div class="ListContainerWrapper"><ul><li aria-level="2"><p>green</p></li></ul></div>
    <div><p style="margin:0 0 0 48px">or black</p></div>
    <div class="ListContainerWrapper"><ol start="3"><li aria-level="1"><p>Cake</p></li></ol></div>`,
    '## Menu\n\n- **Soup**\n  - hot\n\nor\n\n2. Tea\n   - green\n\n     or black\n3. Cake',
  ],
  Checklist: [
    `<ul><li role="checkbox" aria-checked="false"><img src="${BOX}" alt="unchecked"><p>Soup</p></li>
    <ul><li role="checkbox" aria-checked="true"><img src="${BOX}" alt="checked"><p>hot</p></li></ul></ul>`,
    '- [ ] Soup\n  - [x] hot',
  ],
}

test('what a word processor copies keeps its lists, headings and tables', async () => {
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
    await pasteInto(page, { 'text/html': html, 'text/plain': 'Without formats' })
    await expect.poll(() => actions.at(-1)).toMatchObject({ note: { id, body: `About ${id}\n\n${saved}` } })
  }
})
