/** A team from its first goal on: how it is put together, and how it grows. */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { problemsOf } from '../../kit/accessibility'
import { failure, hold, tool } from '../../kit/model'
import { temporaryFolder } from '../../kit/project'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { TEAM_FILES } from '../../kit/team'
import { lead, message, openWindow } from '../../kit/window'

/**
 * The first three tests open a real project folder through this and look at its files. The last
 * four use a bare window, to which they send proposals and whose actions they read.
 */
const openProject = sharedApp()

/**
 * Names, titles and files are paired by their place: the first card is “Checkout page”, for Mika,
 * with Mika.md. As each member has exactly one card, leaving somebody out shows in the card that
 * is then nobody's.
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
    problem: 'It is missing.',
    solution: 'Do it.',
    doneWhen: 'It works.',
    files: [`${assignee}.md`],
    assignee,
    estimateUsd: 1,
    estimateMinutes: 25,
  })),
})

test('a first goal becomes a team and a running sprint, as far as the person picks them', async () => {
  const { app, model, project, office } = await openProject({
    files: {
      'package.json': '{"dependencies":{"react":"19"}}',
      'server/package.json': '{"dependencies":{"express":"5"}}',
    },
  })
  const { page } = app
  // Keeps the lead's turn open after its proposal is on the screen, until the test lets go.
  const leadEnds = hold()
  // This matches any request and its hold is never released, so the specialists stay at work while
  // the test looks for them. The kickoff's request matches it too, and must get the more specific
  // answer of the next line.
  model.on(/./, 'On it.', hold())
  model.on(/Kick off this project/, KICKOFF, 'Have a look.', leadEnds, ' It is yours to decide.')
  const { named, press, type, choose, sees, textsOf } = screenOf(page)

  // Each part is read from a package.json: React from the one at the top, Express from the one in
  // server/, whose folder is named along with it.
  await expect
    .poll(() => textsOf('.kickoff-part'))
    .toEqual(['Web app · React', 'Backend or API · Express, server/'])
  await press('Adjust')
  await named('Website', 'checkbox').click()
  await sees('Starting roster (6)')
  expect(await problemsOf(page)).toEqual([])
  await press('Done')
  // Website was only added to see the roster grow. It has to go again, as the settings are
  // expected to hold just the two parts that were found.
  await press('Remove Website')
  await type('What do you want to get done first?', 'Ship the checkout')
  // Going to the board and back takes the form off the screen. The goal typed before has to
  // survive that, which the text of the request shows further down.
  await page.locator('.sidebar ::-p-text(Board)').click()
  await page.waitForSelector('.board')
  await page.locator('.sidebar ::-p-text(Lead)').click()
  await press('Plan a team and a first sprint')

  // What is picked while the lead still writes has to outlast its turn.
  await page.locator('.suggestion ::-p-text(Noor)').click()
  // Rowan's mode is picked while the lead is still held, and is looked for in rowan.md after the
  // team was added.
  await choose('Permissions for Rowan', 'acceptEdits')
  leadEnds.release()
  await sees('It is yours to decide.')
  // The Stop button is there as long as the turn runs, so its absence means that the lead has
  // finished.
  await page.waitForSelector('::-p-aria([name="Stop"])', { hidden: true })
  // A dot doesn't match a line break and [^] does, so the goal and the parts must stand in fixed
  // places, while what comes before the third point is left open.
  expect(model.requests[0]?.text).toMatch(
    /goal: Ship the checkout\n\n.*\n- Web app \(React\)\n- Backend.*\n\n[^]*\n3\. There is no AGENTS\.md/,
  )
  expect(await problemsOf(page)).toEqual([])
  // Three were proposed and Noor was unpicked, which leaves two.
  await press('Add 2 specialists and start the sprint')

  await sees('Added 2')
  await sees('Where work goes')
  expect(await readdir(join(project.folder, '.halvo/agents'))).toEqual(['lead.md', 'mika.md', 'rowan.md'])
  expect(await project.read('.halvo/agents/rowan.md')).toContain('permissionMode: acceptEdits')
  const { sprints, board } = await office()
  expect(sprints).toMatchObject([{ status: 'active' }])
  // Noor's card is kept, though she wasn't added: it is on the board without an assignee.
  expect(board.map(({ assignee }) => assignee)).toEqual(['mika', 'rowan', undefined])
  await named('Auto-start', 'checkbox').click()
  await sees('Mika is working on Checkout page')
  // Its line moves what is pressed next.
  await sees('Rowan is working on Order route')

  await named('Decide for me', 'checkbox').click()
  await page.locator('.segment ::-p-text(Never)').click()
  await sees('nothing is checked before landing')
  // The file is written some time after the click, hence the polling. “Never” is stored as none.
  await expect
    .poll(async () => JSON.parse(await project.read('.halvo/settings.json')))
    .toMatchObject({
      autopilotNeeds: 'decide',
      autopilotCheckpoints: 'none',
      profile: { parts: ['webapp', 'backend'] },
    })
  // This choice isn't written down but takes the key out of the file, so the test looks for its
  // absence.
  await page.locator('.segment ::-p-text(Each phase)').click()
  await expect.poll(() => project.read('.halvo/settings.json')).not.toContain('autopilotCheckpoints')
  expect(await problemsOf(page)).toEqual([])
})

// The pack is a zip file made and read with these programs, so the test is skipped on a computer
// that lacks them.
test.runIf(hasPrograms('zip', 'unzip'))(
  'an empty folder takes a ready-made team, which goes into a pack and comes back',
  async () => {
    const { app, id } = await openProject({ git: false })
    const { page } = app
    const { press, sees, textsOf } = screenOf(page)
    await sees('Nothing to go on in the folder yet.')
    await press('SEO audit')
    await sees('Added Technical SEO, Content Auditor from the SEO audit team.')

    const pack = join(await temporaryFolder(), 'team.zip')
    // The export ends only when its file dialog is answered. Awaiting it here would wait forever,
    // so the promise is kept and awaited after the answer. The import below goes the same way.
    const exported = page.evaluate(id => globalThis.app.exportTeam(id), id)
    await answerFileDialog(page, pack)
    expect(await exported).toBe(2)
    // The import opens a dialog of the same kind. The first has to be gone, or the second answer
    // could go to it.
    await page.waitForSelector('.path-dialog', { hidden: true })
    const imported = page.evaluate(id => globalThis.app.importTeam(id), id)
    await answerFileDialog(page, pack)
    expect(await imported).toEqual(['Content Auditor', 'Technical SEO'])
    // The pack comes back into the project it was made from, so each specialist is there twice:
    // the import adds and doesn't replace.
    await expect.poll(async () => (await textsOf('.sidebar')).join().match(/Technical SEO/g)).toHaveLength(2)
  },
)

const person = (name: string) => ({
  name,
  role: `${name}'s trade`,
  instructions: 'Work.',
  why: 'It is needed.',
})

const recommend = (...names: readonly string[]) =>
  tool('mcp__office__recommend_team', { members: names.map(person), reasoning: 'Nobody sells yet.' })

test('a team grows by recommendations, by a sub-team and by hand, and hands its work on', async () => {
  const { app, model, project, write: send } = await openProject({ files: TEAM_FILES })
  const { page } = app
  const explores = hold()
  // The hold comes before the recommendation, which leaves time to see that the project is being
  // explored.
  model.on(/Recommend specialists we're missing/, explores, recommend('Cleo', 'Dev'))
  model.on(/Who else\?/, recommend('Eli', 'Fay'), 'These two.')
  model.on(/Think again/, recommend('Gus', 'Hal'), 'Rather these.')
  model.on(
    /We launch/,
    tool('mcp__office__propose_team', {
      lead: person('Ivy'),
      members: [person('Jo')],
      brief: 'Launch in May.',
    }),
    'A team for it.',
  )
  model.on(/set up your team/, 'I have the brief.')
  const { named, press, type, sees, textsOf } = screenOf(page)
  // Sends a message and waits for both the answer and the end of the turn. Without the second wait
  // the next message could arrive while the lead is still busy.
  const write = async (text: string, answer: string): Promise<void> => {
    await send(text)
    await sees(answer)
    await page.waitForSelector('::-p-aria([name="Stop"])', { hidden: true })
  }

  await press('Recommend specialists')
  await sees('Exploring the project…')
  explores.release()
  // While names are still coming in, their boxes are disabled. The selector therefore waits for
  // the finished list, and the click takes Dev out of it, which leaves Cleo.
  await page.locator('.recommendations .check:has(:enabled) ::-p-text(Dev)').click()
  await press('Add 1 specialist')
  await sees('Added Cleo to the team.')

  await write('Who else?', 'These two.')
  await write('Think again', 'Rather these.')
  // A new recommendation takes the place of one that is still undecided, so Eli and Fay can't be
  // added any more.
  expect(await textsOf('.proposal-head .chip')).toEqual(['Replaced', 'Needs approval'])
  // A folder with the name of the file that is written on the way to hal.md makes adding Hal fail.
  // Once it is gone, the same button has to add both, so the failure must leave the proposal open.
  const blocked = join(project.folder, '.halvo/agents/hal.md.tmp')
  await mkdir(blocked)
  await page.locator('.proposal-waits .button-primary').click()
  await sees("Couldn't add them: ")
  await rm(blocked, { recursive: true })
  await page.locator('.proposal-waits .button-primary').click()
  await sees('Added Gus and Hal to the team.')
  // Without the m flag, the pattern has to cover the whole output: three files and no fourth. Dev,
  // Eli and Fay must have left nothing behind.
  expect(await project.git('status', '--short', '.halvo/agents')).toMatch(
    /^.*cleo\.md\n.*gus\.md\n.*hal\.md$/,
  )

  await write('We launch', 'A team for it.')
  await page.locator('.proposal .card-row-main').click()
  await press('Edit')
  await type('Brief', 'Launch in June.')
  // The changed brief has to outlast a reload of the page before the team is created. The lead's
  // request then says June, where the proposal said May.
  await page.reload()
  await press('Create team')
  await expect.poll(() => model.requests.at(-1)?.text).toContain('Your brief:\n\nLaunch in June.')

  await press('Add a specialist')
  await type('Name', 'Kit')
  await type('Role', 'Cook')
  await type('Instructions', 'No fish.')
  // What is typed in a textarea is in its value and not in the text of the page, so sees wouldn't
  // do here.
  const typed = () => page.$eval('dialog textarea', box => box.value)
  model.replies(failure(400))
  await press('Write with AI')
  await sees("Couldn't write the instructions: ")
  model.replies('You cook, and never fish.')
  await press('Write with AI')
  await expect.poll(typed).toBe('You cook, and never fish.')
  expect(await problemsOf(page)).toEqual([])
  // Undo brings back what was typed before the model wrote. The same words have to end up in
  // kit.md, so the form saves what it shows.
  await press('Undo')
  await expect.poll(typed).toBe('No fish.')
  await press('Add specialist')
  await page.waitForSelector('dialog', { hidden: true })
  expect(await project.read('.halvo/agents/kit.md')).toMatch(/No fish\.\n$/)

  // The answer has to be in place before the handoff asks for it.
  model.replies('## Goal\nLunch.')
  await page.locator('.sidebar ::-p-text(Kit)').click({ button: 'right' })
  await named('Hand off to a teammate…', 'menuitem').click()
  // The missing remote is only pointed out: the handoff is still saved in the project's folder.
  await sees('This project has no remote to push to yet.')
  await type('For', 'Kim')
  await page.keyboard.press('Enter')
  await sees('Handoff saved in .halvo/handoffs/')

  model.replies('The menu is half done.')
  // Stands for a handoff that came from somebody else. The app has to notice the new file by
  // itself, for nothing in the window was pressed before “Pick up” is looked for.
  await project.write({
    '.halvo/handoffs/h1.md': '---\nagentId: ada\nfrom: Kim\nstatus: open\n---\nGo on.',
  })
  await press('Pick up')
  await sees('The menu is half done.')
})

const members = ['Ada', 'Ben', 'Cleo'].map(person)
/**
 * What the last four tests build on. They spread it and replace what differs, such as the kind or
 * the members.
 */
const roster = {
  id: 'r',
  kind: 'roster',
  status: 'proposed',
  createdAt: 0,
  fromId: 'lead',
  agent: person('Ada'),
  members,
} as const

test("the sidebar's names come one by one, and nobody bypasses permissions without a second yes", async () => {
  const { page, send, actions } = await openWindow()
  const { press, choose, textsOf } = screenOf(page)
  // A name that has come in while the lead still writes is checked but can't be changed yet, so
  // the count of such boxes follows the draft from 1 to 2.
  for (const count of [1, 2]) {
    send({ type: 'agent', agent: { ...lead, recommending: { draft: members.slice(0, count) } } })
    await expect.poll(() => textsOf('.recommendations :has(> :checked:disabled)')).toHaveLength(count)
  }
  send({ type: 'proposal', proposal: { ...roster, inSidebar: true } })
  const modes = () => textsOf('.recommendations .select-value')
  await choose('Permissions for everyone', 'auto')
  await choose('Permissions for Cleo', '')
  await choose('Permissions for everyone', 'bypassPermissions')
  expect(await answerQuestion(page, 'Cancel')).toContain('Bypass permissions for everyone?')
  // The first value is the one for everyone, the others are Ada's, Ben's and Cleo's. As Cleo was
  // set apart from the rest, the first says “Mixed”. The cancelled bypass has to leave all four as
  // they were.
  await expect.poll(modes).toEqual(['Mixed', 'Auto', 'Auto', 'Project default'])

  await page.focus('.recommendations input')
  // From the first box, up has nowhere to go and down leads to Ben, whom the space bar unpicks. If
  // the list went round, Ada would be unpicked instead.
  for (const key of ['ArrowUp', 'ArrowDown', 'Space'] as const) await page.keyboard.press(key)
  await press('Add 2 specialists')
  // Both selected and modes count by the place in the proposal's members. Ben, at 1, keeps his
  // mode though he isn't picked, and Cleo, at 2, has no entry because she is on the project's
  // default.
  await expect
    .poll(() => actions.at(-1))
    .toEqual({
      type: 'proposal_decision',
      proposalId: 'r',
      approve: true,
      start: false,
      selected: [0, 2],
      modes: { 0: 'auto', 1: 'auto' },
    })
})

test('what is chosen for one of a team stays theirs when another has joined by a card of their own', async () => {
  const proposal = { ...roster, inSidebar: true }
  const { page, send, actions } = await openWindow({ proposals: [proposal] })
  const { press, choose, sees } = screenOf(page)
  await page.locator('.recommendations .check ::-p-text(Ben)').click()
  await choose('Permissions for Ben', 'plan')
  await sees('Add 2 specialists')
  // Ada has joined, so Ben moves from place 1 to 0 and Cleo from 2 to 1. Ben has to stay unpicked
  // and keep his mode, which gives selected [1] and modes { 0: 'plan' }. Choices remembered by
  // place would go to the wrong person.
  send({ type: 'proposal', proposal: { ...proposal, agent: person('Ben'), members: members.slice(1) } })
  await press('Add 1 specialist')
  await expect.poll(() => actions.at(-1)).toMatchObject({ selected: [1], modes: { 0: 'plan' } })
})

test('in the Focused view a kickoff has no modes, and can start without anybody', async () => {
  const proposal = { ...roster, members: [person('Ada')], plan: { goal: 'Open', cards: [{ title: 'Menu' }] } }
  const messages = { lead: [message({ kind: 'proposal', proposalId: 'r' })] }
  const { page, actions } = await openWindow({ proposals: [proposal], messages }, { view: 'simple' })
  // Unpicks the only member. The plan still has a goal and a card, so it can be approved with
  // nobody selected.
  await page.locator('.suggestion input').click()
  expect(await page.$('.proposal select')).toBeNull()
  await screenOf(page).press('Start the goal')
  await expect.poll(() => actions.at(-1)).toMatchObject({ approve: true, start: true, selected: [] })
})

test('a re-plan is decided on its card', async () => {
  const changes = [{ cardId: 'menu', why: 'Soup is out.', brief: 'Stew.', doneWhen: 'It is served.' }]
  const autopilot = { entries: [], totalUsd: 0, changedCardId: 'stock', changes }
  const messages = { lead: [message({ kind: 'proposal', proposalId: 'r' })] }
  // The kind is replaced after the spread. The roster's members come along, but the decision
  // expected below has neither a selection nor modes.
  const proposal = { ...roster, kind: 'autopilot', autopilot } as const
  const { page, actions, send } = await openWindow({ proposals: [proposal], messages })
  await screenOf(page).press('Update the cards')
  await expect
    .poll(() => actions.at(-1))
    .toEqual({ type: 'proposal_decision', proposalId: 'r', approve: true })
  // Its buttons go, and the keyboard stays with the card.
  send({ type: 'proposal', proposal: { ...proposal, status: 'approved' } })
  await page.waitForSelector('.proposal:focus')
})
