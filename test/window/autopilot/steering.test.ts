/** A run that the person reshapes, pauses and stops from the tab, and what holds it up, with real git and Claude Code. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ON_BRANCHES, REVIEWER_FILES } from '../../kit/branches'
import { card } from '../../kit/card'
import { fullCard, planOf } from '../../kit/heldTurns'
import { failure, hold, tool } from '../../kit/model'
import { screenOf } from '../../kit/screen'
import { finish, startTeamApp } from '../../kit/teamApp'

const PLANNER = /\[Autopilot\] The user wants/
const taskFor = (title: string): RegExp => new RegExp(`New task from Lead: ${title}\\b`)
const write = (file: string) => tool('Bash', { command: `echo Theirs > ${file}` })

test('the draft is reshaped and dropped, and each thing that holds the run up is cleared', async () => {
  const small = (id: string) => fullCard(id, { difficulty: 'light', files: [`menu/${id}.md`] })
  const cards = [
    fullCard('big', { doneWhen: '- one\n- two', files: ['one.md', 'two.md'] }),
    small('soup'),
    small('fish'),
    fullCard('edit'),
    fullCard('halt'),
    fullCard('door'),
  ].map(fields => card(fields.id ?? '', fields))
  const { app, model, project, act, cardOf, office } = await startTeamApp(cards, {
    files: { ...REVIEWER_FILES, 'edit.md': 'Old\n' },
  })
  await project.git('switch', '-qc', 'dev')
  const screen = screenOf(app.page)
  const shows = (selector: string, text: string) =>
    expect.poll(async () => (await screen.textsOf(selector)).join('\n')).toContain(text)
  const press = (name: string) =>
    app.page.locator(`.pilot ::-p-aria([name="${name}"][role="button"])`).click()
  const more = async (title: string, deed: string) => {
    await press(`More for ${title}`)
    await screen.named(deed, 'menuitem').click()
  }
  const holds = () =>
    expect.poll(async () => (await office()).autopilot.blockers?.map(({ title, kind }) => `${title} ${kind}`))
  await app.page.evaluate(async settings => {
    await globalThis.app.setProjectSettings('project', {
      ...(await globalThis.app.getProjectSettings('project')),
      ...settings,
      reviewMode: 'agent+human',
      parallel: 'manual',
      maxParallel: 3,
      fillIdle: { autopilot: false },
      autopilotCheckpoints: 'none',
    })
  }, ON_BRANCHES)

  // The draft.
  const child = (title: string, item: number) => ({
    title,
    problem: 'P',
    solution: 'S',
    covers: [item],
    files: [`${title}.md`],
  })
  model.on(
    /too large to run well/,
    JSON.stringify({ splits: [{ cardId: 'big', children: [child('one', 1), child('two', 2)] }] }),
  )
  model.on(
    PLANNER,
    tool(
      'mcp__autopilot__autopilot_plan',
      planOf([
        { soup: {}, fish: {}, edit: { agent: 'ben' }, halt: { agent: 'ben' }, big: {} },
        { door: { after: ['halt'] } },
      ]),
    ),
  )
  await app.page.locator('.sidebar ::-p-text(Autopilot)').click()
  await press('Plan phases')
  await shows('.combine', 'Split big into 2: “one”, “two”')
  await shows('.combine', 'Run togethersoup + fish')
  await press('Discard')
  await press('Plan phases')
  await shows('.combine', 'Split big into 2: “one”, “two”')
  await screen.named('Split “big”', 'checkbox').click()
  await press('Split')
  await expect.poll(async () => (await office()).autopilot.bundles).toMatchObject([{ split: true }])
  expect((await office()).autopilot.splits).toMatchObject([{ selected: false }])

  // It is paused and goes on, and an agent is stopped.
  const working = hold()
  model.on(/New task from/, finish, 'It is done.')
  model.on(/Review this finished card/, 'VERDICT: PASS')
  model.on(taskFor('edit'), write('edit.md'), finish, 'It is edited.')
  model.on(taskFor('halt'), 'On it.', working, 'Never said.')
  await writeFile(join(project.folder, 'edit.md'), 'Mine\n')
  await press('Start')
  await working.reached

  // The page of all agents and the rail follow the work.
  await app.page.locator('.sidebar ::-p-text(Agents)').click()
  await shows('.live-card', 'halt')
  await screen.press('Collapse sidebar')
  await app.page.locator('.rail [aria-label=Ben] .dot-busy').wait()
  await screen.press('Expand sidebar')
  await app.page.locator('.sidebar ::-p-text(Autopilot)').click()
  await press('Pause')
  await shows('.pilot-head', 'paused')
  await press('Resume')
  await shows('.pilot-buttons', 'Pause')
  await act({ type: 'stop', agentId: 'ben' })
  await holds().toContain('halt failed')

  // Finished work is approved, and one card's landing meets the person's own edits.
  const finished = ['edit', 'soup', 'fish', 'big']
  for (const title of finished) {
    await app.page.locator(`::-p-xpath(//li[.//*[text()='${title}']]//button[text()='Approve'])`).click()
    await holds().not.toContain(`${title} review`)
  }
  await holds().toEqual(expect.arrayContaining(['halt failed', 'edit merge']))
  await more('edit', 'Open card')
  await app.page.locator('.sheet').wait()
  await app.page.keyboard.press('Escape')
  await more('edit', 'Save my edits and merge')
  await holds().toContain('edit conflict')
  await more('edit', 'Skip it')
  await holds().toEqual(['halt failed'])

  // It is tried again, and asks about a step; then the sign-in is gone, and after it the person stops the run.
  model.on(taskFor('halt'), tool('Bash', { command: 'git push' }), finish, 'It is done.')
  model.on(taskFor('door'), failure(401, 'OAuth token has expired'))
  await press('Try again')
  await shows('.run-needs', 'Ben waits for your answer in its chat.')
  await shows('.run-needs-status', 'Waiting on you: 1')
  await press('Open chat')
  await screen.press('Deny')
  await app.page.locator('.sidebar ::-p-text(Autopilot)').click()
  await holds().toEqual(['halt review'])
  await press('Approve')
  await holds().toEqual(['Sign in to carry on account'])
  model.on(taskFor('door'), 'On it.', hold())
  await press('Sign in')
  await holds().toEqual([])
  // It is tried at once.
  await expect.poll(async () => (await cardOf('door'))?.column).toBe('doing')
  await press('Stop')
  await shows('.past-run', 'stopped')
})
