/** A project's settings from the dialog to the next turn, in the whole app. */
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'

const LONG = { timeout: 180_000 }

test('what is typed into a project’s settings is asked about, saved and in force', LONG, async () => {
  const model = await scriptedModel()
  const project = await temporaryProject()
  const other = await temporaryProject()
  const { page } = await startApp({ project, env: { ...model.env, APP_VIEW_DEFAULT: 'developer' } })
  const { press, type, choose, sees, named } = screenOf(page)
  const isGone = () => page.waitForFunction(() => !document.querySelector('dialog'))
  const openSettings = async (): Promise<void> => {
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    await sees('Project settings')
  }

  await openSettings()
  await named('Search settings', 'searchbox').fill('cap')
  await page.waitForFunction(
    () =>
      [...document.querySelectorAll('[data-section]')].filter(each => each.checkVisibility()).length === 1,
  )
  await type('Daily cap (USD)', '7.5')
  await page.keyboard.press('Escape')
  await sees('You have unsaved changes')
  await press('Keep editing')
  await named('Search settings', 'searchbox').click()
  await page.keyboard.press('Escape')
  await page.locator('::-p-aria([role="spinbutton"])').fill('500')
  await choose("Agents' work lands on", 'dev')
  await choose('Effort', 'high')
  await type('Never allow', 'Bash(touch *)')
  await page.keyboard.press('Escape')
  expect(await answerQuestion(page, 'Save')).toContain('unsaved changes')
  await isGone()
  expect(JSON.parse(await project.read('.halvo/settings.json'))).toMatchObject({
    maxTurns: 200,
    budget: { dailyUsd: 7.5, perTaskUsd: 5 },
    workBranch: 'dev',
    denyRules: ['Bash(touch *)'],
  })
  expect(await project.git('branch', '--list', 'dev')).toContain('dev')

  model.replies(tool('Bash', { command: 'touch made.txt' }), 'It was refused.')
  await type('Message Lead', 'Make a file')
  await page.keyboard.press('Enter')
  await sees('It was refused.')
  expect(model.requests[0]?.body.output_config?.effort).toBe('high')
  expect(model.requests[1]?.text).toMatch(/denied|permission/i)
  expect(await project.git('status', '--short')).not.toContain('made.txt')

  // Another project's tab waits for the answer, and the edits stay with their project.
  await page.evaluate(async folder => {
    const made = await globalThis.app.createProject({ name: 'Other', folder })
    for (const id of ['project', made?.id ?? '']) await globalThis.app.setPinned(id, true)
  }, other.folder)
  await openSettings()
  await type('Project name', 'Renamed')
  await page.keyboard.down('Control')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Control')
  await answerQuestion(page, 'Keep editing')
  await sees('Project settings')
  await named('Add Reviewer', 'button').click()
  await sees('Review turned on: finished cards go to the Reviewer.')
  expect(JSON.parse(await project.read('.halvo/settings.json')).reviewMode).toBe('agent')
  await press('Undo')
  await expect.poll(async () => JSON.parse(await project.read('.halvo/settings.json')).reviewMode).toBe('off')
  await sees('Unsaved changes')
  await page.keyboard.down('Control')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Control')
  await answerQuestion(page, 'Discard')
  await isGone()
  await page.waitForSelector('nav[aria-label=Other]')
  expect(
    await page.evaluate(async () => (await globalThis.app.getSnapshot()).projects.map(each => each.name)),
  ).toEqual(['Project', 'Other'])
})

test(
  'what a folder brings shows once it is trusted, and what acts at once leaves the edits waiting',
  LONG,
  async () => {
    const model = await scriptedModel()
    const project = await temporaryProject({
      files: {
        '.claude/agents/tester.md': '---\nname: Tester\ndescription: Runs the tests\n---\nRun the tests.\n',
        '.halvo/settings.json': JSON.stringify({ checks: { command: 'make check' }, reviewMode: 'agent' }),
        '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\nYou lead.\n',
      },
    })
    const { page } = await startApp({ project, env: { ...model.env, APP_VIEW_DEFAULT: 'developer' } })
    const { press, type, sees, textsOf } = screenOf(page)
    const command = () =>
      page.$eval('[data-section=checks] input', field => (field as { value?: string }).value)
    await press('Go on without them')
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    await sees("This folder isn't trusted yet")
    expect(await command()).toBe('')
    await type('Project instructions', 'Be brief.')
    await press('Trust this folder…')
    await press('Trust this folder')
    await expect.poll(command).toBe('make check')

    await press('Add one')
    await press('Add as specialist')
    await expect
      .poll(() => textsOf('[data-section=agents] li > :first-child'))
      .toEqual(['Lead', 'Reviewer', 'Tester'])
    expect(await textsOf('[data-section=goals] .field-note .link')).toEqual([])
    expect(await problemsOf(page)).toEqual([])
    await press('Edit Tester')
    await answerQuestion(page, 'Save')
    await sees('Tester settings')
    expect(JSON.parse(await project.read('.halvo/settings.json'))).toEqual({
      checks: { command: 'make check' },
      reviewMode: 'agent',
      instructions: 'Be brief.',
    })
  },
)
