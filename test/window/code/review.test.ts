/*
 * Drives the review of changed files in a real window, from the agent's work to the decision about
 * it. A scripted model is told first what to do, then a message or a card move sets it off, and
 * the page is looked at once the reply or the card's new column shows that the work is over. Three
 * tests read the diffs of a turn or of a card's branch, and the last one follows pictures in a
 * report. What the page claims is compared with the project folder, with git or with the office's
 * state, so an order of steps that looks loose mostly isn't.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { editorOf } from '../../kit/editor'
import { card } from '../../kit/card'
import { ON_BRANCHES, REVIEWER_FILES } from '../../kit/branches'
import type { ModelRequest } from '../../kit/model'
import { tool } from '../../kit/model'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedTeamApp } from '../../kit/sharedApp'
import { finish } from '../../kit/teamApp'

const openTeam = sharedTeamApp()

test('what a turn changed is reviewed line by line, edited, and put back', async () => {
  // Both files belong to the repository from the start: the last check expects ` M`, which git
  // gives only to a tracked file. `new.md` is missing here, so the turn has one file to change and
  // one to create.
  const files = { 'src/menu.ts': 'export const soup = 1\nexport const fish = 2\n', 'other.md': 'One\n' }
  const { app, model, project, write, office, textsOf } = await openTeam([], { files })
  const { page } = app
  const { press, named, sees } = screenOf(page)
  const { lines } = editorOf(page)
  const at = (file: string): string => `${project.folder}/${file}`
  model.on(
    /Cook/,
    tool('Read', { file_path: at('src/menu.ts') }),
    tool('Edit', { file_path: at('src/menu.ts'), old_string: 'soup = 1', new_string: 'soup = 3' }),
    tool('Write', { file_path: at('new.md'), content: 'New\n' }),
    'Cooked.',
  )
  // This change comes from outside the turn. Git sees three changed files afterwards, but the
  // review has to list two and the undo has to leave this one alone.
  await project.write({ 'other.md': 'Not of the turn\n' })
  await write('Cook')
  await sees('Cooked.')
  await press('Review')
  await sees('Changes from this turn')
  await expect.poll(() => textsOf('.review-row .path-name')).toEqual(['new.md', 'menu.ts'].toSorted())

  // A comment on a line of each file. To begin the next one ends the last.
  for (const file of ['menu.ts', 'new.md']) {
    await page.locator(`.review-row ::-p-text(${file})`).click()
    // The diff has to be that of the clicked file before a line in it is commented on. Otherwise
    // the click below could land in the diff that was open before.
    await expect.poll(lines).toContain(file === 'new.md' ? 'New' : 'soup = 3')
    if (file === 'new.md') await commentByKeys(page)
    else {
      const numbers = page.locator('.diff-host .line-numbers').filter(number => number.textContent === '1')
      // The diff may still be laying itself out. Then one clicks again.
      const begin = async (): Promise<boolean> => {
        await numbers.click()
        // A timeout becomes `false` instead of an error, so that the poll below calls `begin`
        // again, and with it repeats the click.
        return (await page.waitForSelector('.review-note', { timeout: 5000 }).catch(() => null)) !== null
      }
      await expect.poll(begin).toBe(true)
    }
    await page.locator('.review-note input').fill(`Why ${file}?`)
  }
  // There is no next comment that would end this one, so Enter does.
  await page.keyboard.press('Enter')

  // The new side is the real file. What somebody else writes meanwhile stays.
  await page.locator('.diff-host .view-line').click()
  await page.keyboard.type('Mine')
  await expect.poll(() => project.read('new.md')).toMatch('Mine')
  await project.write({ 'new.md': 'Theirs\n' })
  // One more key makes the editor save again, now over a file that is no longer the one it read.
  // It must refuse, and the file must still hold the other text after the warning.
  await page.keyboard.type('!')
  await sees('This file changed on disk since you opened it.')
  expect(await project.read('new.md')).toBe('Theirs\n')
  await press('Reload theirs')
  await expect.poll(lines).toContain('Theirs')

  // Comments that weren't sent don't go unasked.
  await press('Close')
  // `answerQuestion` gives back the question's text as well as answering it. With "Keep editing"
  // both comments survive the attempt to close and can still be sent.
  expect(await answerQuestion(page, 'Keep editing')).toContain('Discard what you typed?')
  await named('Agent', 'combobox').wait()
  await press('Send to agent')
  await sees('Sent. The agent has your comments.')
  // The model gets other requests too, so all are searched until one holds the comments. One line
  // of it could be "- src/menu.ts:1 (`export const soup = 3`): Why menu.ts?". The quote for
  // `new.md` may be anything, even empty, because that file was replaced after its comment was
  // written.
  await expect
    .poll(() => model.requests.map(({ text }) => text).find(text => text.includes('Review comments')))
    .toMatch(
      /- src\/menu\.ts:\d \(`export const [^`]+`\): Why menu\.ts\?\n- new\.md:\d \(`[^`]*`\): Why new\.md\?/,
    )
  await page.keyboard.press('Escape')

  await press('Undo')
  expect(await answerQuestion(page, 'Undo')).toContain('Put 2 files back')
  await sees('Undid 2 files')
  expect((await office()).turns.some(({ undone }) => undone)).toBe(true)
  // The edited file equals its commit again and the created one is gone, or it would be listed as
  // `??`. What is left is the change from outside the turn. The leading space belongs to git's
  // format and means that nothing is staged.
  expect(await project.git('status', '--short', 'src', 'new.md', 'other.md')).toBe(' M other.md')
})

/** As somebody does who hears the text: it is read out to them, and the comment is begun without the pointer. */
const commentByKeys = async (page: Page): Promise<void> => {
  const inText = () => page.evaluate(() => document.activeElement?.matches('.diff-host *'))
  // Focus is tested before each Tab, so none is pressed if it is already in the diff. After 20
  // stops the loop gives up and the check below fails, instead of going round for ever.
  for (let stops = 0; stops < 20 && !(await inText()); stops++) await page.keyboard.press('Tab')
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('New')
  // The shortcut is Control+Alt+M. Both held keys are let go afterwards, or they would turn the
  // text typed next into shortcuts.
  await page.keyboard.down('Control')
  await page.keyboard.down('Alt')
  await page.keyboard.press('m')
  await page.keyboard.up('Alt')
  await page.keyboard.up('Control')
  await page.locator('.review-note input').wait()
}

test('an owner sees what a turn took out of a file that nobody ever committed', async () => {
  const { app, model, project, write } = await openTeam([], { view: 'simple' })
  const { page } = app
  const { press, sees, textsOf } = screenOf(page)
  // Written after the team was opened and never committed, so git has no earlier text to compare
  // with. The removed lines must still be shown.
  await project.write({ 'Price list.csv': 'Tea,Cup\nEarl Grey,3.60\nRooibos,3.40\n' })
  const list = `${project.folder}/Price list.csv`
  model.on(
    /Raise the prices/,
    tool('Read', { file_path: list }),
    tool('Write', { file_path: list, content: 'Tea,Cup\nEarl Grey,3.80\n' }),
    'Raised.',
  )
  await write('Raise the prices')
  await sees('Raised.')
  await press('Review')
  await sees('Changes from this turn')
  // Three lines became two. The changed price counts as one line added and one removed, and the
  // Rooibos line as another one removed, which gives +1−2.
  await expect.poll(() => textsOf('.review-head .line-counts')).toEqual(['+1−2'])
  await expect.poll(editorOf(page).lines).toContain('Earl Grey,3.80')
  expect(await textsOf('.diff-one-sided')).toEqual([])
})

test('a card’s checkout is reviewed as its branch, also by an owner', async () => {
  // With this review mode the card stays in "review" after the agent's PASS, until the test
  // approves it with `card_review`. That leaves time to look at the branch before it lands.
  const settings = { '.halvo/settings.json': JSON.stringify({ ...ON_BRANCHES, reviewMode: 'agent+human' }) }
  const menu = card('Menu', { description: 'Write the menu.', assignee: 'ada' })
  const {
    app: started,
    model,
    act,
    cardOf,
  } = await openTeam([menu], {
    files: { ...settings, ...REVIEWER_FILES },
  })
  const { page } = started
  const { press, sees, textsOf } = screenOf(page)
  const { lines } = editorOf(page)
  model.on(/Review this finished card/, 'VERDICT: PASS')
  model.on(
    /New task from/,
    ({ text }: ModelRequest) => {
      // The checkout's folder is known only once the task is sent, so it is read from the task's
      // text: "own checkout, /tmp/x," gives `/tmp/x`. Without a match `folder` is undefined and
      // the files would go to a wrong path.
      const [, folder] = /own checkout, (\S+),/.exec(text) ?? []
      return [
        tool('Write', { file_path: `${folder}/menu.md`, content: 'Soup\n' }),
        tool('Write', { file_path: `${folder}/prices.md`, content: 'Cheap\n' }),
      ]
    },
    finish,
    'Written.',
  )
  await act({ type: 'card_move', id: 'Menu', column: 'doing' })
  await expect.poll(() => cardOf('Menu')).toMatchObject({ column: 'review' })
  await page.locator('.sidebar ::-p-text(Ada)').click()
  await page.locator('.changes-file').click()
  await expect.poll(lines).toContain('Soup')
  await press('Review')
  await sees('1 commit')
  await expect.poll(() => textsOf('.review-row .path-name')).toEqual(['menu.md', 'prices.md'])
  await expect.poll(lines).toContain('Soup')

  // It lands meanwhile, and its branch goes.
  await act({ type: 'card_review', id: 'Menu', decision: 'approve' })
  await expect.poll(() => cardOf('Menu')).toMatchObject({ landedAs: expect.any(String) })
  // This file was not opened while the branch existed, so its text has to be found after the
  // landing.
  await page.locator('.review-row ::-p-text(prices.md)').click()
  await expect.poll(lines).toContain('Cheap')
  expect(await textsOf('.diff-one-sided strong')).toEqual(['New file · 1 line'])
  await page.keyboard.press('Escape')

  // The owner sees the same to read, and no editor.
  await page.evaluate(async () => {
    // This runs inside the page, where `app` is the window's own global. That is why the test
    // calls its own app `started`. The spreads keep the other settings as they are.
    const settings = await app.getSettings()
    await app.setSettings({ ...settings, view: { ...settings.view, mode: 'simple' } })
  })
  await page.locator('.changes-file').click()
  await sees('1 commit')
  expect(await page.$('.ed')).toBeNull()
})

test('an agent’s picture shows as it is on its card’s branch, also once that has landed', async () => {
  // The width tells the versions apart: 40 is committed, 55 is the agent's, 66 a retouch and 33 a
  // sketch that lies only in the project's folder. A picture taken from the wrong place shows at
  // once by its `naturalWidth`.
  const drawing = (width: number): string =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="20"/>`
  const settings = { '.halvo/settings.json': JSON.stringify({ ...ON_BRANCHES, reviewMode: 'agent+human' }) }
  const logo = card('Logo', { description: 'Draw the logo.', assignee: 'ada' })
  const {
    app: started,
    model,
    project,
    act,
    cardOf,
    office,
  } = await openTeam([logo], { files: { ...settings, ...REVIEWER_FILES, 'logo.svg': drawing(40) } })
  const { page } = started
  const { press, sees, textsOf } = screenOf(page)
  await project.write({ 'sketch.svg': drawing(33) })
  model.on(/Review this finished card/, 'VERDICT: PASS')
  model.on(
    /New task from/,
    tool('Bash', { command: `printf '${drawing(55)}' > logo.svg && cp logo.svg dark.svg` }),
    finish,
    `Drawn.\n\n![light](logo.svg) ![dark](dark.svg) ![yours](${project.folder}/sketch.svg) [Open it](logo.svg)`,
  )
  await act({ type: 'card_move', id: 'Logo', column: 'doing' })
  await expect.poll(() => cardOf('Logo')).toMatchObject({ column: 'review' })

  // Whoever retouches it before they approve it sees that at the next look.
  const checkout = (await office()).worktrees.Logo?.path ?? expect.unreachable()
  const retouch = (width: number) => writeFile(join(checkout, 'logo.svg'), drawing(width))
  const lookAtCard = async (): Promise<void> => {
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-card', { detail: { cardId: 'Logo' } })))
    await press('Show full report')
  }
  // The function runs in the page and can't see the test's variables, so the width is handed over
  // as an argument.
  const seesWidth = (width: number) =>
    page.waitForFunction(
      width => document.querySelector<HTMLImageElement>('dialog .md-picture img')?.naturalWidth === width,
      {},
      width,
    )
  await lookAtCard()
  await seesWidth(55)
  await page.keyboard.press('Escape')
  await retouch(66)
  await lookAtCard()
  await seesWidth(66)
  // The dialog stays open this time. The window's focus event alone has to make it read the
  // picture again, and the width is back at 55 for the checks below.
  await retouch(55)
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await seesWidth(55)
  await page.keyboard.press('Escape')

  await page.locator('.sidebar ::-p-text(Ada)').click()
  // The widths come in the report's order: light, dark, yours. A picture that hasn't loaded gives
  // 0, so the poll goes on until all three are there.
  const widths = () =>
    page.$$eval('.md-picture img', images =>
      images.map(image => (image instanceof HTMLImageElement ? image.naturalWidth : 0)),
    )
  await expect.poll(widths).toEqual([55, 55, 33])
  expect((await textsOf('.worked')).join()).toContain('2 files changed')

  await act({ type: 'card_review', id: 'Logo', decision: 'approve' })
  await expect.poll(() => cardOf('Logo')).toMatchObject({ landedAs: expect.any(String) })
  // The reload drops what the page had in memory, so the pictures must now be found without the
  // card's branch.
  await page.reload()
  await page.locator('.sidebar ::-p-text(Ada)').click()
  await expect.poll(widths).toEqual([55, 55, 33])
  await press('Open it')
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.viewer img')?.naturalWidth === 55,
  )
  await press('Copy')
  await sees('Copied')
})
