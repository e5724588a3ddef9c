/*
 * Drives scratchpads in a running app with keys and clicks, and compares the result with the
 * Markdown in the project's note files. The tests get their app from one `openTeam`, and learn a
 * note's id from `office()` before they look at its file. Saving follows typing after a while, so
 * most checks are polled; some steps leave, reload or restart at once instead, to catch words that
 * aren't saved yet. Another program is played by writing the note's file directly, and an agent by
 * a scripted model.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { card } from '../../kit/card'
import { tool } from '../../kit/model'
import { caretAfter, noteBody } from '../../kit/note'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { sharedTeamApp } from '../../kit/sharedApp'
import { typeOver } from '../../kit/typeOver'

const openTeam = sharedTeamApp()

test('a scratchpad is made with keys and tools, and nothing typed is lost', async () => {
  const {
    app: started,
    project,
    id: own,
    office,
    textsOf,
  } = await openTeam([card('refund-card', { title: 'Refund a class' })])
  // The second project is there for the switch further down. Both get pinned, and Control with 1
  // or 2 then goes from one to the other.
  const { folder } = await temporaryProject()
  await started.page.evaluate(async other => app.createProject({ name: 'Other', folder: other }), folder)
  await started.page.evaluate(async () => {
    for (const { id } of (await app.getSnapshot()).projects) await app.setPinned(id, true)
  })
  const { keyboard } = started.page
  const press = async (...keys: readonly ('Enter' | 'ArrowDown' | 'Tab')[]): Promise<void> => {
    for (const key of keys) await keyboard.press(key)
  }
  // Compares only the start of the label, so anything that follows the tool's name there doesn't
  // matter.
  const use = (label: string): Promise<void> =>
    started.page.locator(`.text-tools [aria-label^="${label}"]`).click()
  const open = (text: string): Promise<void> => started.page.locator(`::-p-text(${text})`).click()
  // A note that doesn't exist yet gives an empty text, which lets a poll go on instead of failing.
  const body = async (title: string): Promise<string> => {
    const note = (await office()).notes.find(note => note.title === title)
    return note ? noteBody(project.folder, note.id) : ''
  }

  // The editor is large, and comes with the first note.
  const hasEditor = (): Promise<boolean> =>
    started.page.evaluate(() =>
      performance.getEntriesByType('resource').some(({ name }) => name.includes('TextEditor')),
    )
  await open('Scratchpads')
  await started.page.locator('::-p-text(No scratchpads yet)').wait()
  // The browser lists every script it has loaded, so the editor's absence can be seen before the
  // first note and its arrival after it.
  expect(await hasEditor()).toBe(false)
  await open('New')
  await expect.poll(hasEditor).toBe(true)
  // The new one is named first: another press of a key would have made the next.
  await started.page.waitForSelector('.note-title:focus')
  await keyboard.type('Plan')
  await started.page.locator('.prose').click()
  await keyboard.type('# Plan')
  await press('Enter')
  await keyboard.type('See refund-card, http://a.example/x and README.md now')
  await press('Enter')
  await keyboard.type('- one')
  // Tab moves the new item one level in, which is saved as two spaces before "- deep".
  await press('Enter', 'Tab')
  await keyboard.type('deep')
  // The repeated Enter steps back out of the nested item: "[x] done" is saved at the outer level.
  await press('Enter', 'Enter', 'Enter')
  await keyboard.type('[x] done')
  await press('Enter')
  await keyboard.type('open')
  await press('Enter', 'Enter')
  // The space after "js" opens the block, so only `code()` ends up inside. Enter would add a line
  // to the code, which is why an arrow key leaves it.
  await keyboard.type('```js code()')
  await press('ArrowDown')
  await keyboard.type('**bold** and')
  await press('Enter')
  await use('Numbered list')
  await keyboard.type('first')
  // Switched on in the middle of a word, so the mark starts right after "first".
  await use('Inline code')
  await keyboard.type('co')
  const written = [
    '# Plan',
    'See refund-card, http://a.example/x and README.md now',
    '- one\n  - deep\n- [x] done\n- [ ] open',
    '```js\ncode()\n```',
    '**bold** and',
    '1. first`co`\n',
  ]
  // Waits until saving has come this far before the whole text is compared.
  await expect.poll(() => body('Plan')).toContain('**bold** and')
  await expect.poll(() => body('Plan')).toBe(written.join('\n\n'))

  expect(await problemsOf(started.page)).toEqual([])

  // What is cut out comes back as it was.
  await started.page.locator('.prose').click()
  // The keys carry editing commands, because a simulated key alone doesn't make the browser
  // select, cut or paste.
  await keyboard.press('a', { commands: ['SelectAll'] })
  await keyboard.press('x', { commands: ['Cut'] })
  // An empty note is saved as a single line break.
  await expect.poll(() => body('Plan')).toBe('\n')
  await keyboard.press('v', { commands: ['Paste'] })
  await expect.poll(() => body('Plan')).toBe(written.join('\n\n'))

  // An id opens its card with Ctrl alone.
  await caretAfter(started.page, 'refund-card')
  // The caret next to the id must not open the card; the click with Control held does.
  expect(await started.page.$('.card-overlay')).toBeNull()
  await keyboard.down('Control')
  await started.page.locator('.card-ref').click()
  await keyboard.up('Control')
  await started.page.locator('::-p-text(Open in Board)').wait()
  await keyboard.press('Escape')

  // Another project is opened at once, and the note keeps its place and its reader.
  await caretAfter(started.page, 'bold')
  // The project is switched right behind these two letters, so their save has to find its way to
  // the project they were typed in.
  await keyboard.type('er')
  await keyboard.down('Control')
  await keyboard.press('2')
  await keyboard.up('Control')
  await expect.poll(() => body('Plan')).toContain('**bolder** and')
  expect((await office()).notes).toMatchObject([{ title: 'Plan', individual: true }])
  // Gathers the notes of every other project. One in there would mean that the late save went to
  // the project opened in the meantime.
  expect(
    await started.page.evaluate(async own => {
      const { offices } = await app.getSnapshot()
      return Object.entries(offices).flatMap(([id, { notes }]) => (id === own ? [] : notes))
    }, own),
  ).toEqual([])

  // Deleted with a word that isn't saved yet, it stays away.
  await keyboard.down('Control')
  await keyboard.press('1')
  await keyboard.up('Control')
  await open('New')
  // Waits for the new note's own title, or the next words could go over "Plan".
  await expect.poll(() => started.page.$eval('textarea.note-title', ({ value }) => value)).toBe('Untitled')
  await typeOver(started.page, '.note-title', 'Gone')
  await started.page.locator('[aria-label="Delete note"]').click()
  await answerQuestion(started.page, 'Delete')
  // A save that comes after the deletion would bring "Gone" back into this list.
  await expect.poll(() => textsOf('.doc-row-title')).toEqual(['Plan'])

  // The window is closed with the last word.
  await open('Plan')
  await caretAfter(started.page, 'bolder')
  await keyboard.type('!')
  // Reloaded without a pause: the "!" has to be written while the page goes away. It lands inside
  // the bold word, where the caret was.
  await started.page.reload()
  await expect.poll(() => body('Plan')).toContain('**bolder!** and')
  expect((await office()).notes).toHaveLength(1)
})

test('what is typed into a list, and beside one, is saved as it was meant', async () => {
  const { app: started, project, office, act } = await openTeam()
  const { page } = started
  const { keyboard } = page
  await act({ type: 'note_save', note: { title: 'To do', body: '- [x] one\n- [ ] two', individual: true } })
  await page.locator('::-p-text(Scratchpads)').click()
  await page.locator('.doc-row ::-p-text(To do)').click()
  // Throws when there is no note, so the id is known to exist from here on.
  const { id } = (await office()).notes[0] ?? expect.unreachable()
  const body = (): Promise<string> => noteBody(project.folder, id)
  // The command moves the caret to the end of the whole text; the bare key would stop at the
  // line's.
  const to = (end: 'Beginning' | 'End'): Promise<void> =>
    keyboard.press(end === 'End' ? 'End' : 'Home', { commands: [`MoveTo${end}OfDocument`] })

  // The caret passes over the boxes. The list beside the note shows its words too.
  await page.waitForSelector('.prose ::-p-text(two)')
  await caretAfter(page, 'two')
  await keyboard.type('!')
  await expect.poll(body).toBe('- [x] one\n- [ ] two!\n')
  await to('Beginning')
  await keyboard.type('A')
  // Three steps pass "one" and the fourth, for the space, crosses into the next item, so B comes
  // before "two!". Two steps back pass B and return to the end of the first item, where C is
  // typed.
  for (const _ of 'one ') await keyboard.press('ArrowRight')
  await keyboard.type('B')
  await keyboard.press('ArrowLeft')
  await keyboard.press('ArrowLeft')
  await keyboard.type('C')
  await expect.poll(body).toBe('- [x] AoneC\n- [ ] Btwo!\n')

  // The whole text is in the list.
  for (const [tool, list] of [
    ['Numbered list', '1. AoneC\n2. Btwo!\n'],
    ['Checklist', '- [ ] AoneC\n- [ ] Btwo!\n'],
    ['Bulleted list', '- AoneC\n- Btwo!\n'],
  ] as const) {
    // Everything is selected anew for each tool. The ticks are gone after the numbered list, so
    // the checklist starts with empty boxes.
    await keyboard.down('Control')
    await keyboard.press('a')
    await keyboard.up('Control')
    await page.locator(`.text-tools [aria-label="${tool}"]`).click()
    await expect.poll(body).toBe(list)
  }

  await to('End')
  // The line is saved exactly as typed: the stars between numbers gain no backslashes and make
  // nothing bold.
  await keyboard.type(' 12 * 30 * 4 = 1440, 2 ** 3 ** 1, *not* ~~so~~')
  await expect.poll(body).toBe('- AoneC\n- Btwo! 12 * 30 * 4 = 1440, 2 ** 3 ** 1, *not* ~~so~~\n')
})

test('what another program adds while the person writes stays', async () => {
  const { app: started, project, office, act } = await openTeam()
  const { page } = started
  await act({ type: 'note_save', note: { title: 'Menu', body: 'Soup.\n\nBread.\n\nTea.', individual: true } })
  await page.locator('::-p-text(Scratchpads)').click()
  await page.locator('.doc-row ::-p-text(Menu)').click()
  await page.locator('.prose ::-p-text(Bread.)').wait()
  const { id } = (await office()).notes[0] ?? expect.unreachable()
  const file = join(project.folder, '.halvo/notes', `${id}.md`)
  // Reads the file anew each time, so words saved in the meantime are kept. Only the first match
  // is replaced.
  const replace = async (from: string, to: string): Promise<void> =>
    writeFile(file, (await readFile(file, 'utf8')).replace(from, to))

  await caretAfter(page, 'Bread.')
  // Each round writes right behind "Soup.", in front of the earlier numbers: "Soup. 0", then
  // "Soup. 1 0". That is why they end up as 4 3 2 1 0.
  for (const [at, word] of ['With', 'butter', 'and', 'salt', 'today'].entries()) {
    await page.keyboard.type(` ${word}`, { delay: 60 })
    await replace('Soup.', `Soup. ${at}`)
  }
  const whole = 'Soup. 4 3 2 1 0\n\nBread. With butter and salt today\n\nTea.\n'
  await expect.poll(() => noteBody(project.folder, id)).toBe(whole)
  await typeOver(page, '.note-title', 'Lunch')
  await expect.poll(async () => (await office()).notes).toMatchObject([{ title: 'Lunch' }])
  // A new title must leave the text alone.
  expect(await noteBody(project.folder, id)).toBe(whole)

  // What it changes on both sides of the person's words doesn't keep them from being undone.
  await replace('Soup.', 'Hot soup.')
  await replace('Tea.', 'Green tea.')
  // This is the later of the two outside changes. Undo is pressed only once the editor has it.
  await page.locator('.prose ::-p-text(Green tea.)').wait()
  await page.locator('.text-tools [aria-label^="Undo"]').click()
  // Undo takes back the person's own words and leaves both outside changes. The dot doesn't match
  // a line break, so "today" is looked for in the bread line alone.
  await expect
    .poll(() => noteBody(project.folder, id))
    .toMatch(/^Hot soup[^]*Bread\.(?!.*today)[^]*Green tea/)
  // Brings "today" back, which the end of this test needs to place its caret.
  await page.locator('.text-tools [aria-label^="Redo"]').click()

  // The caret stays where it is in the Markdown too.
  await page.locator('.note-tools ::-p-text(Markdown)').click()
  await page.$eval('textarea.text-source', box => {
    box.focus()
    // Puts the caret between "Bread" and its full stop.
    box.setSelectionRange(box.value.indexOf('Bread') + 5, box.value.indexOf('Bread') + 5)
  })
  // The text above the caret grows by five characters. A caret that kept its old number would now
  // stand before "Bread" and give "sBread" instead of "Breads".
  await replace('Hot soup.', 'Very hot soup.')
  await replace('Green tea.', 'Tea.')
  const source = (): Promise<string> => page.$eval('textarea.text-source', ({ value }) => value)
  await expect.poll(source).toMatch(/^Very hot[^]*\nTea\./)
  await page.keyboard.type('s')
  await expect.poll(() => noteBody(project.folder, id)).toMatch(/^Very hot[^]*\nBreads\.[^]*\nTea\.\n$/)
  await page.locator('.note-tools ::-p-text(Rich text)').click()

  // The app is closed with the last word.
  await caretAfter(page, 'today')
  await page.keyboard.type(' only')
  await started.restart()
  // Read once, without a poll: the word has to be on disk by the time the restart is over.
  expect(await noteBody(project.folder, id)).toContain('today only')
})

test('a shared scratchpad that an agent changed is marked until it is opened', async () => {
  const { app: started, model, project, office, act, write, textsOf } = await openTeam()
  // Looks at both places that show the mark: the sidebar's count, and the label on the note. The
  // count's text runs into its description, hence "1changed by someone else".
  const marks = async () => [
    await textsOf('.sidebar [data-tip$="changed by someone else"]'),
    await started.page.$$eval('[aria-label="Changed by someone else"]', all => all.length),
  ]
  await act({ type: 'note_save', note: { title: 'Prices', body: 'Old' } })
  await act({ type: 'note_save', note: { title: 'Other', body: 'Text' } })
  await expect.poll(async () => (await office()).notes.length).toBe(2)
  const prices = (await office()).notes.find(({ title }) => title === 'Prices')
  // The script can be set only now, because its calls need the id that the saved note was given.
  model.on(
    /Raise them/,
    tool('mcp__workspace__notes_read', { id: prices?.id }),
    tool('mcp__workspace__notes_write', { id: prices?.id, title: 'Prices', body: 'New' }),
    'Raised.',
  )
  await write('Raise them')
  await expect
    .poll(async () => (await office()).notes.find(({ title }) => title === 'Prices')?.body)
    .toBe('New')

  // The marks have to survive a restart, so they can't live in the window alone.
  await started.restart()
  await started.page.locator('::-p-text(Scratchpads)').click()
  // "Other" is the note that opens by itself. Were it "Prices", its mark would be gone before it
  // is counted.
  await expect.poll(() => started.page.$eval('textarea.note-title', ({ value }) => value)).toBe('Other')
  expect(await marks()).toEqual([['1changed by someone else'], 1])
  await started.page.locator('.doc-row ::-p-text(Prices)').click()
  await expect.poll(marks).toEqual([[], 0])

  // A pull that changes one note leaves the others alone.
  const before = (await office()).notes.find(({ title }) => title === 'Other')
  await writeFile(
    join(project.folder, '.halvo/notes', `${prices?.id}.md`),
    '---\ntitle: Prices\n---\n\nPulled\n',
  )
  // The open note has to take over the text from disk without being opened again.
  await expect.poll(() => started.page.$eval('div.prose', ({ innerText }) => innerText)).toBe('Pulled')
  // Compares the whole record, so a change to any of its fields would be noticed, not just to its
  // text.
  expect((await office()).notes.find(({ title }) => title === 'Other')).toEqual(before)
})
