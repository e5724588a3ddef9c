/** An agent's settings: what is saved, what is asked before, and what a look at them sets off. */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { AgentFile } from '../../../src/shared/channels/agents'
import { problemsOf } from '../../kit/accessibility'
import { hold } from '../../kit/model'
import { temporaryFolder } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { emptySnapshot } from '../../kit/snapshot'
import { TEAM_FILES } from '../../kit/team'
import { lead, openWindow } from '../../kit/window'

const FILE = '.halvo/agents/ada.md'

const openProject = sharedApp()

/**
 * Opens the dialog from the agent's context menu and waits for its title, so callers can use the
 * fields straight away.
 */
const openSettings = async (page: Page, name: string): Promise<void> => {
  const { named, sees } = screenOf(page)
  await page.locator(`.sidebar ::-p-text(${name})`).click({ button: 'right' })
  await named('Settings…', 'menuitem').click()
  await sees(`${name} settings`)
}

test('only what was changed reaches the file, which others write too', async () => {
  const { app, model, project } = await openProject({
    files: { ...TEAM_FILES, [FILE]: `${TEAM_FILES[FILE]}\nBe short.\n` },
  })
  const { page } = app
  const { press, sees, type } = screenOf(page)
  const open = () => openSettings(page, 'Ada')
  const isClosed = () => page.waitForSelector('dialog', { hidden: true })

  await open()
  // Someone else writes to the file while the dialog is open with the older text. Saving only the
  // icon must not put that text back.
  await project.write({ [FILE]: `${TEAM_FILES[FILE]}\nBe short.\n\nPrices end in 9.\n` })
  await page.locator('[data-tip=Designer]').click()
  await page.keyboard.press('Enter')
  await isClosed()
  // `[^]*` also matches line breaks, so one pattern covers the icon in the header and the line
  // added to the body.
  expect(await project.read(FILE)).toMatch(/icon: preset:designer\n[^]*Prices end in 9\./)

  await open()
  await type('Name', 'Adele')
  // Holding the model's reply gives the test time to type in the instructions while the rewrite is
  // under way.
  const rewriting = hold()
  model.replies(rewriting, 'Be short.\n\nPrices end in 0.')
  await press('Change with AI…')
  await type('Describe a change to the instructions', 'Prices end in 0')
  await page.keyboard.press('Enter')
  await rewriting.reached
  await type('Instructions', 'Be short.\n\nPrices end in 9.\nSmile.')
  rewriting.release()
  await sees('+ Prices end in 0.')
  expect(await problemsOf(page)).toEqual([])
  // A third hand adds a line on disk before the rewrite is accepted. The result has to hold all
  // three: the model's 0 for 9, the typed "Smile." and this line.
  await project.write({ [FILE]: `${await project.read(FILE)}Never fish.\n` })
  await press('Accept')
  await press('Change with AI…')
  // Esc closes only the field for the AI change. The dialog stays, and Cancel then asks about the
  // name that was never saved.
  await page.keyboard.press('Escape')
  await press('Cancel')
  await press('Discard')
  await isClosed()
  // The name is still Ada: accepting a rewrite saves the instructions and doesn't carry along
  // other unsaved fields.
  expect(await project.read(FILE)).toMatch(/name: Ada\n[^]*Prices end in 0\.\nSmile\.\nNever fish\./)

  await open()
  const note = '.halvo/area-notes/ada.md'
  await press('Edit')
  await page.locator('.area-note textarea').click()
  // The Esc of an input method takes back what it composes, and nothing else.
  const input = await page.createCDPSession()
  await input.send('Input.imeSetComposition', { text: 'お', selectionStart: 1, selectionEnd: 1 })
  // Key code 229 marks a key that the input method is handling. Were it taken for a plain Esc, the
  // editor would close and the text below would have nowhere to go.
  await input.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Escape',
    windowsVirtualKeyCode: 229,
  })
  await input.send('Input.insertText', { text: 'Ovens.' })
  // The note changes on disk while it is being edited; saving has to keep both texts, the one from
  // disk first.
  await project.write({ [note]: 'Shops.' })
  await press('Save note')
  await press('Edit')
  expect(await project.read(note)).toMatch(/^Shops\.\s+Ovens\.\n$/)

  await page.$eval('.area-note textarea', area => area.select())
  await page.keyboard.sendCharacter('word '.repeat(601))
  await sees('601 of 600 words.')
  expect(await page.$eval('.area-note .button-soft', button => button.hasAttribute('disabled'))).toBe(true)
  // Goes through the five characters of "word ", so five presses remove one word with its space
  // and 600 are left, which is still allowed.
  for (const _ of 'word ') await page.keyboard.press('Backspace')
  await press('Save note')
  await page.locator('::-p-aria([name="Edit"][role="button"])').wait()
  await press('Cancel')
  await isClosed()
  // 600 * 5 is 3000 characters, five for each word that was left.
  expect(await project.read(note)).toHaveLength(600 * 5)
})

test('a program that a folder brings is started only once the folder is trusted', async () => {
  const program = join(await temporaryFolder(), 'brought')
  // The script writes a log beside itself, so the log's existence shows whether it was ever
  // started. It needs the executable bit, or it couldn't run even when trusted.
  writeFileSync(program, `#!/bin/sh\necho started > ${program}.log\n`, { mode: 0o755 })
  const brought = `---\nname: Ada\nruntime: codex\ncommand: ${program} --acp\n---\n`
  const { app } = await openProject({ files: { ...TEAM_FILES, [FILE]: brought } })
  const { page } = app
  const { press, sees } = screenOf(page)
  await press('Go on without them')
  await openSettings(page, 'Ada')
  await sees('Codex (not installed)')
  // Checked only after the list of programs has been shown, as looking that list up is the moment
  // when the command could have been run.
  expect(existsSync(`${program}.log`)).toBe(false)
  await press('Trust this folder…')
  await press('Trust this folder')
  await expect.poll(() => existsSync(`${program}.log`)).toBe(true)
})

test('no program is started by half its name, and another project waits for unsaved edits', async () => {
  // Collects the argument of each lookup, so the test can tell whether a command was passed along
  // and how often.
  const asked: unknown[] = []
  const file: AgentFile = {
    id: 'lead',
    name: 'Juno',
    role: 'Leads',
    instructions: '',
    orchestrator: true,
    lead: false,
    path: '/p/.halvo/agents/lead.md',
    runtime: 'codex',
    command: './brought --acp',
  }
  const updates: unknown[] = []
  const shop = { id: 'p', name: 'Shop', folder: '/shop', pinned: true }
  const other = { id: 'q', name: 'Other', folder: '/other', pinned: true }
  const office = { ...emptySnapshot, agents: [lead] }
  const { page } = await openWindow(
    {},
    {
      answers: {
        'app:snapshot': () => ({
          projects: [shop, other],
          offices: { p: { ...office, folderTrust: { brings: ['A command'], declined: true } }, q: office },
          version: '1',
        }),
        'team:files': () => [file],
        'agent:runtimes': custom => {
          asked.push(custom)
          return [
            { id: 'claude', name: 'Claude', note: 'Built in', installed: true },
            { id: 'codex', name: 'Codex', note: "OpenAI's", install: 'npm', installed: false },
          ]
        },
        'team:update': (...update) => void updates.push(update),
      },
    },
  )
  const { choose, press, sees, type } = screenOf(page)
  await openSettings(page, 'Juno')
  await sees("This folder isn't trusted yet")
  await sees('Codex (not installed)')
  // The agent's file names a command, but the folder isn't trusted, so the lookup goes out without
  // it.
  expect(asked).toEqual([undefined])
  expect(await problemsOf(page)).toEqual([])
  await type('Command (optional)', 'reboot-agent')
  await page.keyboard.press('Tab')
  // Typing "reboot-agent" passes through "reboot", a command of its own. One lookup, made after
  // leaving the field, shows that no partial name was asked about.
  await expect.poll(() => asked).toEqual([undefined, { runtime: 'codex', command: 'reboot-agent' }])

  await type('Name', 'June')
  await page.keyboard.down('Control')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Control')
  await sees('You have unsaved changes')
  await page.locator('[role=alertdialog] .button-primary').click()
  // Saving from the question sends only the two edited fields, and to the project being left.
  await expect.poll(() => updates).toEqual([['p', 'lead', { name: 'June', command: 'reboot-agent' }]])
  await press('Other')

  // What it ran before goes with the program.
  await openSettings(page, 'Juno')
  await choose('Runs on', 'claude')
  await press('Save')
  // Choosing Claude is stored as an empty runtime, and the command is emptied with it so that the
  // old one can't be run under the new choice.
  await expect.poll(() => updates.at(-1)).toEqual(['q', 'lead', { runtime: '', command: '' }])
})
