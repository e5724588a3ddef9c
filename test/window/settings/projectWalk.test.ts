/** A project's settings from the dialog to the next turn, as a developer and as an owner, in the whole app. */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { MANAGER_FILE } from '../../kit/business'
import { tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { TEAM_FILES } from '../../kit/team'
import { typeOver } from '../../kit/typeOver'

const openProject = sharedApp()

test('what is typed into a project’s settings is asked about, saved and in force', async () => {
  // Only the amount per task is in the file, so the check after the save can tell whether a new
  // daily cap is merged into the budget or replaces it.
  const { app, model, project, id, write } = await openProject({
    files: { ...TEAM_FILES, '.halvo/settings.json': JSON.stringify({ budget: { perTaskUsd: 5 } }) },
  })
  const other = await temporaryProject()
  const { page } = app
  const { press, type, choose, sees, named } = screenOf(page)
  const isGone = () => page.waitForFunction(() => !document.querySelector('dialog'))
  const openSettings = async (): Promise<void> => {
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    await sees('Project settings')
  }

  await openSettings()
  await named('Search settings', 'searchbox').fill('cap')
  // Waits until the search has left a single section, so that the cap is typed while the others
  // are hidden.
  await page.waitForFunction(
    () =>
      [...document.querySelectorAll('[data-section]')].filter(each => each.checkVisibility()).length === 1,
  )
  await type('Daily cap (USD)', '7.5')
  // The focus is in the amount's field here, so Esc means leaving the dialog, and the edit makes
  // it ask.
  await page.keyboard.press('Escape')
  await sees('You have unsaved changes')
  await press('Keep editing')
  // With the focus in the search field, Esc ends the search instead. The fields filled in next
  // would otherwise stay hidden.
  await named('Search settings', 'searchbox').click()
  await page.keyboard.press('Escape')
  // 500 is typed, yet the file read after the save holds 200 for `maxTurns`: a number isn't stored
  // just as it was typed.
  await typeOver(page, '::-p-aria([role="spinbutton"])', '500')
  await choose("Agents' work lands on", 'dev')
  await choose('Effort', 'high')
  await type('Never allow', 'Bash(touch *)')
  await page.keyboard.press('Escape')
  expect(await answerQuestion(page, 'Save')).toContain('unsaved changes')
  await isGone()
  // `perTaskUsd` was never touched in the dialog and must still be there next to the new
  // `dailyUsd`.
  expect(JSON.parse(await project.read('.halvo/settings.json'))).toMatchObject({
    maxTurns: 200,
    budget: { dailyUsd: 7.5, perTaskUsd: 5 },
    workBranch: 'dev',
    denyRules: ['Bash(touch *)'],
  })
  // Saving the name of a branch also makes it in the repository, not just in the settings.
  expect(await project.git('branch', '--list', 'dev')).toContain('dev')

  // The model first asks for the tool and then answers in words, which takes two requests. The
  // first carries the chosen effort, the second the tool's result, where the refusal has to show.
  model.replies(tool('Bash', { command: 'touch made.txt' }), 'It was refused.')
  await write('Make a file')
  await sees('It was refused.')
  expect(model.requests[0]?.body.output_config?.effort).toBe('high')
  expect(model.requests[1]?.text).toMatch(/denied|permission/i)
  // A file that had been made would be listed here as untracked, so this checks the disk and not
  // only what the model was told.
  expect(await project.git('status', '--short')).not.toContain('made.txt')

  // Another project's tab waits for the answer, and the edits stay with their project.
  await page.evaluate(
    async (first, folder) => {
      // Both projects are pinned, so that Ctrl+Tab has another tab to go to.
      const made = await globalThis.app.createProject({ name: 'Other', folder })
      for (const id of [first, made?.id ?? '']) await globalThis.app.setPinned(id, true)
    },
    id,
    other.folder,
  )
  await openSettings()
  await type('Project name', 'Renamed')
  await page.keyboard.down('Control')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Control')
  // Keeping the edits also calls off the change of tab, so the new name is still waiting in the
  // same dialog.
  await answerQuestion(page, 'Keep editing')
  await sees('Project settings')
  // This acts at once: the file says `agent` without any press of Save, while the new name stays
  // unsaved.
  await named('Add Reviewer', 'button').click()
  await sees('Review turned on: finished cards go to the Reviewer.')
  expect(JSON.parse(await project.read('.halvo/settings.json')).reviewMode).toBe('agent')
  await press('Undo')
  // No message is awaited after Undo, so the file itself is read until the old mode is back.
  await expect.poll(async () => JSON.parse(await project.read('.halvo/settings.json')).reviewMode).toBe('off')
  // Neither the addition nor its undoing may store or drop the waiting name.
  await sees('Unsaved changes')
  await page.keyboard.down('Control')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Control')
  // This time the answer lets the change of tab go through, and the dialog closes with it.
  await answerQuestion(page, 'Discard')
  await isGone()
  await page.waitForSelector('nav[aria-label=Other]')
  // The first project keeps its old name, and the edit hasn't landed on the other one.
  expect(
    await page.evaluate(async () => (await globalThis.app.getSnapshot()).projects.map(each => each.name)),
  ).toEqual(['Project', 'Other'])
})

test('what a folder brings shows once it is trusted, and what acts at once leaves the edits waiting', async () => {
  const { app, project } = await openProject({
    files: {
      '.claude/agents/tester.md': '---\nname: Tester\ndescription: Runs the tests\n---\nRun the tests.\n',
      '.halvo/settings.json': JSON.stringify({ checks: { command: 'make check' }, reviewMode: 'agent' }),
      '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\nYou lead.\n',
    },
  })
  const { page } = app
  const { press, type, sees, textsOf } = screenOf(page)
  const saved = async (): Promise<object> => JSON.parse(await project.read('.halvo/settings.json'))
  // Read before anything is touched, as the measure for the exact comparison at the end.
  const before = await saved()
  const command = () =>
    page.$eval('[data-section=checks] input', field => (field as { value?: string }).value)
  await press('Go on without them')
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await sees("This folder isn't trusted yet")
  // The file already holds `make check`, but the field stays empty until the folder is trusted.
  expect(await command()).toBe('')
  // Typed before the folder is trusted: showing the folder's own settings afterwards must not
  // overwrite this edit.
  await type('Project instructions', 'Be brief.')
  await press('Trust this folder…')
  await press('Trust this folder')
  await expect.poll(command).toBe('make check')

  // Both additions act at once. The list shows the Reviewer and the Tester while the instructions
  // are still unsaved.
  await press('Add one')
  await press('Add as specialist')
  await expect
    .poll(() => textsOf('[data-section=agents] li > :first-child'))
    .toEqual(['Lead', 'Reviewer', 'Tester'])
  expect(await textsOf('[data-section=goals] .field-note .link')).toEqual([])
  expect(await problemsOf(page)).toEqual([])
  // Going to the Tester's own settings leaves this dialog, so the waiting edit is asked about
  // first.
  await press('Edit Tester')
  await answerQuestion(page, 'Save')
  await sees('Tester settings')
  // An exact comparison: trusting the folder and adding people left no other trace in the
  // settings, and the instructions are the one new entry.
  expect(await saved()).toEqual({ ...before, instructions: 'Be brief.' })
})

const suggestion = {
  name: 'Nora',
  role: 'Answers the mail',
  instructions: 'Be kind.',
}

test('an owner’s answers wait for Save, and people come and go at once', async () => {
  const { app, project, act } = await openProject({
    view: 'simple',
    home: true,
    files: MANAGER_FILE,
    git: false,
    // The first rule fits every request, the question about help included. The suggestion below
    // comes only because the second, narrower rule wins for that question.
    script: model => {
      model.on(() => true, 'Noted.')
      model.on(/Who could help\?/, tool('mcp__office__propose_specialist', suggestion), 'Nora could.')
    },
  })
  const agents = join(project.folder, '.halvo/agents')
  // The page is taken from `app` on each call, because the helpers of a page from before a restart
  // would still point to the old one.
  const open = async () => {
    await app.page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    return screenOf(app.page)
  }
  // Gives the labels of the chosen options as a person reads them, not their stored values.
  const chosen = () =>
    app.page.$$eval('dialog input:checked', all =>
      all.map(({ parentElement }) => parentElement?.querySelector('.clip')?.textContent),
    )

  let { press, type, sees } = await open()
  await sees('Only your manager so far')
  expect(await chosen()).toEqual(['After each part of the plan', 'Ask me first'])
  // These two choices stay unsaved through all the hiring below, which must neither store nor lose
  // them.
  await app.page.locator('::-p-text(Only when stuck)').click()
  await app.page.locator('::-p-text(Do whatever it takes)').click()
  expect(await problemsOf(app.page)).toEqual([])

  await press('Open')
  await type('Name', 'Bookkeeper')
  const blocked = join(agents, 'bookkeeper.md.tmp')
  await mkdir(blocked)
  await press('Add hire')
  await sees("Couldn't add Bookkeeper: ")
  await rm(blocked, { recursive: true })
  // Only the job is typed now: the name has survived the failed attempt. The sentence already ends
  // with a full stop, and the instructions below don't double it.
  await type('What do they do?', 'Keeps the books.')
  await app.page.keyboard.press('Enter')
  await sees('Added Bookkeeper.')
  expect(await project.read('.halvo/agents/bookkeeper.md')).toContain(
    "You are the team's Bookkeeper. Your job: Keeps the books. Do the work",
  )

  await act({ type: 'send', agentId: 'lead', text: 'Who could help?' })
  await sees('Suggested next: Nora')
  // The same obstacle for the suggested hire: after the failure the offer must still be there to
  // press again.
  await mkdir(join(agents, 'nora.md.tmp'))
  await press('Add')
  await sees("Couldn't add them: ")
  await rm(join(agents, 'nora.md.tmp'), { recursive: true })
  await press('Add')
  await sees('Added Nora.')
  await press('Let go of Bookkeeper')
  await answerQuestion(app.page, 'Let go')
  await sees('Bookkeeper has left the team. You can hire someone again any time.')
  expect(await problemsOf(app.page)).toEqual([])
  // Letting someone go removes their file at once, again without Save, and leaves those of the
  // others.
  expect(await readdir(agents)).toEqual(expect.arrayContaining(['lead.md', 'nora.md']))
  expect(await readdir(agents)).not.toContain('bookkeeper.md')

  await press('Back to settings')
  await sees('Your manager and 1 hire')
  await press('Save')
  await app.page.waitForSelector('dialog', { hidden: true })
  const saved: unknown = JSON.parse(await project.read('.halvo/settings.json'))
  // Two choices become several settings: "Only when stuck" is `checkIn: 'stuck'`, and "Do whatever
  // it takes" covers the review, the approval of tasks, the permission mode and the browser.
  expect(saved).toMatchObject({
    checkIn: 'stuck',
    reviewMode: 'agent',
    autoApproveTasks: true,
    defaults: { permissionMode: 'bypassPermissions' },
    browserUnrestricted: true,
  })
  expect(saved).not.toHaveProperty('checkpointMode')

  // After a restart the choices can only come from the disk, so this shows that the saved values
  // lead back to the same two options.
  await app.restart()
  ;({ press, sees } = await open())
  await sees('Your manager and 1 hire')
  expect(await chosen()).toEqual(['Only when stuck', 'Do whatever it takes'])
})
