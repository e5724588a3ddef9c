/*
 * Takes the whole app, with a scripted model behind it, through the two ways a project gets its
 * first team. In the first test a typed goal makes the lead propose members and cards; the person
 * changes the proposal, and the result is looked up in the window, in the app's snapshot and in
 * the files of the project. In the second an empty folder gets a ready-made team, which is
 * exported to a zip and imported again. Each test starts its own app on its own project, after the
 * scripted model is up.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { hold, scriptedModel, tool } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'

const ADVANCED = { APP_VIEW_DEFAULT: 'developer' }

/**
 * Title and assignee are paired by position: index 0 gives Mika "Checkout page", index 2 gives
 * Noor "Checkout tests". A change in the order of one list has to be made in the other.
 */
const KICKOFF = tool('mcp__office__propose_kickoff', {
  summary: 'The shop has a catalogue and no checkout. Its server already keeps the orders.',
  members: [
    { name: 'Mika', role: 'Pages and forms', instructions: 'Build pages.', why: 'The checkout is a page.' },
    {
      name: 'Rowan',
      role: 'Orders and payments',
      instructions: 'Build routes.',
      why: 'Orders need a route.',
    },
    { name: 'Noor', role: 'Tests', instructions: 'Test.', why: 'Nothing is tested.' },
  ],
  goal: 'Ship the checkout',
  cards: ['Mika', 'Rowan', 'Noor'].map((assignee, at) => ({
    title: ['Checkout page', 'Order route', 'Checkout tests'][at],
    brief: 'Do it.',
    doneWhen: 'It works.',
    assignee,
    estimateUsd: 1,
    estimateMinutes: 25,
  })),
})

test(
  'a first goal becomes a team and a running sprint, as far as the person picks them',
  { timeout: 180_000 },
  async () => {
    const model = await scriptedModel()
    // Keeps the lead's turn open between "Have a look." and its closing words until the release
    // further down, so that the picks fall inside a running turn.
    const leadEnds = hold()
    // Answers whatever no other rule takes, then stays on a hold that nothing releases. An agent
    // started later therefore keeps working long enough to be seen at it. The kickoff request
    // matches this pattern too, so the test counts on the rule added after it.
    model.on(/./, 'On it.', hold())
    model.on(/Kick off this project/, KICKOFF, 'Have a look.', leadEnds, ' It is yours to decide.')
    const project = await temporaryProject({
      files: {
        'package.json': '{"dependencies":{"react":"19"}}',
        'server/package.json': '{"dependencies":{"express":"5"}}',
      },
    })
    const { page } = await startApp({ project, env: ADVANCED })
    const { named, press, type, choose, sees, textsOf } = screenOf(page)

    await expect
      .poll(() => textsOf('.kickoff-part'))
      .toEqual(['Web app · React', 'Backend or API · Express, server/'])
    // Website is ticked here and removed again below, so the prompt and the saved profile must end
    // with just the two parts found in the folder.
    await press('Adjust')
    await named('Website', 'checkbox').click()
    await sees('Starting roster (6)')
    expect(await problemsOf(page)).toEqual([])
    await press('Done')
    await press('Remove Website')
    await type('What do you want to get done first?', 'Ship the checkout')
    await press('Plan a team and a first sprint')

    // What is picked while the lead still writes has to outlast its turn.
    await page.locator('.suggestion ::-p-text(Noor)').click()
    await choose('Permissions for Rowan', 'acceptEdits')
    leadEnds.release()
    await sees('It is yours to decide.')
    // The Stop button goes when the turn has ended. Checking the button for two specialists before
    // that would not show that the picks outlast the turn.
    await page.waitForSelector('::-p-aria([name="Stop"])', { hidden: true })
    // A dot stops at a line break while [^]* runs across them, so the two parts must stand on
    // neighbouring lines and the rest may be any length.
    expect(model.requests[0]?.text).toMatch(
      /goal: Ship the checkout\n\n.*\n- Web app \(React\)\n- Backend.*\n\n[^]*\n3\. There is no AGENTS\.md/,
    )
    expect(await problemsOf(page)).toEqual([])
    await press('Add 2 specialists and start the sprint')

    await sees('Added 2')
    await sees('Where work goes')
    expect(await readdir(join(project.folder, '.halvo/agents'))).toEqual(['lead.md', 'mika.md', 'rowan.md'])
    expect(await project.read('.halvo/agents/rowan.md')).toContain('permissionMode: acceptEdits')
    const office = (await page.evaluate(() => globalThis.app.getSnapshot())).offices.project
    expect(office?.sprints).toMatchObject([{ status: 'active' }])
    // Noor was clicked away, yet her card still comes to the board, without an assignee. The other
    // two carry ids in lower case, as their files do.
    expect(office?.board.map(({ assignee }) => assignee)).toEqual(['mika', 'rowan', undefined])
    await named('Auto-start', 'checkbox').click()
    await sees('Mika is working on Checkout page')

    await named('Decide for me', 'checkbox').click()
    await page.locator('.segment ::-p-text(Never)').click()
    await sees('nothing is checked before landing')
    await expect
      .poll(async () => JSON.parse(await project.read('.halvo/settings.json')))
      .toMatchObject({
        autopilotNeeds: 'decide',
        autopilotCheckpoints: 'none',
        profile: { parts: ['webapp', 'backend'] },
      })
    await page.locator('.segment ::-p-text(Each phase)').click()
    // Going back to "Each phase" takes the key out of the file instead of writing another value,
    // hence the look at the raw text.
    await expect.poll(() => project.read('.halvo/settings.json')).not.toContain('autopilotCheckpoints')
    expect(await problemsOf(page)).toEqual([])
  },
)

test.runIf(hasPrograms('zip', 'unzip'))(
  'an empty folder takes a ready-made team, which goes into a pack and comes back',
  async () => {
    await scriptedModel()
    const { page } = await startApp({
      project: await temporaryProject({ files: {}, git: false }),
      env: ADVANCED,
    })
    const { press, sees, textsOf } = screenOf(page)
    await sees('Nothing to go on in the folder yet.')
    await press('SEO audit')
    await sees('Added Technical SEO, Content Auditor from the SEO audit team.')

    const pack = join(await temporaryFolder(), 'team.zip')
    // Not awaited yet: the export can't finish before its file dialog is answered on the next
    // line, so waiting here would block the test.
    const exported = page.evaluate(() => globalThis.app.exportTeam('project'))
    await answerFileDialog(page, pack)
    expect(await exported).toBe(2)
    // The import opens a dialog of the same kind, so the first has to be gone before the next
    // answer is given.
    await page.waitForSelector('.path-dialog', { hidden: true })
    const imported = page.evaluate(() => globalThis.app.importTeam('project'))
    await answerFileDialog(page, pack)
    expect(await imported).toEqual(['Content Auditor', 'Technical SEO'])
    // The import adds to the team instead of replacing it, so the name stands in the sidebar
    // twice.
    await expect.poll(async () => (await textsOf('.sidebar')).join().match(/Technical SEO/g)).toHaveLength(2)
  },
)
