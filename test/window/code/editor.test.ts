/*
 * Opens files from links in a reply and follows what the editor then does with them: jumps to
 * definitions, unsaved text, changes on disk and closing. A shared opener starts the app on a
 * project, has the model name the files and sends a question, so that a test begins with links to
 * click. The state of the tabs is compared as one line of text, with the active tab in brackets.
 * Jumps by F12 are repeated until they land, because the code behind them may need time to get
 * ready.
 */
import { resolve } from 'node:path'
import { expect, test } from 'vitest'
import { editorOf } from '../../kit/editor'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'

/**
 * Language servers are looked for among the repository's own installed programs, so the Python
 * test doesn't depend on what the machine has.
 */
const openProject = sharedApp({ LSP_BIN_DIRS: resolve(import.meta.dirname, '../../../node_modules/.bin') })

/** The app on a project, with a reply that names its files. */
const open = async (files: Record<string, string>, reply: string) => {
  const { app, model, project } = await openProject({ files })
  const { page } = app
  model.replies(reply)
  // The browser lists each resource it has fetched. An entry for CodeArea means that the editor's
  // code was loaded, which must not happen before a file is opened.
  const loaded = (): Promise<boolean> =>
    page.evaluate(() =>
      performance.getEntriesByType('resource').some(({ name }) => name.includes('CodeArea')),
    )
  expect(await loaded()).toBe(false)
  await page.locator('.composer textarea').fill('Which file?')
  await page.keyboard.press('Enter')
  return { app, project, page, loaded, ...editorOf(page), ...screenOf(page) }
}

test('a file that a reply names opens at its line, and nobody loses their work on it', async () => {
  const lines = Array.from({ length: 60 }, (_, at) => `const line${at + 2} = ${at}`).join('\n')
  const walk = await open(
    {
      'src/a.ts': `import { other } from './b'\n${lines}\nother()\n`,
      'src/b.ts': '\uFEFF// Other\r\nexport const other = () => 1\r\n',
    },
    'It is `src/a.ts:40`, not `src/none.ts`, and [its sister](file:///src/b.ts).',
  )
  const { app, project, page, loaded, keys, lines: shown, tabs, sees } = walk
  const b = (text: string): Promise<void> => project.write({ 'src/b.ts': text })

  // There is no src/none.ts, so its name stays plain text and gets no link.
  await expect.poll(() => walk.textsOf('.file-link')).toEqual(['src/a.ts:40', 'its sister'])
  await page.locator('.file-link').click()
  await expect.poll(shown).toContain('const line40')
  expect(await loaded()).toBe(true)

  // From a use to the definition, in another file.
  await keys('Control+End')
  // The file ends with a line break, so its end is an empty line and the call is one line above.
  await keys('ArrowUp')
  await expect
    .poll(async () => {
      await keys('F12')
      return tabs()
    })
    .toBe('a.ts [b.ts]')
  await expect.poll(shown).toContain('export const other')
  await page.keyboard.type('/* mine */ ')
  await sees('Unsaved')

  // Each page has panes of its own, and the text outlives them.
  await keys('Control+Shift+B')
  await page.waitForSelector('.board')
  await b('export const other = () => 2\n')
  await page.locator('.place').click()
  await expect.poll(shown).toContain('/* mine */ export const other = () => 1')
  await page.locator('.view-line').click()
  await keys('Control+S')
  await sees('This file changed on disk since you opened it.')
  // The refused save must leave the other version on disk untouched.
  expect(await project.read('src/b.ts')).toBe('export const other = () => 2\n')
  await page.locator('::-p-aria(Reload theirs)').click()
  await expect.poll(shown).toBe('export const other = () => 2')

  await page.locator('.view-line').click()
  // Taking their version can be undone like any other edit, which brings the person's text back.
  await keys('Control+Z')
  await expect.poll(shown).toContain('/* mine */')
  // The disk has to change once more, or this save would find nothing to ask about.
  await b('\uFEFF// Theirs\r\n')
  await keys('Control+S')
  await page.locator('::-p-aria(Keep mine)').click()
  await expect.poll(() => project.read('src/b.ts')).toContain('/* mine */')

  // With nothing of the person's own at stake, the editor follows the disk.
  await b('// After a merge\n')
  await expect.poll(shown).toBe('// After a merge')

  await page.locator('.view-line').click()
  await page.keyboard.type('x')
  await keys('Control+W')
  expect(await answerQuestion(page, 'Cancel')).toContain('Close b.ts without saving?')

  // A save that is still under way is no reason to ask. What is typed after it began is.
  const saveAndClose = async (typedSince: string): Promise<void> => {
    // Stopping the engine's process keeps the save from finishing while the next keys are pressed.
    // It goes on only after the tab was told to close.
    app.engine.kill('SIGSTOP')
    await keys('Control+S')
    await page.keyboard.type(typedSince)
    await keys('Control+W')
    app.engine.kill('SIGCONT')
  }
  await saveAndClose('y')
  await answerQuestion(page, 'Close without saving')
  await expect.poll(tabs).toBe('[a.ts]')
  await page.locator('.view-lines').click()
  await page.keyboard.type('x')
  await sees('Unsaved')
  // Nothing is typed after the save began, so the tab closes without a question. With the y above
  // it had to ask.
  await saveAndClose('')
  await sees('No file open')
})

test('a language server answers for Python, also on what isn’t saved', async () => {
  const { page, keys, lines, tabs, sees } = await open(
    { 'cart.py': 'def total():\n    """Adds up."""\n', 'till.py': 'from cart import total\n' },
    'See `till.py:1`.',
  )
  await page.locator('.file-link').click()
  await expect.poll(lines).toContain('from cart')
  await sees('Pyright')
  await keys('Control+End')
  await page.keyboard.type('total()')
  // Moves the cursor from behind the brackets onto the name total, which the jump needs.
  await keys('Home')
  await expect
    .poll(async () => {
      await keys('F12')
      return tabs()
    })
    .toBe('till.py [cart.py]')
})

test('without a language server, a C function is found where it is defined', async () => {
  const { page, keys, lines, tabs, sees } = await open(
    {
      'area.h': 'int area(int side);\n',
      'area.c': '#include "area.h"\n\nint area(int side)\n{\n  return side * side;\n}\n',
      'main.c': '#include "area.h"\nint main(void) { return area(2); }',
    },
    'See `main.c:1`.',
  )
  await page.locator('.file-link').click()
  await expect.poll(lines).toContain('int main')
  // With clangd missing the editor suggests it, but the jump below must work all the same.
  await sees('Install clangd')
  await keys('Control+End')
  // The text ends in area(2); } without a line break. Eight steps back from the end put the cursor
  // in the middle of the word area.
  for (let steps = 0; steps < 8; steps++) await keys('ArrowLeft')
  await expect
    .poll(async () => {
      // The header only declares the function, so the jump has to pass it over and land in area.c.
      await keys('F12')
      return tabs()
    })
    .toBe('main.c [area.c]')
})
