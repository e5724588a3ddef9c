/*
 * Follows proposals to hire from the manager's tool call, through the owner's decision, to the
 * agent files in the project. A test proposes with `call`, answers with `decide`, and then reads
 * the proposals, the files on disk, the lead's notes and its inbox. Proposals affect one another:
 * a later one can replace an earlier one, and whoever joins is dropped from those still open, so
 * it matters which one a decision is for. The offices are held, so what an agent is told stays in
 * its queue to be read.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { agentPaths } from '../../../src/main/agents/agentFiles'
import { setAppView } from '../../../src/main/basics/appView'
import type { Proposal } from '../../../src/shared/agents/proposals'
import type { FieldsOf } from '../../../src/shared/channels/actions'
import { type Business, openBusiness } from '../../kit/business'
import { atEnd } from '../../kit/cleanup'

/**
 * The shape in which the tools take a member of a team. `more` comes last, so a test can override
 * the role as well as add fields.
 */
const person = (name: string, more: object = {}) => ({
  name,
  role: 'Cook',
  instructions: 'Cook.',
  why: 'Food',
  ...more,
})
/**
 * The shape for a hire that comes with an area or a suggested team. It has responsibilities, a
 * scope and a check in place of the instructions.
 */
const hire = (name: string) => ({
  name,
  role: 'Cook',
  why: '',
  responsibilities: 'Lunch.',
  scope: 'Money.',
  check: 'Sam.',
})

/** A business whose manager is in a turn, with its tools and the owner's decision on the latest proposal. */
async function open(options: { readonly isNew?: boolean } = {}) {
  const shop = await openBusiness({ held: true, ...options })
  await shop.beginTurn('lead')
  // Reads the state anew at each call, since a tool call may have added a newer proposal in
  // between.
  const latest = (): Proposal => shop.office.state.proposals.at(-1) ?? expect.unreachable()
  // Approves the newest proposal unless told otherwise. The given fields are spread last, so a
  // test can aim at an older proposal by its id or turn the yes into a no.
  const decide = (decision: Partial<FieldsOf<'proposal_decision'>> = {}): void =>
    shop.office.act({ type: 'proposal_decision', proposalId: latest().id, approve: true, ...decision })
  return { ...shop, ...(await shop.toolsOf('lead', 'office')), latest, decide }
}

/**
 * The view is shared by the whole module, so it's put back when the test ends. The tests that
 * expect a chosen permission mode to take effect switch to it first.
 */
const inAdvancedView = (): void => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
}

/**
 * Goes by the files on disk and not by the office's memory, so a hire that was only half made
 * would show.
 */
const files = ({ office }: Business): readonly string[] =>
  agentPaths(office.folder)
    .map(path => basename(path, '.md'))
    .toSorted()
const heard = ({ office }: Business): string | undefined => office.state.inbox.get('lead')?.at(-1)

test('a later recommendation replaces the one that waits, and only those picked are hired, once', async () => {
  inAdvancedView()
  const shop = await open({ isNew: true })
  const { office, call, latest, decide } = shop
  // In this view the manager's list of tools lacks propose_setup.
  expect((await shop.list()).map(({ name }) => name)).not.toContain('propose_setup')
  await call('recommend_team', { members: [person('Writer')], reasoning: '' })
  const first = latest().id
  // The last two are one person once case and spaces are ignored, so the card has Researcher at 0
  // and Writer at 1.
  const members = [person('Researcher'), person('Writer'), person(' writer ')]
  expect(await call('recommend_team', { members, reasoning: 'Why' })).toContain(
    `replaces the earlier card (${first})`,
  )
  // A single specialist joins the card that waits. The same name is there already, so the newer
  // entry takes its place and brings the role Words.
  expect(await call('propose_specialist', person('writer', { role: 'Words' }))).toContain(
    'holds Researcher, writer and',
  )
  expect(office.state.proposals.map(({ status }) => status)).toEqual(['superseded', 'superseded', 'proposed'])
  expect(shop.openNotices()).toEqual([`proposal:${latest().id}`])

  // This proposal has been replaced, so a late yes to it hires nobody.
  decide({ proposalId: first })
  // Picks are positions on the card. The repeated 1 counts once, while 7 is past the end and 0.5
  // is no position, which leaves the writer. The modes go by the same positions.
  decide({ selected: [1, 1, 7, 0.5], modes: { 1: 'plan' } })
  // The proposal is decided by now, so a second yes changes nothing, though it picks nobody in
  // particular.
  decide()
  expect(files(shop)).toEqual(['lead', 'writer'])
  expect(latest()).toMatchObject({
    status: 'approved',
    picked: [1],
    createdIds: ['writer'],
    reasoning: 'Why',
  })
  expect(office.mustGet('writer').config).toMatchObject({ role: 'Words', permissionMode: 'plan' })
  expect(office.mustGet('writer').info.start).toBeUndefined()
  expect([shop.notesOf('lead').at(-1), shop.openNotices()]).toEqual(['Added writer to the team.', []])
  expect(await readFile(office.stateFile, 'utf8')).toContain('"status":"approved"')

  await call('recommend_team', { members, reasoning: '' })
  // A yes that picks nobody counts as a no here. With a kickoff plan it's still a yes, as the next
  // test shows.
  decide({ selected: [] })
  expect(heard(shop)).toBe(`The user declined proposal ${latest().id} (the recommended team).`)
})

// Cards of those who weren't picked stay on the board without an assignee. With picks [1] Chef's
// card has none and Baker's goes to `baker`; with no picks the sprint is still made, and the
// update names no hires.
test.each([
  [[1], [undefined, 'baker'], /and added Baker \(id `baker`\)\. They're on your team/],
  [[], [undefined, undefined], /^\[Team update\] The user approved proposal \w+\.$/],
])('a kickoff with the picks %o makes its sprint', async (selected, assignees, update) => {
  const shop = await open({ isNew: true })
  const members = [person('Chef'), person('Baker')]
  const plan = { goal: 'Open', cards: members.map(({ name }) => ({ title: name, assignee: name })) }
  shop.office.createProposal({ kind: 'roster', fromId: 'lead', agent: person('Chef'), members, plan })
  shop.decide({ selected })
  expect(shop.latest()).toMatchObject({ status: 'approved', sprintId: shop.office.sprints[0]?.id })
  expect(shop.office.board.list.map(({ assignee }) => assignee)).toEqual(assignees)
  expect(heard(shop)).toMatch(update)
})

test('whoever was added meanwhile isn’t hired again, and gets the cards that a kickoff has for them', async () => {
  const { office, latest, decide } = await open({ isNew: true })
  const members = [person('Chef'), person('Baker')]
  const plan = { goal: 'Open', cards: members.map(({ name }) => ({ title: name, assignee: name })) }
  const proposed = { kind: 'roster', fromId: 'lead', agent: person('Chef'), members } as const
  office.createProposal(proposed)
  office.createProposal({ ...proposed, plan })
  // Both join outside the proposals: their files are written first, then the office takes them in
  // by the ids that writeHire returned.
  const added = members.map(member => office.writeHire(member))
  office.takeInChoice(added)
  expect(office.state.proposals.map(({ status }) => status)).toEqual(['superseded', 'proposed'])
  // Nobody is left to hire, but the plan still counts: its cards name people, and these now lead
  // to the ids of those already there.
  decide()
  expect(latest()).toMatchObject({ status: 'approved', createdIds: [] })
  expect(office.board.list.map(({ assignee }) => assignee)).toEqual(added)
})

test('a sub-lead gets its people, and the brief as the person left it', async () => {
  const { office, call, latest, decide, queueOf } = await open()
  await call('propose_team', { lead: person('Chef'), members: [person('Baker')], brief: 'Open on Monday.' })
  // The owner's wording replaces the manager's before the yes, and the spaces around it are
  // trimmed.
  office.act({ type: 'proposal_brief', proposalId: latest().id, brief: ' Open on Friday. ' })
  decide()
  expect(office.mustGet('baker').config.reportsTo).toBe('chef')
  expect(queueOf('chef')).toEqual([expect.stringContaining('Your brief:\n\nOpen on Friday.\n\n')])
  // Chef has a brief to begin with and isn't held back, while Baker is.
  expect(['chef', 'baker'].map(id => office.startHolds(office.mustGet(id)))).toEqual([false, true])
})

test('hires get first names of their own, and nothing of one who was let go', async () => {
  const { office, call, latest, decide } = await open()
  office.act({ type: 'set_permission_mode', agentId: 'maya', mode: 'acceptEdits' })
  // Maya is let go by deleting her file and reading the roster again. What the office kept under
  // her id, such as acceptEdits, must not pass to someone new.
  rmSync(office.mustGet('maya').config.file)
  office.setTeam(office.loadRoster())
  // These are names of jobs, so the hires are given first names. The area is matched without
  // regard to case and spaces.
  const members = [
    person('Content writer', { area: ' SALES ', leadsTeam: true, scope: 'Prices.' }),
    person('Data analyst'),
  ]
  expect(await call('recommend_team', { members, reasoning: '' })).toMatch(/^Recommended Maya, Priya /)
  decide({ modes: { 0: 'bypassPermissions' } })
  // The name Maya is free again, but the id `maya` isn't reused. That keeps the old permission
  // mode away from the new hire.
  expect(latest().createdIds).toEqual(['maya-2', 'priya'])
  const { config, info } = office.mustGet('maya-2')
  expect([config.permissionMode, info.permissionMode, info.start?.preparing]).toEqual([
    undefined,
    undefined,
    true,
  ])
  expect(config.prompt).toContain("You don't touch: Prices. If a job")
  expect(office.leadOfArea('sales')?.info.id).toBe('maya-2')
})

test('a yes to a hire or a template puts nothing in force that another’s file newly allows', async () => {
  inAdvancedView()
  const { office, call, decide } = await open()
  const modeOf = (id: string) => office.mustGet(id).config.permissionMode
  // The file changes on disk without the owner having agreed to the wider mode. Hiring Chef makes
  // the office take in files again, and that must not bring Theo's mode into force; only the mode
  // picked for Chef counts.
  await writeFile(
    office.mustGet('theo').config.file,
    '---\nname: Theo\npermissionMode: bypassPermissions\n---\n',
  )
  await call('propose_specialist', person('Chef'))
  decide({ modes: { 0: 'auto' } })
  office.act({ type: 'apply_template', id: 'code' })
  expect(['theo', 'chef', 'tester'].map(modeOf)).toEqual([undefined, 'auto', undefined])
})

test('nobody joins on a branch without the team, where they would take the place of the lead', async () => {
  const shop = await open()
  const { office, call, decide, notesOf } = shop
  const team = [...office.agents.keys()]
  const repository = join(office.folder, '.git')
  mkdirSync(repository)
  // A .git folder with just a HEAD is enough for the office to keep a copy of the team.
  await writeFile(join(repository, 'HEAD'), 'ref: refs/heads/old\n')
  await call('propose_specialist', person('Chef'))
  // The copy has to exist before the agents folder goes, since the test is about a team known from
  // elsewhere but missing here.
  await vi.waitFor(() => expect(existsSync(office.teamCopy())).toBe(true))
  rmSync(join(office.dataDir, 'agents'), { recursive: true })
  // The failure is logged as an error. This silences that one call, so that a second error would
  // still be seen.
  vi.spyOn(console, 'error').mockImplementationOnce(() => undefined)
  decide()
  office.takeInChoice() // As when another AI service is connected.
  expect(notesOf('lead').at(-1)).toMatch(/^Couldn't add them: Your team's files aren't in this folder now/)
  // The office keeps the lead and the team it had, and the proposal stays open to be tried again.
  expect([office.leadId, [...office.agents.keys()], office.openProposals()]).toMatchObject([
    'lead',
    team,
    [{}],
  ])

  // Without git nothing else can have the others' files.
  rmSync(repository, { recursive: true })
  decide()
  // The files of the whole team are back beside the new one, so Chef doesn't end up alone and thus
  // as the lead.
  expect(files(shop)).toEqual([...team, 'chef'].toSorted())
  expect(office.leadId).toBe('lead')
})

test('a setup ends the drafts before it, and a team that it brings isn’t set up a second time', async () => {
  const shop = await open({ isNew: true })
  const { office, call, latest, decide } = shop
  const setup = (...names: readonly string[]) =>
    call('propose_setup', { areas: names.map(name => ({ name, covers: '' })), reasoning: '' })
  // Suggests Bar with a first hire before any setup exists. This suggestion has to outlive the
  // setup that's approved below.
  await call('suggest_team', { name: 'bar', covers: '', why: '', firstHire: hire('Omar') })
  const proposalId = latest().id
  await setup('Kitchen', 'Shop')
  // The second setup replaces the first, so the yes sets up Kitchen and Bar, not Shop.
  await setup('Kitchen', 'Bar')
  decide()
  expect(shop.openNotices()).toEqual([`proposal:${proposalId}`])
  await vi.waitFor(() => expect(shop.queueOf('lead').join()).toContain('[Plan the week]'))
  // Bar exists by now, so this yes adds no second one. It hires Omar and makes him the lead of the
  // Bar that's there.
  decide({ proposalId })
  expect(office.state.areas).toMatchObject([{ id: 'kitchen' }, { id: 'bar', leadId: 'omar' }])
})

test('whoever joins by one proposal isn’t offered by another any more', async () => {
  const shop = await open()
  const { office, call, decide } = shop
  // This card stays undecided throughout the test. It changes only through who joins by the
  // setups.
  await call('recommend_team', { members: [person('Omar'), person('Lena')], reasoning: '' })
  const join = async (name: string): Promise<void> => {
    const areas = [
      { name: 'Sales', covers: '' },
      { name: 'Bar', covers: '', hire: hire(name) },
    ]
    await call('propose_setup', { areas, reasoning: '' })
    // Answers the setup just proposed, as that's the newest, and not the recommendation.
    decide()
  }
  await join('Omar')
  // The card's own `agent` moves on to Lena too, since Omar was the first member. Once she joins
  // as well, nobody is left and the card closes.
  expect(office.openProposals()).toMatchObject([{ agent: { name: 'Lena' }, members: [{ name: 'Lena' }] }])
  await join('Lena')
  expect([office.openProposals(), shop.openNotices()]).toEqual([[], []])
})

test('a yes or no to one of several leaves the others to be decided on', async () => {
  const shop = await open()
  const { office, call, latest, decide } = shop
  await call('recommend_team', {
    members: ['Omar', 'Lena', 'Priya'].map(name => person(name)),
    reasoning: '',
  })
  const { id: proposalId } = latest()
  const waiting = () => office.openProposals().flatMap(({ members }) => members.map(({ name }) => name))
  // Members are decided on by name. The second click finds no Omar on the card any more and must
  // not fall on Lena, who is now the first.
  for (const member of ['Omar', 'Omar']) decide({ proposalId, member }) // a double click
  expect([waiting(), shop.openNotices()]).toEqual([['Lena', 'Priya'], [`proposal:${proposalId}`]])
  expect(heard(shop)).toMatch(/and added Omar /)
  // A no takes just this one person off the card, and the manager is told of it by name.
  decide({ proposalId, member: 'Lena', approve: false })
  expect([waiting(), heard(shop)]).toEqual([
    ['Priya'],
    `The user declined adding Lena (proposal ${proposalId}).`,
  ])
  decide({ proposalId, member: 'Priya' })
  expect([waiting(), shop.openNotices()]).toEqual([[], []])
  expect(files(shop)).toEqual(expect.arrayContaining(['omar', 'priya']))
  expect(files(shop)).not.toContain('lena')
})

test('an approval that fails halfway changes nothing, and can be tried again', async () => {
  const shop = await open()
  const { office, call, latest, decide } = shop
  const areas = [
    { name: 'Kitchen', covers: '', hire: hire('Omar') },
    { name: 'Bar', covers: '', hire: hire('Lena') },
  ]
  await call('propose_setup', { areas, reasoning: '' })
  const [before, teams] = [files(shop), office.state.areas]
  // Bound before the spy replaces the method, so the first hire is really written.
  const write = office.writeHire.bind(office)
  vi.spyOn(console, 'error').mockImplementationOnce(() => undefined)
  vi.spyOn(office, 'writeHire')
    .mockImplementationOnce(write)
    .mockImplementationOnce(() => {
      throw new Error('The disk is full.')
    })
  decide()
  expect([files(shop), office.state.areas]).toEqual([before, teams])
  expect(shop.notesOf('lead').at(-1)).toBe("Couldn't add them: The disk is full.")
  expect(shop.openNotices()).toEqual([`proposal:${latest().id}`])
  decide()
  expect(latest().createdIds).toEqual(['omar', 'lena'])
})

test('a setup without hires has the manager welcome the owner and plan for itself', async () => {
  const shop = await open({ isNew: true })
  const { office, call, latest, decide } = shop
  // The spaces around the name and the blank item are dropped, so the area is saved without any
  // items.
  const areas = [
    { name: ' Kitchen ', covers: 'Food', items: [' '], hire: hire('Omar') },
    { name: 'Bar', covers: 'Drinks' },
  ]
  // The areas given directly count as the first option, labelled Suggested, which makes two with
  // Other.
  expect(await call('propose_setup', { areas, options: [{ label: 'Other', areas }], reasoning: '' })).toMatch(
    /: Kitchen, Bar, with Omar to hire\. Offered 2 setups/,
  )
  expect(latest().options?.[0]?.label).toBe('Suggested')
  // The option -1 takes the areas without their hires, so Omar doesn't join and the manager covers
  // both areas.
  decide({ option: -1 })
  expect(office.state.areas[0]).toEqual({ id: 'kitchen', name: 'Kitchen', covers: 'Food' })
  expect(heard(shop)).toContain('areas Kitchen, Bar; no hires, you handle')
  expect(office.state.welcome?.text).toMatch(/^I set up two teams\. Until/)
  await vi.waitFor(() => expect(shop.queueOf('lead').join()).toContain('- lead: you, covering Bar (Drinks)'))
  // There's nobody called Sam, so the row falls to the lead, while its team is still found as
  // `bar`.
  await call('propose_week', { rows: [{ hire: 'Sam', team: 'bar', title: 'List', brief: 'Drinks.' }] })
  expect(office.state.week?.rows).toMatchObject([{ hireId: 'lead', areaId: 'bar', quick: true }])
})

test('a later setup moves whom it names, and hires nobody a second time', async () => {
  const { office, call, decide } = await open()
  // The routine belongs to Maya in Sales, and has to follow her to Events.
  office.addRoutine('sales', { title: 'Post', brief: '', hireId: 'maya', every: 'day' })
  // The same name as someone on the team, with another role. She's moved and not hired again, and
  // her own instructions stay, as the last check shows.
  const maya = { ...hire('Maya'), role: 'Writer' }
  const areas = [
    { name: 'Finance', covers: '' },
    { name: 'Events', covers: '', hire: maya },
  ]
  expect(await call('propose_setup', { areas, reasoning: '' })).toMatch(
    /: Sales, and leave Theo without one\./,
  )
  decide()
  expect(office.areaById('events')?.routines).toMatchObject([{ title: 'Post' }])
  // The area is found although it's written as a phrase, with an article and the word team.
  const member = person('Omar', { area: 'the Events team' })
  await call('recommend_team', { members: [member], reasoning: '' })
  decide()
  expect(office.hiresNow().map(({ info }) => [info.name, info.area])).toEqual([
    ['Maya', 'events'],
    ['Theo', 'sales'],
    ['Omar', 'events'],
  ])
  expect(office.mustGet('maya').config.prompt).toContain('Write well.')
})

test('a suggested team is put off by Not now, and takes nothing from the others when it is set up', async () => {
  const shop = await open()
  const { office, call, decide } = shop
  const suggest = (name: string, more = {}) => call('suggest_team', { name, covers: '', why: '', ...more })
  expect(await suggest('sales')).toMatch(/^✗ There's already a sales team/)
  await suggest('Marketing team')
  decide({ approve: false })
  // The earlier no was to "Marketing team". The name is compared without case or the word team, so
  // this counts as the same suggestion.
  expect(await suggest('marketing')).toMatch(/^✗ The owner said Not now/)
  await suggest('Research')
  // Scout becomes Priya, and the proposal below keeps that name taken while it waits.
  const scout = office.firstNamed({ name: 'Scout', role: '', instructions: '' })
  office.createProposal({ kind: 'specialist', fromId: 'lead', agent: scout, members: [] })
  // The name is also a property that every plain JavaScript object inherits, so a careless lookup
  // would find a team that isn't there. Theo is on the team and Priya is promised, so the first
  // hire becomes Jonah.
  await suggest('constructor', { firstHire: hire('Theo') })
  expect([scout.name, shop.openNotices().length]).toEqual(['Priya', 2])

  // Gives Sales a lesson, a routine and a lead, all of which have to be the same after the other
  // team is set up.
  office.addLessonAt('team', 'Be brief.', '', { areaId: 'sales' })
  office.addRoutine('sales', { title: 'Post', brief: '', hireId: 'maya', every: 'day' })
  office.act({ type: 'area_lead', agentId: 'theo' })
  const sales = office.areaById('sales')
  decide()
  expect(office.areaById('sales')).toEqual(sales)
  expect(shop.notesOf('lead').at(-1)).toBe('Set up the constructor team, and added Jonah.')
  expect(office.leadOfArea('constructor')?.info.name).toBe('Jonah')
})

test('the sidebar asks for one recommendation at a time, and so does the chat, which shows it', async () => {
  const { office, queueOf } = await openBusiness({ held: true, isNew: true })
  // Asks twice without waiting in between, so the second request comes while the first is under
  // way.
  const askTwice = (sidebar: boolean) =>
    Promise.all([1, 2].map(() => office.askForRecommendations('lead', { sidebar })))
  await askTwice(false)
  // It may wait for a plan, and the chat says so.
  office.addMessage('lead', { kind: 'note', text: 'This waits.' })
  await askTwice(false)
  // A request from the sidebar is counted apart from one in the chat. It's queued beside it, with
  // a shorter answer asked for, and adds no message to the chat.
  await askTwice(true)
  expect(queueOf('lead')).toEqual([
    expect.stringMatching(/a few lines\.$/),
    expect.stringMatching(/one short line\.$/),
  ])
  expect(office.chatOf('lead').list).toMatchObject([
    { text: 'Explore this folder and recommend a team.' },
    { text: 'This waits.' },
  ])

  // What was stopped can be asked for again.
  office.halt('lead')
  // Halting also empties the queue, so the one entry found below is the new request.
  await vi.waitFor(() => expect(office.mustGet('lead').running).toBe(false))
  await askTwice(false)
  expect(queueOf('lead')).toHaveLength(1)
})

test('a hire whose file a branch lacks first does what it was told, and comes back as it was', async () => {
  inAdvancedView()
  const { office, queueOf } = await openBusiness({ held: true })
  const { file } = office.mustGet('theo').config
  const text = '---\nname: Theo\narea: sales\nhiredAt: 2\npermissionMode: auto\n---\n'
  await writeFile(file, text)
  // Takes in the file as the owner's own choice, which puts its mode `auto` in force.
  office.takeInChoice(['theo'])
  office.act({ type: 'area_lead', agentId: 'theo' })
  office.act({ type: 'send', agentId: 'theo', text: 'Find a café.' })

  rmSync(file)
  // Theo's file is gone, but a message still waits for him, so he stays until his queue is empty.
  // Then Maya leads Sales in his place.
  office.takeInTeam()
  expect(queueOf('theo')).toEqual(['Find a café.'])
  office.dropQueue(office.mustGet('theo'))
  await vi.waitFor(() => expect(office.agents.has('theo')).toBe(false))
  expect(office.leadOfArea('sales')?.info.id).toBe('maya')

  // The very text that was agreed to before returns, so his mode counts again without another yes,
  // and he leads Sales again.
  await writeFile(file, text)
  office.takeInTeam()
  expect(office.mustGet('theo').config.permissionMode).toBe('auto')
  expect(office.leadOfArea('sales')?.info.id).toBe('theo')
})
