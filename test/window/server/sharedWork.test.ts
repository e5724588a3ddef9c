/** What two people make together in a shared project: reviews, files and notes, within the rules of their team. */
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import type { View } from '../../../src/shared/app/view'
import type { WorkspaceRules } from '../../../src/shared/server/teamServer'
import { showAtStart } from '../../kit/app'
import { face, showBoard } from '../../kit/board'
import { ON_BRANCHES } from '../../kit/branches'
import { hasKeyring } from '../../kit/keyring'
import { type ModelRequest, tool } from '../../kit/model'
import { caretAfter, noteBody } from '../../kit/note'
import { temporaryFolder } from '../../kit/project'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { TEAM_FILES } from '../../kit/team'
import { sharedTeammates, type Teammate } from '../../kit/teammates'

/**
 * The tests set the caret by these words and compare whole texts, so changing Soup or Bread here
 * changes what they expect.
 */
const NOTE = '---\ntitle: Menu\nupdated: 1000\n---\n\nSoup.\n\nBread.\n'

/**
 * Each test calls this for itself and gets Ana, Ben, their team and the scripted model. The notes
 * file is there from the start, so the note tests open it instead of making it.
 */
const openBoth = sharedTeammates({
  ...TEAM_FILES,
  '.halvo/settings.json': JSON.stringify(ON_BRANCHES),
  '.halvo/notes/menu.md': NOTE,
})

it.runIf(hasKeyring)(
  "a teammate approves from his own computer what Ana's agent has made on hers",
  async () => {
    const { ana, ben, model } = await openBoth()
    model.on(/./, 'Good.')
    // A task text matches the pattern above as well. The test depends on this narrower script
    // being the one that answers, since only it writes the file and finishes the card.
    model.on(
      /New task from/,
      ({ text }: ModelRequest) => {
        // The path of the agent's checkout changes with each run, so it is read from the prompt,
        // up to the comma that ends it.
        const folder = /own checkout, (\S+),/.exec(text)?.[1]
        return tool('Write', { file_path: `${folder}/menu.md`, content: 'Soup' })
      },
      tool('mcp__workspace__finish_card', { status: 'done' }),
      'It is written.',
    )
    await ana.act({
      type: 'card_save',
      card: { id: 'Menu', title: 'Menu', description: 'Write it.', assignee: 'ada', reviewer: 'person:Ben' },
    })
    await ana.act({ type: 'card_move', id: 'Menu', column: 'doing' })

    const board = await showBoard(ben.app.page)
    // Ana's app does the work; the card moves on Ben's board only when her change has come through
    // the server.
    await ben.app.page.waitForSelector(`[data-column=review] ${face('Menu')}`)
    await board.open('Menu')
    // What lies on her computer can't be looked at here, but he sees what became of it.
    const his = screenOf(ben.app.page)
    await his.sees('It is written.')
    await his.sees('menu.md')
    await his.sees("The changes are on Ana's computer.")
    await ben.app.page.locator('::-p-aria([name="Approve"][role="button"])').click()
    await ben.app.page.waitForSelector(`[data-column=done] ${face('Menu')}`)
    // Read in Ana's repository, because that is where the work lies. One subject line means that
    // the approval brought one commit from the checkout into dev.
    expect(await ana.project.git('log', '--format=%s', 'main..dev')).toBe('Menu')
  },
)

it.runIf(hasKeyring)('says where work is started that the team server is out of reach', async () => {
  const { ben } = await openBoth()
  // Reads the settings first and changes the mode alone, so the other settings are written back as
  // they were.
  const show = (mode: View): Promise<void> =>
    ben.app.page.evaluate(async mode => {
      const settings = await globalThis.app.getSettings()
      await globalThis.app.setSettings({ ...settings, view: { ...settings.view, mode } })
    }, mode)
  await show('simple')
  await showAtStart(ben.app.page, 'project', 'home')
  // Cut only after the home screen is shown, so the banner has to turn up by itself in an open
  // window.
  ben.wire.set('cut')
  await ben.app.page.waitForSelector(".business .banner::-p-text(There's no connection to your teammates)")
  await show('developer')
  await showBoard(ben.app.page)
  await ben.app.page.waitForSelector(".board > .banner::-p-text(Can't reach the team server)")
  ben.wire.set('up')
  // Matches a board without a banner directly inside it, so this waits for the notice to go
  // without a reload or a click.
  await ben.app.page.waitForSelector('.board:not(:has(> .banner))')
})

const openDocuments = async ({ app: { page } }: Teammate) => {
  await page.locator('.place::-p-text(Documents)').click()
  return screenOf(page)
}

/**
 * Writes the file into the person's own project folder and hands its path to the page's file
 * input, so no dialog of the system opens.
 */
const upload = async ({ app: { page }, project }: Teammate, name: string, content: Buffer): Promise<void> => {
  const path = join(project.folder, name)
  writeFileSync(path, content)
  const chooser = await page.waitForSelector('.docs input[type=file]')
  await chooser?.uploadFile(path)
}

it.runIf(hasKeyring)('gives a teammate a file, which stays its uploader’s', async () => {
  const { ana, ben } = await openBoth()
  // 2 × 1024² is 2,097,152 bytes, which the page shows as 2 MB. Random bytes would not survive
  // being treated as text on the way, so the comparison at the end means something.
  const film = randomBytes(2 * 1024 ** 2)
  const hers = await openDocuments(ana)
  await upload(ana, 'film.mp4', film)
  await hers.sees('2 MB of 5 GB used')

  const his = await openDocuments(ben)
  await his.press('File menu: film.mp4')
  await ben.app.page.locator('.menu ::-p-text(Download…)').wait()
  // Looked for only once Download… is visible. Before that the menu might not be open yet, and the
  // missing entry would prove nothing.
  expect(await ben.app.page.$('.menu-danger')).toBeNull()
  await ben.app.page.locator('.menu ::-p-text(Download…)').click()
  const copy = join(ben.project.folder, 'copy.mp4')
  await answerFileDialog(ben.app.page, copy)
  await his.sees(`Saved to ${copy}`)
  // Compares all bytes, after the message that the file is saved; earlier the copy could be
  // incomplete.
  expect(readFileSync(copy).equals(film)).toBe(true)

  ben.wire.set('cut')
  await upload(ben, 'menu.txt', Buffer.from('Soup'))
  await his.sees("Couldn't upload: Can't reach the team server at")
  // Leaving the place and coming back makes the list load again, which fails in its own way and
  // with its own words.
  await ben.app.page.locator('.place::-p-text(Board)').click()
  await openDocuments(ben)
  await his.sees("Couldn't load files: Can't reach the team server at")
  ben.wire.set('up')
  // The list has to recover by itself when the wire is up: nobody opens the place a second time.
  await ben.app.page.waitForSelector('.docs-list:not(:has(.file-failed))')
})

const openNote = async ({ app: { page } }: Teammate): Promise<void> => {
  await page.locator('.place::-p-text(Scratchpads)').click()
  // The row has one of two classes, depending on how the list is drawn, and either will do. The
  // wait for the text afterwards lets callers set the caret at once.
  await page.locator('.doc-row::-p-text(Menu), .note-row::-p-text(Menu)').click()
  await page.waitForSelector('.prose')
}

/**
 * Makes screen and file comparable, which break lines differently: 'Soup.\n\nBread.\n' becomes
 * 'Soup. Bread.'
 */
const words = (text: string): string => text.replaceAll(/\s+/g, ' ').trim()

const textOf = async ({ app: { page } }: Teammate): Promise<string> => {
  const text = await page.$eval('.prose', shown => {
    // Works on a copy, so that taking out the other person's caret and its label doesn't disturb
    // the open editor. The blocks are joined with a space, or two paragraphs would read as
    // Soup.Bread.
    const copy = shown.cloneNode(true) as HTMLElement
    for (const caret of copy.querySelectorAll('.collaboration-carets__caret')) caret.remove()
    return [...copy.children].map(({ textContent }) => textContent).join(' ')
  })
  // U+2060 is an invisible word joiner. Left in, it would make two texts that look the same
  // unequal.
  return words(text.replaceAll('\u2060', ''))
}

const typeAfter = async ({ app: { page } }: Teammate, words: string, text: string): Promise<void> => {
  // Types with a pause of 30 ms between keys, so ' With leeks.' takes about a third of a second
  // and two people typing at once really overlap.
  await caretAfter(page, words)
  await page.keyboard.type(text, { delay: 30 })
}

it.runIf(hasKeyring)('keeps all that two people write in one note', async () => {
  const { ana, ben } = await openBoth()
  const both = [ana, ben]
  const texts = () => Promise.all(both.map(textOf))
  const saved = () => Promise.all(both.map(({ project }) => noteBody(project.folder, 'menu')))
  // Holds when four things are the same: the text on both screens and the body in both note files.
  // It also lets the next step start from a settled state, so a text typed later can't be mixed up
  // with one still on its way.
  const agree = async (text: string): Promise<void> => {
    await expect.poll(texts).toEqual([text, text])
    await expect.poll(async () => (await saved()).map(words)).toEqual([text, text])
  }

  // At the same moment.
  await Promise.all(both.map(openNote))
  await Promise.all([typeAfter(ana, 'Soup.', ' With leeks.'), typeAfter(ben, 'Bread.', ' With butter.')])
  await agree('Soup. With leeks. Bread. With butter.')

  // Another program writes her file.
  const file = `${ana.project.folder}/.halvo/notes/menu.md`
  // Moves her to the title, out of the text, before the file changes under the open note.
  await ana.app.page.locator('.note-title').click()
  // Starts from the file as the app saved it, so the title and the leeks stay and one word
  // differs, as after an edit elsewhere.
  writeFileSync(file, readFileSync(file, 'utf8').replace('Soup.', 'Stew.'))
  await expect.poll(() => textOf(ben)).toContain('Stew.')
  await agree('Stew. With leeks. Bread. With butter.')

  // Without a network each goes on alone.
  ben.wire.set('cut')
  // The two additions land in different paragraphs while neither side hears of the other. After
  // the wire is up, both have to be in both copies.
  await typeAfter(ana, 'leeks.', ' Hot.')
  await typeAfter(ben, 'butter.', ' Salted.')
  ben.wire.set('up')
  await agree('Stew. With leeks. Hot. Bread. With butter. Salted.')

  await typeAfter(ben, 'Salted.', ' Warm.')
  // His last word was typed right before the restart and hers come while he is away, so neither
  // may be lost. He has to open the note again, as the restart gives him a new window.
  await Promise.all([ben.app.restart(), typeAfter(ana, 'Hot.', ' Daily.')])
  await openNote(ben)
  await agree('Stew. With leeks. Hot. Daily. Bread. With butter. Salted. Warm.')

  // She keeps it to herself right after he wrote in it. Both have their words.
  const hers = screenOf(ana.app.page)
  await typeAfter(ben, 'Warm.', ' Toasted')
  // Makes sure that his word has reached her before she takes the note away; otherwise it might
  // rightly be missing from her copy.
  await hers.sees('Toasted')
  // Where the note is narrow, this is in a menu.
  await ana.app.page.setViewport({ width: 1900, height: 900 })
  await hers.press('Make individual')
  // He goes on typing while her question is still open, so part of his text may exist on his side
  // alone.
  await ben.app.page.keyboard.type(' and more')
  expect(await answerQuestion(ana.app.page, 'Make individual')).toContain('Harbour Bakery loses it')
  await ben.app.page.locator('::-p-text(Somebody deleted “Menu” while you had it open)').wait()
  // The note is gone for him, but the notice gives him back what he wrote, with the words that
  // came last.
  expect((await ben.textsOf('.toast')).join()).toContain('Toasted and more')
  await ben.app.page.locator('::-p-text(No scratchpads yet)').wait()
  // Asks only for what she had seen. Whether ' and more' still reached her depends on timing, so
  // the check leaves that open.
  expect(words(await noteBody(ana.project.folder, 'menu'))).toContain('Salted. Warm. Toasted')
  await ben.act({ type: 'note_save', note: { title: 'Later', body: '' } })
  const titles = async () => (await ana.office()).notes.map(({ title }) => title)
  // Her list holds both kinds at once: the shared note that Ben has just made and the one that is
  // now hers alone.
  await expect.poll(titles).toEqual(['Later', 'Menu'])

  await ana.app.page.locator('.doc-row::-p-text(Later)').click()
  await ana.app.page.locator('[aria-label="Delete note"]').click()
  // The warning names the whole team, because deleting a shared note takes it from everyone.
  expect(await answerQuestion(ana.app.page, 'Delete')).toContain('Everyone in Harbour Bakery loses it')
})

it.runIf(hasKeyring)('syncs a shared note that is in git, and leaves it as the team has it now', async () => {
  const { ana, ben } = await openBoth()
  const both = [ana, ben]
  const origin = await temporaryFolder()
  // A bare clone in a temporary folder plays the remote, so pushing and fetching need no network.
  await ana.project.git('clone', '--quiet', '--bare', '.', origin)
  for (const { git } of both.map(({ project }) => project)) {
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    // Puts both repositories on the same commit, so that a later push is exactly one commit ahead
    // for Ben. Without --hard the reset leaves the files in the folder alone.
    await git('reset', '--quiet', 'origin/main')
    await git('branch', '--quiet', '--set-upstream-to', 'origin/main')
  }
  // A note that doesn't exist yet counts as an empty text. Without that the first read would throw
  // instead of letting the poll go on.
  const texts = () =>
    Promise.all(both.map(({ project }) => noteBody(project.folder, 'dough').then(words, () => '')))
  const write = async (body: string): Promise<void> => {
    // Returns only when the text is in both folders, so by the time git brings the note, Ben
    // already has it from the team.
    await ana.act({ type: 'note_save', isNew: true, note: { id: 'dough', title: 'Dough', body } })
    await expect.poll(texts).toEqual([words(body), words(body)])
  }
  const push = async (): Promise<void> => {
    await ana.project.git('add', '.halvo/notes/dough.md')
    await ana.project.git('commit', '--quiet', '--message', 'Dough')
    await ana.project.git('push', '--quiet')
  }
  const sync = async (): Promise<void> => {
    // The pane may be fetching the same at this moment.
    await vi.waitFor(() => ben.project.git('fetch', '--quiet'))
    const his = screenOf(ben.app.page)
    await his.press('Refresh')
    // The button's label counts what is to come, so this works only with one commit waiting: each
    // call needs one push before it, and the fetch and refresh to make it known.
    await his.press('Sync ↓1')
    await his.sees('Synced.')
    // Long enough to take in what came.
    await pause(1500)
  }

  // He has the same by the team, as a new file and as a changed one.
  await screenOf(ben.app.page).press('Show Changes')
  for (const body of ['Flour 500 g', 'Flour 600 g\n\nSalt']) {
    await write(body)
    await push()
    await sync()
    // An empty status means that his file is tracked and equal to the commit: syncing left neither
    // a conflict nor a change of his own.
    expect(await ben.project.git('status', '--short', '.halvo/notes/dough.md')).toBe('')
  }
  expect((await ben.textsOf('.transcript')).join()).not.toContain('was gone')

  // She has gone on since.
  await write('Flour 700 g\n\nSalt\n\nButter')
  await push()
  // Saved after the push and not committed, so git holds 700 g while the team already has 800 g.
  // Syncing the older commit must not put the older text back, for Ben or, through him, for Ana.
  await write('Flour 800 g, sieved\n\nSalt')
  await sync()
  expect(await texts()).toEqual(['Flour 800 g, sieved Salt', 'Flour 800 g, sieved Salt'])
})

// It ends with Ben out of the project, so it comes last.
it.runIf(hasKeyring)('a teammate’s next turn obeys, also when the server is gone', async () => {
  const { ana, ben, team, model } = await openBoth()
  model.on(() => true, 'Noted.')
  // Lays the changed rules over those in force, since the call takes the whole set. It runs in
  // Ana's window; Ben's app has to learn of it through the server.
  const setRules = (changed: Partial<WorkspaceRules>): Promise<void> =>
    ana.app.page.evaluate(
      async (teamId, rules) =>
        globalThis.app.setWorkspaceRules({ ...(await globalThis.app.workspaceRules(teamId)), ...rules }),
      team,
      changed,
    )
  // Reads what Ben's app goes by, not what the server has. Polling it after setRules waits until
  // the new rule has reached him.
  const rulesOf = () => ben.app.page.evaluate(() => globalThis.app.projectWorkspaceRules('project'))
  await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'bypassPermissions' })

  await setRules({ maxPermissionMode: 'plan' })
  await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'plan' })
  // The model tries to write all the same, so the cap has to be kept by the app. The refusal comes
  // back in the next request, which is where the test finds it.
  model.on(/write it down/, tool('Write', { file_path: `${ben.project.folder}/a.txt`, content: 'x' }), 'No.')
  await ben.write('write it down')
  await expect.poll(() => model.requests.at(-1)?.text).toContain('only let agents plan')

  // The turn that reaches the cap is the last one, though nobody can be told of it.
  await ben.app.page.evaluate(() => globalThis.app.setDevFlags({ unlimitedUsage: false }))
  const budget = async () => (await ben.office()).teamBudget
  // A cap far out of reach first, so that the sum spent so far can be read before the real cap is
  // set just above it.
  await setRules({ personMonthlyUsd: 1000 })
  await expect.poll(budget).toMatchObject({ personCap: 1000, person: expect.any(Number) })
  const spent = (await budget())?.person ?? 0
  // The turn before must have cost something, or the cap below would not rest on real spending.
  expect(spent).toBeGreaterThan(0)
  // Leaves room for a hundred-thousandth of a dollar. With 0.02 spent the cap is 0.02001: the next
  // turn still starts below it and ends above it.
  await setRules({ personMonthlyUsd: spent + 0.000_01 })
  await expect.poll(budget).toMatchObject({ personCap: spent + 0.000_01 })
  // Cut after his app knows the new cap, so from here on it has to count his spending by itself.
  ben.wire.set('cut')
  const chat = () => ben.textsOf('.transcript')
  await ben.write('first')
  await expect.poll(() => model.requests.at(-1)?.text).toContain('first')
  const isIdle = async () => (await ben.office()).agents.every(({ status }) => status === 'idle')
  // The cost of the first turn counts once it is over, so sending the second one earlier could
  // slip below the cap.
  await expect.poll(isIdle).toBe(true)
  await ben.write('second')
  await expect.poll(chat).toEqual([expect.stringContaining('Paused: you')])
  // The second message stops before the model: a pause shown in the chat alone would not prove
  // that.
  expect(model.requests.at(-1)?.text).not.toContain('second')

  // A start without a network goes by the last rules until it can read newer ones.
  await ben.app.restart()
  // Asked once, without polling: the rule has to be there as soon as the app is up, and the wire
  // is still cut, so it can only come from what was kept.
  expect(await rulesOf()).toMatchObject({ maxPermissionMode: 'plan' })
  // Changed while Ben is cut off, so the new mode can reach him only after the wire is up.
  await setRules({ maxPermissionMode: 'default' })
  ben.wire.set('up')
  await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'default' })
  await ben.app.page.evaluate(() => globalThis.app.unshareProject('project'))
  // Out of the team's project there are no rules at all, not even the last ones he had.
  expect(await rulesOf()).toBeNull()
})
