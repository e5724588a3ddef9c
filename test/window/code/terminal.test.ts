/*
 * Runs commands from a reply in a real shell in the window, and follows that shell through a flood
 * of output, reloads, its exit, a killed app and a removed project. It is one long story in which
 * later steps use the files and process ids of earlier ones, so they can't be reordered. Each
 * shell writes its id into a file with `echo $$`: the same id means the same shell, and `runs`
 * tells whether an old one is still alive. What the terminal draws is read with its own search,
 * through `found`.
 */
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { editorOf } from '../../kit/editor'
import { scriptedModel, slowly } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'

/**
 * The first block has prompts, which must not reach the shell as part of the commands. Blocks one
 * and two add to the same file, so its lines show in which order they ran. The third starts
 * harmlessly and deletes in its second line, and the last is no shell code. `$$` needs no escape
 * here, as only `${` begins a placeholder.
 */
const REPLY = `Write it down:

\`\`\`sh
$ echo $$ | tee shell.txt
$ echo one >> lines.txt
\`\`\`

\`\`\`sh
echo two >> lines.txt
\`\`\`

Then clean up:

\`\`\`sh
cd .
rm lines.txt
\`\`\`

\`\`\`python
print('no command')
\`\`\`
`

/** How often the terminal's own search finds a text, such as "1 of 2". */
const found = async (page: Page, text: string): Promise<string | null | undefined> => {
  const { keys } = editorOf(page)
  await page.locator('.terminal-slot').click()
  await keys('Control+Shift+KeyF')
  await page.locator('::-p-aria(Find in terminal)').fill(text)
  // The counter is there before it has a result, hence the wait until it isn't empty.
  const count = await page.waitForSelector('.terminal-count:not(:empty)')
  const said = await count?.evaluate(({ textContent }) => textContent)
  await page.keyboard.press('Escape')
  return said
}

const runs = (pid: string): boolean => {
  try {
    // Signal 0 sends nothing and only asks whether the process exists. It throws if there is none.
    // The id has to be a number that a shell has written: an empty text would become 0, which
    // means the caller's own process group and counts as running.
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

test('commands of a reply run in the project’s shell, which ends with the app', async () => {
  const model = await scriptedModel()
  model.replies(REPLY)
  const project = await temporaryProject({ files: { 'a.txt': '' } })
  const app = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
  // The killed app comes back with another page, and `page` is set anew then. `keys`, `press` and
  // `textsOf` stay bound to the first page, so they are used only before that.
  let { page } = app
  await page.setViewport({ width: 1400, height: 900 })
  const { keys } = editorOf(page)
  const { press, textsOf } = screenOf(page)
  // A missing file reads as undefined. So a poll can wait for a file to appear, and also for one
  // to be deleted.
  const read = (file: string) =>
    project.read(file).then(
      text => text.trim(),
      () => undefined,
    )
  const ask = async (text: string): Promise<void> => {
    await page.locator('.composer textarea').fill(text)
    await page.keyboard.press('Enter')
  }

  await ask('What now?')
  await page.waitForSelector('.code-block ::-p-text(no command)')
  expect(await page.$$('::-p-aria(Run in terminal)')).toHaveLength(3)
  // The terminal's code is not to be loaded before somebody runs a command, so this has to be
  // checked ahead of the first click.
  const loaded = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  expect(loaded.filter(name => /xterm|sessions|TerminalPane/.test(name))).toEqual([])

  // Blocks run in their order, also while the terminal opens. All lines of one do, and a risky second line asks first.
  const [one, two, cleanUp] = await page.$$('::-p-aria(Run in terminal)')
  // The second click doesn't wait for the first block, as the order of the lines is what is
  // tested.
  await one?.click()
  await two?.click()
  await expect.poll(() => read('lines.txt')).toBe('one\ntwo')
  const shell = (await read('shell.txt')) ?? ''
  await cleanUp?.click()
  expect(await answerQuestion(page, 'Cancel')).toContain('It deletes files (rm).')
  expect(await read('lines.txt')).toBe('one\ntwo')
  await cleanUp?.click()
  await answerQuestion(page, 'Run it')
  await expect.poll(() => read('lines.txt')).toBeUndefined()

  // Neither a flood nor a reply holds up the other, and the prompt is back at once.
  model.replies(slowly('Still here, and done.'))
  await page.locator('.terminal-slot').click()
  // `yes` prints without end until Control+C below, so the reply has to arrive in the middle of
  // the flood.
  await page.keyboard.type('yes\n')
  await ask('Are you there?')
  await page.waitForSelector('::-p-text(Still here, and done.)')
  await page.locator('.terminal-slot').click()
  await keys('Control+C')
  await page.keyboard.type('echo back > back.txt\n')
  await expect.poll(() => read('back.txt'), { interval: 10 }).toBe('back')

  // A loaded page gets the running shell's screen.
  await page.keyboard.type('clear; echo mar"ker"\n')
  // The quotes in `mar"ker"` keep the typed command itself from matching. Only its output reads
  // "marker", hence exactly one hit, before the reload and after it.
  await expect.poll(() => found(page, 'marker')).toBe('1 of 1')
  await page.reload()
  await page.waitForSelector('.terminal-slot')
  await expect.poll(() => found(page, 'marker')).toBe('1 of 1')
  await page.keyboard.type('echo $$ > again.txt\n')
  await expect.poll(() => read('again.txt')).toBe(shell)

  // On a busy computer that is drawn late, and nothing is lost that the person types before.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    // Runs before the page's own scripts on each load until it is removed below. Every timer then
    // fires a second late, so the screen is restored late while the keys are already coming.
    const soon = setTimeout
    Object.assign(window, { setTimeout: (work: () => void, ms = 0) => soon(work, ms + 1000) })
  })
  await page.reload()
  await page.waitForSelector('.terminal-slot :focus')
  await page.keyboard.type('echo $$ > early.txt\n')
  await expect.poll(() => read('early.txt')).toBe(shell)
  await page.removeScriptToEvaluateOnNewDocument(identifier)
  await page.reload()
  await page.waitForSelector('.terminal-slot :focus')

  await page.keyboard.type('exit 3\n')
  await page.waitForSelector('::-p-text(Exited)')
  expect(await found(page, 'exited with code 3')).toBe('1 of 1')
  await page.keyboard.type('x\n')
  await page.waitForSelector('.terminal-bar:not(:has(.muted))')
  await press('Restart')
  await page.keyboard.type('echo $$ > second.txt\n')
  await expect.poll(() => read('second.txt')).toMatch(/\d/)
  expect(runs(shell)).toBe(false)
  expect(await textsOf('.terminal-bar .muted')).toEqual([])

  const second = (await read('second.txt')) ?? ''
  expect(runs(second)).toBe(true)
  await app.kill()
  await expect.poll(() => runs(second)).toBe(false)
  // The old page went with the app, and the shell behind `second.txt` with it.
  page = app.page
  await page.waitForSelector('.terminal-slot')
  await page.locator('.terminal-slot').click()
  await page.keyboard.type('echo $$ > third.txt\n')
  await expect.poll(() => read('third.txt')).toMatch(/\d/)
  const third = (await read('third.txt')) ?? ''

  // A project that was removed and added again has a new shell on a new screen.
  await page.evaluate(async folder => {
    // `globalThis` is needed because the test has an `app` of its own. In the page the name means
    // the window's interface.
    await globalThis.app.removeProject('project')
    await globalThis.app.createProject({ name: 'Project', folder })
  }, project.folder)
  await page.waitForSelector('.tab-name ::-p-text(Project)')
  await page.locator('.tab-name ::-p-text(Project)').click()
  await page.locator('.terminal-slot').click()
  await page.keyboard.type('echo $$ > fourth.txt\n')
  await expect.poll(() => read('fourth.txt')).toMatch(/\d/)
  expect(runs(third)).toBe(false)
  await app.restart()
  expect(runs((await read('fourth.txt')) ?? '')).toBe(false)
})
