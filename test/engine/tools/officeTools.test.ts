/** The tools by which leads run their teams, called as another program would. */
import { beforeEach, expect, test } from 'vitest'
import { setContextStore, writeProfile } from '../../../src/main/files/profile'
import { openTeam, type Team } from '../../kit/team'

/**
 * A complete brief. `propose` spreads its own argument after this, so a case can replace one part,
 * such as the files, and keep the rest.
 */
const BRIEF = {
  problem: 'Guests find no lunch menu.',
  solution: 'Write the lunch menu.',
  doneWhen: 'It is up.',
  files: ['menu.md'],
  scope: 'project',
}

/**
 * Two levels of leads: Cleo leads a team of her own and Dan reports to her. The lead can therefore
 * give work to Cleo but not to Dan, though both are in the same project.
 */
const files = {
  '.halvo/agents/cleo.md': '---\nname: Cleo\nlead: true\n---\n',
  '.halvo/agents/dan.md': '---\nname: Dan\nreportsTo: cleo\n---\n',
}

let team: Team
let lead: Awaited<ReturnType<Team['toolsOf']>>
beforeEach(async () => {
  team = await openTeam({ held: true, files })
  // `writeProfile` takes no folder, so the store is pointed at this team's own user data before a
  // test writes a profile.
  setContextStore(team.userData)
  lead = await team.toolsOf('lead', 'office')
  await team.beginTurn('lead')
})

const propose = (more: object = {}): Promise<string> =>
  lead.call('propose_task', { agent: 'ada', title: 'Lunch menu', ...BRIEF, ...more })
/**
 * The newest message in the lead's chat, which is where `show_card` leaves what it shows.
 */
const shown = (): unknown => team.office.chatOf('lead').list.at(-1)

test('a proposal is for the lead’s own team, and for work that isn’t open already', async () => {
  const { office } = team
  team.start('prices', { assignee: 'ben' })
  expect(await propose({ agent: 'dan' })).toBe(
    '✗ No one with id "dan" on your team. Your team: ada, ben, cleo.',
  )
  expect(await propose({ after: ['none'] })).toBe('✗ No task or card none.')
  // Half an emoji in an answer would spoil the agent's whole chat.
  expect(await propose({ after: ['\uD83C'] })).toBe('✗ No task or card \uFFFD.')
  expect(await propose({ cardId: 'prices' })).toMatch(/^✗ No unplanned card prices\./)
  // The refusals above left nothing behind: the one task is that of “prices”.
  expect(office.state.tasks.size).toBe(1)

  // The same work is named twice, by its task and by its card, and is kept once, as the card. The
  // size `small` is stored as the difficulty `light`, and `sensitive: false` as no mark at all.
  expect(
    await propose({ after: [team.taskOf('prices').id, 'prices'], size: 'small', sensitive: false }),
  ).toMatch(
    /^Proposed task \w+ for Ada\. It's waiting for the user's approval in the app\. It starts once “prices” is done\. Don't/,
  )
  expect(office.state.tasks.list.at(-1)).toMatchObject({
    after: ['prices'],
    difficulty: 'light',
    sensitive: undefined,
  })
  expect(await propose()).toMatch(/^Not proposed: this follows up on draft task/)
  expect(await propose({ newTask: true, files: ['./src/**'] })).toContain('Its files are only folders')

  team.put('idea')
  team.set({ autoApproveTasks: true })
  expect(await propose({ cardId: 'idea' })).not.toContain('waiting for the user')
  await team.taskIs('idea', 'queued')
})

test('a lead sees its own tasks and team, and a team’s lead reports to the one above', async () => {
  const cleo = await team.toolsOf('cleo', 'office')
  await team.beginTurn('cleo')
  await propose()
  await cleo.call('propose_task', { agent: 'dan', title: 'Poster', ...BRIEF, newTask: true })
  team.put('call', { assignee: 'me' })
  // The match compares the length of the lists too, so Cleo's “Poster” would show up here if the
  // lead saw it. In the team below, Dan likewise appears inside Cleo's entry and has none of his
  // own.
  expect(JSON.parse(await lead.call('list_tasks'))).toMatchObject({
    tasks: [{ title: 'Lunch menu', status: 'proposed' }],
    peoplesCards: [{ card: 'call', person: 'the user', column: 'todo' }],
  })
  expect(JSON.parse(await lead.call('list_team'))).toMatchObject({
    team: [{ id: 'ada', status: 'idle' }, { id: 'ben' }, { id: 'cleo', subLead: true, team: ['dan'] }],
    people: ['me (the user)'],
  })
  // Nobody stands above this lead, so there is no one to report to.
  expect(await lead.call('report_to_lead', { summary: 'All done.' })).toMatch(/^✗/)
  expect(await cleo.call('report_to_lead', { summary: 'All done.', final: true })).toBe('Sent.')
  expect(team.queueOf('lead')).toEqual(['[Final report from Cleo, your sub-lead]\n\nAll done.'])
})

test('a follow-up that a stopped turn never read comes with the task’s next one', async () => {
  const { office } = team
  await team.work('c')
  const ada = office.mustGet('ada')
  const { id: taskId } = team.taskOf('c')
  expect(await lead.call('message_task', { taskId, text: 'In blue.' })).toMatch(/^Sent to Ada in the turn/)
  // The turn's input is closed before the agent has taken the message from it. “Sent” was true
  // when it was said, so the text must move to the task's `unheard` or it would be lost.
  if (ada.turn?.input) await office.closeTurn(ada, ada.turn, ada.turn.input)
  expect(team.taskOf('c').unheard).toEqual([expect.stringContaining('In blue.')])
})

test('facts reach every agent, and the person is asked once about their profile', async () => {
  const { office } = team
  expect(await lead.call('facts_write', { layer: 'workspace', body: '- Blue' })).toMatch(
    /^✗ This project keeps/,
  )
  await lead.call('facts_write', { layer: 'project', body: ' - We cook vegan. ' })
  expect(office.contextOf(office.mustGet('ada'), 'me')).toContain('- We cook vegan.')

  // What the person wants to be known for good was never shown to the lead.
  office.saveProjectFacts('- We cook vegan.\n- Which oven? → The old one')
  const rewrite = (body: string): Promise<string> => lead.call('facts_write', { layer: 'project', body })
  // The refusal hands over the line that the lead hadn't seen. Now that it has been shown, the
  // very same call goes through two lines below, and dropping the line is the lead's choice.
  expect(await rewrite('- We bake.')).toMatch(/^✗ Not saved yet: [^]*\n- Which oven\? → The old one$/)
  expect(office.projectFacts()).toContain('We cook vegan.')
  expect(await rewrite('- We bake.')).toBe('Project facts saved.')
  // The text is 11 characters long, so 300 of them make 3300, and trimming the last space leaves
  // 3299.
  expect(await rewrite('- We bake. '.repeat(300))).toContain('told the first 3000 characters of these 3299')

  writeProfile({ role: 'Baker', preferences: ['Short answers'] })
  const suggest = (field: string, value: string): Promise<string> =>
    lead.call('profile_suggest', { field, value })
  // Outer spaces and capitals don't make a value new, so the person isn't asked about it.
  expect(await suggest('preferences', ' short ANSWERS ')).toBe("It's already in their profile.")
  expect(await suggest('role', 'baker')).toBe("It's already in their profile.")
  await suggest('facts', ' Lives in Lyon ')
  expect(office.chatOf('lead').list).toMatchObject([{ kind: 'profile_offer', value: 'Lives in Lyon' }])
  // The stored fact grows long while the offer is open, so accepting “Lives in Lyon” takes the
  // profile over what can be passed on. The lead's chat then gets a note about it.
  writeProfile({ facts: ['x'.repeat(2000)] })
  const messageId = office.chatOf('lead').list[0]?.id ?? ''
  office.act({ type: 'profile_offer_decide', agentId: 'lead', messageId, save: true })
  expect(team.notesOf('lead')).toEqual([expect.stringContaining('too long to be passed on whole')])
})

test('a card or a draft is shown with only what would change', async () => {
  const show = (id: string, changes?: object): Promise<string> => lead.call('show_card', { id, changes })
  const draft = team.office.createTask({ agentId: 'ada', title: 'Menu', brief: 'Write it.' })
  // A draft's title can't be changed this way. The next call gives the title that the draft has
  // already, which is no change, so it is let through and `doneWhen` remains.
  expect(await show(draft.id, { title: 'Card' })).toMatch(/^✗ .* For title, use message_task\.$/)
  await show(draft.id, { title: 'Menu', doneWhen: 'It is up.' })
  expect(shown()).toMatchObject({ kind: 'card', cardId: draft.id, changes: { doneWhen: 'It is up.' } })
  team.start('c')
  expect(await show(team.taskOf('c').id, { title: 'c', column: 'doing' })).toBe('Showing “c” in the chat.')
  expect(shown()).not.toHaveProperty('changes')
})

test('an edit of a finished card fixes its record or is offered as new work, and never approves it', async () => {
  const { office } = team
  team.start('c', { doneWhen: 'The old menu is up', sensitive: true })
  office.updateTask(team.taskOf('c'), { status: 'done', result: 'The menu is up.' })
  // Stands in for the question to the model about what kind of edit this is, and always answers
  // “record”.
  office.editAsk = async () => '{"verdict": "record", "why": "Stale"}'
  const edit = (changes: object): Promise<string> => lead.call('show_card', { id: 'c', changes })
  // The two changes part ways: the new `doneWhen` is saved at once with a work note, while the
  // move to Done is merely shown as an offer and the card stays in Review.
  expect(await edit({ doneWhen: 'The menu is up', column: 'done' })).toContain('as a record fix (Stale)')
  expect(team.cardOf('c')).toMatchObject({
    doneWhen: 'The menu is up',
    column: 'review',
    workNotes: [{ by: 'lead' }],
  })
  expect(shown()).toMatchObject({ changes: { column: 'done' } })

  // `editAsk` still says “record”, yet these edits come back as new work: the card keeps its text,
  // and the wish is held in `revision`.
  for (const dish of ['fish', 'soup'])
    expect(await edit({ doneWhen: `The menu has ${dish}` })).toContain('is new work')
  expect(team.cardOf('c')).toMatchObject({
    doneWhen: 'The menu is up',
    revision: { after: { doneWhen: 'The menu has soup' } },
  })
  // Each value is wrapped in a list so that an offer still open stays visible as undefined. The
  // offer for soup dismisses the one for fish.
  const offers = office
    .chatOf('lead')
    .list.flatMap(each => (each.kind === 'card' && each.revision ? [each.resolved] : []))
  expect(offers).toEqual(['dismissed', undefined])
})
