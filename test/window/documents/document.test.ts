/*
 * Follows documents from an agent's draft through a person's edits, answers and exports to the
 * next visit. The first four tests run a whole team with a scripted model and compare the screen
 * with what `noteBody` or an exported file holds. The last three open a window with notes handed
 * to it, and two of them read the saved text from the last of its `actions`. Saving, drawing and
 * the model's turns all take time, so most results are polled, and a step that builds on saved
 * text waits for it first.
 */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import type { Note } from '../../../src/shared/documents/notes'
import { card } from '../../kit/card'
import { hold, tool } from '../../kit/model'
import type { Script } from '../../kit/modelScript'
import { caretAfter, noteBody, pasteInto } from '../../kit/note'
import { temporaryProject } from '../../kit/project'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedTeamApp } from '../../kit/sharedApp'
import { finish } from '../../kit/teamApp'
import { openWindow } from '../../kit/window'
import { typeOver } from '../../kit/typeOver'

const openTeam = sharedTeamApp()

/**
 * The heading with its numbered list is what makes these three lines questions that the owner can
 * answer.
 */
const MENU =
  '# Menu\n\nSoup and bread.\n\n## Questions for you\n\n1. Which day?\n2. Which price?\n3. Who cooks?\n'

/**
 * Full of spellings that a Markdown writer would tidy up: both kinds of bullets, a fence inside a
 * longer fence, two blank lines in a row, a reference link, a footnote and raw HTML. The edits
 * below look for parts of this text, so a change here has to be made there too.
 */
const REPORT = `Refunds by hand take *nine hours* a week.[^1]
See [the rules][rules].

| Who | Share |
|:--|--:|
| Ana | 40 % |

* One
* Two

  1. Deep

  \`\`\`\`md
  \`\`\`
  code in code
  \`\`\`
  \`\`\`\`
- [x] Done
- plain

<details>
<summary>More</summary>
</details>

[![Logo](https://pictures.example/logo.png)](https://a.example)


[^1]: Counted in May.
[rules]: docs/rules.md
`

test('a document is written back as it was, but for the blocks that the person edits', async () => {
  const { app: started, model, project, office, write } = await openTeam()
  const { page } = started
  const asked: string[] = []
  // Listens before the document exists, so that even its first drawing can't ask for the picture
  // unnoticed.
  page.on('request', request => asked.push(request.url()))
  model.on(
    /Write the report/,
    tool('mcp__workspace__doc_create', { title: 'Refunds', body: REPORT }),
    'Written.',
  )
  await write('Write the report')
  await page.locator('.doc-beside .prose').wait()
  const doc = (await office()).notes[0] ?? expect.unreachable()
  const file = (): Promise<string> => noteBody(project.folder, doc.id)
  expect(await file()).toBe(REPORT)

  // Reading, clicking and both views change nothing.
  await caretAfter(page, 'nine hours')
  await page.locator('.doc-beside ::-p-text(Markdown)').click()
  expect(await page.$eval('textarea.text-source', ({ value }) => value)).toContain(
    '| Who | Share |\n|:--|--:|',
  )
  await page.locator('.doc-beside ::-p-text(Rich text)').click()
  await caretAfter(page, 'Ana')
  // An unchanged time shows that nothing was saved at all, which comparing the text alone
  // couldn't.
  expect((await office()).notes[0]?.updatedAt).toBe(doc.updatedAt)
  // A picture on the web could carry out what an agent knows.
  await page.locator('.prose ::-p-text(Show “Logo” from pictures.example)').wait()
  expect(asked.filter(url => url.includes('pictures.example'))).toEqual([])

  // Holds what the file should be by now. Each round types "!" behind some words and makes the
  // same change here, and every other character must stay. The list goes on from one round to the
  // next, so a block that was edited earlier must keep its new form too.
  let text = REPORT
  for (const [words, was, is] of [
    ['nine hours', '*nine hours*', '*nine hours!*'],
    ['Ana', /\| Who[^]*%.*/, '| Who | Share |\n| :- | -: |\n| Ana! | 40 % |'],
    ['code in code', 'code in code', 'code in code!'],
    ['plain', 'plain', 'plain!'],
    ['More', 'More', 'More!'],
    ['Counted', 'Counted', 'Counted!'],
  ] as const) {
    // In the emphasized words the "!" lands inside the asterisks. In the table the whole block is
    // written anew, so its line `|:--|--:|` becomes `| :- | -: |`. This is the only edit in the
    // list that changes more than the one character.
    await caretAfter(page, words)
    await page.keyboard.type('!')
    text = text.replace(was, is)
    await expect.poll(file).toBe(text)
  }
})

test('what an agent changes meanwhile is shown, unless the person is writing', async () => {
  const { app: started, model, project, office, act, write } = await openTeam()
  const { page } = started
  const text = (): Promise<string> => page.$eval('div.prose', ({ innerText }) => innerText)
  const key = async (held: KeyInput, key: KeyInput): Promise<void> => {
    await page.keyboard.down(held)
    await page.keyboard.press(key)
    await page.keyboard.up(held)
  }
  model.on(
    /Draft it/,
    tool('mcp__workspace__doc_create', { title: 'Draft', body: 'One two.\n\nThree.' }),
    'Drafted.',
  )
  await write('Draft it')
  await expect.poll(text).toBe('One two.\n\nThree.')
  const { id } = (await office()).notes[0] ?? expect.unreachable()
  // Looks at all agents, not only the one that is spoken to.
  const isIdle = async () => (await office()).agents.every(({ status }) => status === 'idle')
  const say = async (text: string) => {
    // An agent at work would hear it in that turn, whose script knows no answer.
    await expect.poll(isIdle).toBe(true)
    // Sent past the composer, because a click there would take the caret out of the document, and
    // the caret's place is what the test is about.
    await act({ type: 'send', agentId: 'lead', text })
  }
  // These rules need the document's id, so they can be set only after the draft exists.
  model.on(
    /Revise: first/,
    tool('mcp__workspace__doc_update', { id, body: 'New start. One two.\n\nThree.' }),
    'Done.',
  )
  model.on(
    /Revise: second/,
    tool('mcp__workspace__doc_read', { id }),
    tool('mcp__workspace__doc_update', { id, body: 'Something else.' }),
    'Done.',
  )

  // The caret only rests in it.
  await caretAfter(page, 'One two')
  await say('Revise: first')
  await expect.poll(text).toBe('New start. One two.\n\nThree.')
  // The agent's words went in ahead of the caret, which must have moved along with "One two". So
  // this text lands behind "two", not eleven characters too early. Its length is also the number
  // of undos below.
  const typed = ' and a half'
  await page.keyboard.type(typed)
  await expect.poll(() => noteBody(project.folder, id)).toBe('New start. One two and a half.\n\nThree.\n')
  // What came from outside isn't taken back. What was typed slowly goes letter by letter.
  for (const _ of typed) await key('Control', 'z')
  await expect.poll(text).toBe('New start. One two.\n\nThree.')

  await page.keyboard.type('!')
  // The person's text has to be saved before the agent reads and replaces it.
  await expect.poll(() => noteBody(project.folder, id)).toContain('two!')
  await say('Revise: second')
  await expect.poll(() => noteBody(project.folder, id)).toBe('Something else.\n')
  // File and screen differ on purpose here. The agent's text is on disk, while the person, whose
  // caret is still in the text, keeps seeing their own.
  expect(await text()).toBe('New start. One two!.\n\nThree.')
  // They see it as they leave the text, and save nothing over it.
  await page.locator('.doc-beside .note-title').click()
  await expect.poll(text).toBe('Something else.')
  // Checked after the new text is on screen: leaving the document must not have written "two!"
  // back over the agent's version.
  expect(await noteBody(project.folder, id)).toBe('Something else.\n')
  await page.locator('.changes-line ::-p-text(Draft)').wait()

  // It goes out as a file, and other projects may read it.
  const { press, named, sees } = screenOf(page)
  await press('More for this document')
  await named('Export Word', 'menuitem').click()
  await answerFileDialog(page, join(project.folder, 'Draft.docx'))
  await sees(`Saved to ${join(project.folder, 'Draft.docx')}`)
  // A Word file is a zip archive, and those begin with the letters PK.
  expect((await readFile(join(project.folder, 'Draft.docx'))).subarray(0, 2).toString()).toBe('PK')
  await press('More for this document')
  await named('Share with workspace', 'menuitem').click()
  await expect.poll(async () => (await office()).notes).toMatchObject([{ id, visibility: 'workspace' }])

  // Another document waits until they have left the one in which they write.
  model.on(/Draft another/, tool('mcp__workspace__doc_create', { title: 'Other', body: 'New.' }), 'Done.')
  const title = (): Promise<string> => page.$eval('.doc-beside textarea.note-title', ({ value }) => value)
  await caretAfter(page, 'else')
  await page.keyboard.type(' now')
  await say('Draft another')
  await page.locator('.chat-messages ::-p-text(Draft another)').wait()
  // The second document exists now, yet the typing below must still go into the first one.
  await expect.poll(async () => (await office()).notes.length).toBe(2)
  await page.keyboard.type(' and then')
  await expect.poll(() => noteBody(project.folder, id)).toBe('Something else now and then.\n')
  // The click moves the focus out of the text, and only then may the other document take its
  // place.
  await page.locator('.composer textarea').click()
  await expect.poll(title).toBe('Other')
  await page.locator('[aria-label="Delete document"]').click()
  await answerQuestion(page, 'Delete')
  await page.waitForSelector('.doc-beside', { hidden: true })
})

test("an owner answers a document's questions, and has its job changed and checked", async () => {
  const jobs = [card('menu', { assignee: 'ada', description: 'Write the menu.' })]
  // The simple view is the one an owner has, where cards are called jobs.
  const { app, model, act, cardOf } = await openTeam(jobs, { view: 'simple' })
  const { press, type, sees } = screenOf(app.page)
  model.on(
    /Write the menu/,
    tool('mcp__workspace__doc_create', { title: 'Menu', body: MENU }),
    finish,
    'Written.',
  )
  // The newest rule counts, and a checker reads all that the job was told.
  const reviews = (...script: Script) => model.on(/Review this finished job/, ...script)
  reviews('VERDICT: PASS')
  await act({ type: 'card_delegate', id: 'menu', agentId: 'ada' })
  // The job has to have passed its check before the owner looks, since only then does it wait
  // among the finished work.
  const passed = { column: 'review', review: { verdict: 'pass' } }
  await expect.poll(() => cardOf('menu')).toMatchObject(passed)

  await app.page.locator('.sidebar ::-p-text(Finished work)').click()
  await app.page.locator('::-p-text(Needs you · 1)').click()
  await sees('Other · 1')
  await app.page.locator('input[type=search]').fill('no such')
  await sees('Nothing matches.')
  await typeOver(app.page, 'input[type=search]', 'ada')
  await app.page.locator('.finished-doc > button').click()
  await sees('3 questions for you from Ada')

  // A step that keeps the model waiting. `reached` tells that the script has got this far, and
  // `release` lets it go on, so the job stays at work for as long as the test needs.
  const running = hold()
  model.on(/Answers to the questions/, running, finish, 'Updated.')
  reviews('VERDICT: PASS')
  await type('Your answer to: Which day?', 'Monday')
  await type('Your answer to: Who cooks?', 'Ben')
  // They look something up first, and go on from the row they came from.
  await app.page.locator('.docs-head button').click()
  await app.page.waitForSelector('.finished-doc > button:focus')
  // The way back is taken with the keyboard: the row has kept the focus, and Enter opens the same
  // document again. Both typed answers must have survived, as the 2 on the button shows.
  await app.page.keyboard.press('Enter')
  await app.page.waitForSelector('.docs-head button:focus')
  await press('Send answers (2)')
  await sees('Sent to Ada. The job is open again.')
  await running.reached
  // Only answered questions are sent, and they are numbered anew. The one about the price is left
  // out, so "Who cooks?" moves from 3 to 2.
  expect(model.requests.at(-1)?.text).toContain(
    '1. Which day?\n   Answer: Monday\n2. Who cooks?\n   Answer: Ben\n',
  )

  // A job that runs would lose what is sent to it.
  await press('Ask Ada to change something')
  await type('What should Ada change?', 'Add a pie')
  await press('Finished work')
  await app.page.locator('.finished-doc > button').click()
  await app.page.focus('.doc-strip .reply-box input')
  // Enter must not send while the job runs. The wish stays in the box, and hovering over the
  // button tells why.
  await app.page.keyboard.press('Enter')
  await app.page.hover('.doc-strip .reply-box button')
  await sees("This job isn't finished yet")
  running.release()
  const canSend = () => app.page.$eval('.doc-strip .reply-box button', ({ disabled }) => !disabled)
  await expect.poll(canSend).toBe(true)
  // Ada has left the question in, so it is asked anew.
  const day = 'textarea[aria-label="Your answer to: Which day?"]' as 'textarea'
  // `as 'textarea'` only tells the compiler what kind of element the selector finds, so that
  // `value` is known. The selector itself stays the same.
  expect(await app.page.$eval(day, ({ value }) => value)).toBe('')
  // This check is kept waiting, so the job can't pass before the owner moves it to "done" by hand.
  const checking = hold()
  model.on(/Add a pie/, finish, 'With a pie.')
  reviews(checking, 'VERDICT: PASS')
  // Sends "Add a pie", which has stayed in the box since the job was still running.
  await press('Send')
  await sees('Sent to Ada. The job is open again.')
  await checking.reached

  // The owner takes it before it is checked, and thinks again.
  await act({ type: 'card_move', id: 'menu', column: 'done' })
  // Added after the held rule, so it is the one that answers when the owner asks for a check.
  reviews('VERDICT: PASS')
  await press('Have it checked')
  await sees('Checked by Priya')
})

const run = promisify(execFile)

/**
 * Builds a note as it lies in a project's folder, with its properties between the dashes.
 * `visibility: workspace` lets other projects read it.
 */
const doc = (title: string, body: string): string =>
  `---\ntitle: ${title}\nowner: ada\nkind: document\nvisibility: workspace\n---\n\n${body}\n`

/**
 * Holds what is easily lost or breaks an export: a table, code inside a list, a footnote, raw HTML
 * that has to show as text, and terminal colors. Their escape character isn't allowed in XML, of
 * which a Word file is made.
 */
const EXPORTED = `Refunds take *nine hours*, \u001B[31mtoo long\u001B[0m.[^1]

| Who | Share |
|:--|--:|
| Ana | 40 % |

1. Install

   \`\`\`sh
   cd app
   npm test
   \`\`\`

<details>More</details>

[^1]: Counted in May.`

// Skipped on a computer that lacks one of the two programs, as the exported files are read with
// them.
test.runIf(hasPrograms('soffice', 'pdftotext'))(
  'a report, a copy of it in another project and the board are saved and read elsewhere',
  async () => {
    const done = card('Menu', { column: 'done', assignee: 'ada', actual: { usd: 3 } })
    const {
      app: { page: window },
      project,
    } = await openTeam([done], {
      files: { '.halvo/notes/report.md': doc('Refunds', EXPORTED) },
    })
    // A copied project has the same ids.
    const other = await temporaryProject({
      files: {
        '.halvo/notes/report.md': doc('Refunds elsewhere', 'Their own words.\n\n![Terrace](./terrace.svg)'),
        'terrace.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
      },
    })
    await window.evaluate(async folder => app.createProject({ name: 'Other', folder }), other.folder)
    const { press, sees, named } = screenOf(window)
    // A full path stays as it is. The save that has to fail below needs that, as it goes outside
    // the project.
    const at = (name: string): string => (name.startsWith('/') ? name : join(project.folder, name))
    const save = async (button: string, name: string): Promise<void> => {
      await press(button)
      await answerFileDialog(window, at(name))
    }
    const open = (title: string) => window.locator(`.doc-row-title ::-p-text(${title})`).click()
    // `-layout` keeps a table's cells side by side, so "Ana" and "40 %" are found on one line. The
    // dash sends the text to the output instead of a file.
    const textOf = async (name: string): Promise<string> =>
      (await run('pdftotext', ['-layout', at(name), '-'])).stdout

    await window.locator('.sidebar ::-p-text(Documents)').click()
    await open('Refunds')
    await save('Export PDF', 'report.pdf')
    await save('Export Word', 'report.docx')
    // The file may be missing or half written at first. An error then counts as empty text, and
    // the poll goes on.
    await expect
      .poll(() => textOf('report.pdf').catch(() => ''))
      .toMatch(/Refunds[^]*too long[^]*Ana +40 %[^]*npm test[^]*<details>More[^]*Counted in May/)
    // The program gets a profile of its own within the project, so that it neither needs nor
    // touches the one of the person at this computer. The option takes a file URL, not a path.
    const profile = `-env:UserInstallation=${pathToFileURL(at('profile')).href}`
    // The Word file is turned into a PDF, so both exports can be read in the same way.
    await run('soffice', [
      profile,
      '--headless',
      '--convert-to',
      'pdf:writer_pdf_Export',
      '--outdir',
      at('word'),
      at('report.docx'),
    ])
    expect(await textOf('word/report.pdf')).toMatch(
      /Refunds[^]*too long[^]*Ana +40 %[^]*cd app\s+npm test[^]*<details>More[^]*Counted in May/,
    )

    await open('Refunds elsewhere')
    await sees('Read only')
    // The picture is 9 wide and lies only in the other project's folder. Its size shows that the
    // relative path was followed from there, not from the open project.
    await window.waitForFunction(
      () => document.querySelector<HTMLImageElement>('.note-reading img')?.width === 9,
    )
    await save('Export PDF', 'other.pdf')
    await expect.poll(() => textOf('other.pdf').catch(() => '')).toContain('Their own words.')
    // No file can be created in `/proc`, so this save fails whoever runs the test.
    await save('Export Word', '/proc/none.docx')
    await sees("Couldn't export: ")

    await window.locator('.sidebar ::-p-text(Board)').click()
    for (const costs of [false, true]) {
      await press('More')
      await named('Export', 'menuitem').click()
      if (costs) await window.locator('::-p-text(Include costs)').click()
      await press('Save…')
      await answerFileDialog(window, at(`board-${costs}.html`))
      const page = () => readFile(at(`board-${costs}.html`), 'utf8').catch(() => '')
      await expect.poll(page).toContain('1 of 1 done')
      // The card cost 3 dollars. The amount must be in the file when costs are included, and just
      // as surely be missing when they aren't.
      expect((await page()).includes('$3.00')).toBe(costs)
      // The dialog has to be gone before the next round opens it again.
      await window.waitForSelector('dialog', { hidden: true })
    }
  },
)

test('the document that was open last stands beside the list again, where it was read last', async () => {
  const lines = Array.from({ length: 100 }, (_, at) => `Line ${at}.`)
  const doc = (id: string, updatedAt: number): Note => ({
    id,
    title: id,
    body: [`All of ${id}.`, ...lines].join('\n\n'),
    kind: 'document',
    ownerId: 'lead',
    cardIds: [],
    createdAt: 1,
    updatedAt,
  })
  // Prices is newer than Menu and opens first. Findings is newer still, but as a team note it
  // isn't what the page starts with.
  const { page } = await openWindow(
    { notes: [doc('Menu', 1), doc('Prices', 2), { ...doc('Findings', 3), team: true }] },
    { answers: { 'docs:shared': () => [] } },
  )
  const go = (place: string) => page.locator(`.sidebar ::-p-text(${place})`).click()
  const { sees } = screenOf(page)
  await go('Documents')
  await sees('All of Prices.')
  await page.locator('[aria-label="Team notes"] ::-p-text(Findings)').click()
  await sees('All of Findings.')
  await page.locator('.docs-list ::-p-text(Menu)').click()
  await sees('All of Menu.')
  await go('Scratchpads')
  await sees('No scratchpads yet.')
  await go('Documents')
  // Menu was chosen last, so it must win over Prices, the one that opens when nothing has been
  // chosen.
  await sees('All of Menu.')

  const firstLine = () =>
    page.$eval('.text-scroll', box => {
      // Takes the first paragraph that begins at the top edge of the box or below it. One pixel is
      // allowed, because a scrolled position may be a fraction off.
      const { top } = box.getBoundingClientRect()
      const shown = [...box.querySelectorAll('p')].find(line => line.getBoundingClientRect().top >= top - 1)
      return shown?.textContent
    })
  await page.$eval('.text-scroll', box => {
    box.querySelectorAll('p')[50]?.scrollIntoView({ block: 'start' })
  })
  expect(await firstLine()).toBe('Line 49.')
  await go('Scratchpads')
  await sees('No scratchpads yet.')
  await go('Documents')
  await expect.poll(firstLine).toBe('Line 49.')
  // A page to read has other lines.
  await page.evaluate(async () => {
    // The simple view lays the text out in another way, so a remembered distance in pixels would
    // lead to another line. The place has to be kept by the text.
    const settings = await app.getSettings()
    await app.setSettings({ ...settings, view: { ...settings.view, mode: 'simple' } })
  })
  await page.locator('.note-page').wait()
  await expect.poll(firstLine).toBe('Line 49.')
})

test('a long price list shows formatted and goes on behind its table, and a text that can’t says so', async () => {
  const rows = Array.from({ length: 2000 }, (_, at) => `| Loaf ${at} | 1 kg | 2.20 € |\n`).join('')
  // The 300 paragraphs come ahead of the table, so the beginning can be shown without any row.
  // `trim` takes off the last line break, so the saved text can be compared exactly below.
  const prices = `${'Words of the offer.\n\n'.repeat(300)}| Name | Size | Price |\n|--|--|--|\n${rows}`.trim()
  const note = (id: string, body: string): Note => ({
    id,
    title: id,
    body,
    kind: 'document',
    ownerId: 'lead',
    cardIds: [],
    createdAt: 1,
    updatedAt: 1,
  })
  const { page, actions } = await openWindow(
    {
      notes: [
        note('Prices', prices),
        note('Offer', 'Hello you\n\n| a |\n|--|\n| b |'),
        note('Quotes', `${'>'.repeat(40)} deep`),
      ],
    },
    { answers: { 'docs:shared': () => [] } },
  )
  // Goes to the end of the text with Control+End, and with Shift selects everything on the way.
  const toEnd = async (...held: readonly 'Shift'[]): Promise<void> => {
    for (const key of ['Control', ...held] as const) await page.keyboard.down(key)
    await page.keyboard.press('End')
    for (const key of ['Control', ...held] as const) await page.keyboard.up(key)
  }
  const { sees } = screenOf(page)
  // Its beginning is there to read while the rest is parsed.
  await page.evaluate(holdWorkers)
  // Opened only after the workers are held, since `holdWorkers` changes only those that the page
  // creates later.
  await page.locator('.sidebar ::-p-text(Documents)').click()
  await page.locator('.prose[contenteditable=false] ::-p-text(Words of the offer.)').wait()
  // The text is on screen but can't be edited yet, and no row has arrived. The rows come after
  // "go-on": 2000 and the heading make 2001.
  expect(await page.$$eval('.prose tr', all => all.length)).toBe(0)
  await page.evaluate(() => void dispatchEvent(new Event('go-on')))
  await sees('Loaf 1999')
  expect(await page.$$eval('.prose tr', all => all.length)).toBe(2001)
  await caretAfter(page, 'Words')
  await toEnd()
  // The caret is in the last cell here, and the text typed next must become a paragraph below the
  // table, not part of the cell.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Kind regards')
  await expect
    .poll(() => actions.at(-1))
    .toMatchObject({ type: 'note_save', note: { body: `${prices}\n\nKind regards` } })
  // A table that is selected up to the end goes with the rest.
  await page.locator('.docs-list ::-p-text(Offer)').click()
  // The selection starts behind "Hello" and ends in the table's last cell. One Backspace has to
  // remove the other word and the whole table, without an empty one staying behind.
  await caretAfter(page, 'Hello')
  await toEnd('Shift')
  await page.keyboard.press('Backspace')
  await expect.poll(() => actions.at(-1)).toMatchObject({ note: { id: 'Offer', body: 'Hello' } })

  await page.locator('.docs-list ::-p-text(Quotes)').click()
  await sees("This text can't be shown formatted")
  // Reads the label of the chosen view. The text with 40 nested quotes falls back to Markdown by
  // itself, with nobody switching.
  const chosen = () => page.$eval('.note-tools :checked', box => box.parentElement?.textContent)
  expect(await chosen()).toBe('Markdown')
  // Made easier, it can be.
  await typeOver(page, 'textarea.text-source', '> Easy')
  await page.locator('.note-tools ::-p-text(Rich text)').click()
  await page.locator('.prose blockquote ::-p-text(Easy)').wait()
  expect(await chosen()).toBe('Rich text')
})

test('what a guide is written with stays what it is: footnotes, addresses and tables', async () => {
  const guide = { id: 'Guide', title: 'Guide', kind: 'document', ownerId: 'lead', cardIds: [] } as const
  const { page, actions } = await openWindow(
    { notes: [{ ...guide, body: 'The tower[^1]\n\nNotes\n\n[^1]: By Ana.', createdAt: 1, updatedAt: 1 }] },
    { answers: { 'docs:shared': () => [] } },
  )
  const saved = () => expect.poll(() => actions.at(-1))
  await page.locator('.sidebar ::-p-text(Documents)').click()
  await caretAfter(page, 'Notes')
  await page.keyboard.type(' on the gate[^2] too')
  await page.keyboard.press('Enter')
  await page.keyboard.type('[^2]: By Ben.')
  // The new footnote stays where it was typed, ahead of the older one. The notes are neither
  // sorted nor numbered anew.
  const footnotes = 'The tower[^1]\n\nNotes on the gate[^2] too\n\n[^2]: By Ben.\n\n[^1]: By Ana.'
  await saved().toMatchObject({ note: { body: footnotes } })

  // Closing brackets are the hard part. The one in the first address has its partner there and
  // belongs to it, while the last one closes the sentence's own bracket. The first address is
  // saved in angle brackets, so that its end is clear, and the second stays bare.
  await page.keyboard.type(' See https://a.example/Orange_(Vaucluse), too (or https://a.example/b). ')
  await saved().toMatchObject({
    note: {
      body: expect.stringContaining('<https://a.example/Orange_(Vaucluse)>, too (or https://a.example/b).'),
    },
  })

  // A table holds together when a list is pasted into it.
  await page.keyboard.press('Enter')
  await pasteInto(page, { 'text/plain': '| Tower | Hours |\n|--|--|\n| Old | 9 |' })
  await caretAfter(page, 'Old')
  // A Markdown cell has to stay on one line. So the heading's words join the text before them, and
  // each list item becomes a line break with a dot. Bold text can stay bold.
  await pasteInto(page, { 'text/plain': '# and new\n\n- high\n- **steep**' })
  await saved().toMatchObject({
    note: {
      body: expect.stringContaining(
        '\n| Tower | Hours |\n| - | - |\n| Oldand new<br>• high<br>• **steep** | 9 |\n',
      ),
    },
  })
})

/** The page's workers get no work until it hears "go-on". */
const holdWorkers = (): void => {
  // One promise serves all workers. Messages wait on it in the order in which they were posted,
  // and later ones pass through it as well.
  const goesOn = new Promise(goOn => {
    addEventListener('go-on', goOn)
  })
  // The class extends the browser's own `Worker`, which is looked up before the new one takes its
  // name. The function runs in the page, so it can't use anything from this module.
  globalThis.Worker = class extends Worker {
    override postMessage(message: unknown): void {
      // Only the message is passed on. A second argument, such as a list of objects to transfer,
      // would be dropped.
      void goesOn.then(() => super.postMessage(message, {}))
    }
  }
}
