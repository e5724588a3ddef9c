/*
 * Checks what is put around a prompt before an agent hears it: facts, team, notes, settings and
 * earlier talk. `withContext` builds the text from what the session hasn't heard yet, and
 * `noteTold` records it as heard by that session, so a text that is built but not recorded comes
 * again. The first test goes all the way through a scripted model. The next three call the two
 * methods directly with made-up session ids, and the last looks at the team list by itself.
 */
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import { setContextStore, writeProfile, writeWorkspaceFacts } from '../../../src/main/files/profile'
import type { LiveAgent, QueueItem } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import { atEnd } from '../../kit/cleanup'
import { scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

/** What the person said of themselves, and what all projects know. */
async function knownFacts(): Promise<void> {
  // The store has to be set before the two writes, so that they land in the temporary folder.
  setContextStore(await temporaryFolder())
  writeProfile({ role: 'Baker' })
  writeWorkspaceFacts('Two shops.')
}

/** The headings of what an agent hears, in order; the prompt is a line of its own. */
const headings = (text: unknown): readonly string[] =>
  String(text)
    .split('\n')
    .filter(line => /^(\[[A-Z]|\(|Hi|Private)/.test(line))
    .map(line => line.replace(/^(\[[\w ]+).*/, '$1'))

test('a session hears of each thing once, and a command stands alone', async () => {
  await knownFacts()
  const model = await scriptedModel()
  const { office } = await openOffice(
    await temporaryProject({ files: { '.claude/commands/greet.md': 'Greet the guest: $ARGUMENTS.' } }),
  )
  office.trustFolder(true)
  const lead = office.mustGet('lead')
  const say = async (text: string): Promise<string> => {
    model.replies('Fine.')
    office.act({ type: 'send', agentId: 'lead', text })
    // The lead must be idle with nothing queued before the last request is read; otherwise it
    // could still be the one of an earlier text.
    await vi.waitFor(() => expect(lead).toMatchObject({ running: false, queue: [] }))
    return model.requests.at(-1)?.text ?? ''
  }
  office.note('lead', 'The menu was declined.')
  office.note('lead', 'The sign was approved.')

  // The command comes first, and everything after it is still news.
  expect(await say('/greet Ann')).toMatch(/\nGreet the guest: Ann\.$/)
  expect(headings(await say('Hi'))).toEqual([
    '[Context',
    '[Current team',
    '(Nobody yet.)',
    '(The menu was declined.)',
    '(The sign was approved.)',
    'Hi',
    '[Project settings',
  ])
  expect(await say('Hi again')).toBe('Hi again')

  office.setSettings({ ...office.settings, instructions: 'Prices are in euros.' })
  expect(await say('Hi there')).toMatch(/^\[Updated instructions from the app\..*euros\..*\n\nHi there$/s)
  // Changed instructions travel with the message, as seen above, while the system prompt stays the
  // one that the session began with. Comparing sets shows that no later request differs from the
  // first.
  const [first, ...later] = model.requests.map(({ system }) => system)
  expect(new Set(later)).toEqual(new Set([first]))

  // Only a summary is left of what it was told.
  office.act({ type: 'send', agentId: 'lead', text: '/compact' })
  await vi.waitFor(() => expect(lead).toMatchObject({ running: false, queue: [] }))
  // The facts, the team and the project settings come again after the summary, but the two notes
  // don't: they were news, and were told.
  expect(headings(await say('Hi'))).toEqual([
    '[Context',
    '[Current team',
    '(Nobody yet.)',
    'Hi',
    '[Project settings',
  ])
})

type Opened = { readonly office: Office; readonly lead: LiveAgent }

/** An office without a model, whose lead has a session of its own and one in the checkout of a card. */
async function withSessions(): Promise<Opened> {
  await knownFacts()
  const { office } = await openOffice(await temporaryProject())
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, sessionId: 'own' }
  // Gives the lead a second session, `checkout`, beside `own`. An item for the task `task` belongs
  // to this card through the lookup below, and so is measured against what `checkout` has heard.
  office.state.worktrees.set('card', {
    path: '/checkout',
    branch: 'b',
    base: 'main',
    sessions: { lead: 'checkout' },
    setup: '',
  })
  office.worktreeCardFor = taskId => (taskId === 'task' ? 'card' : undefined)
  return { office, lead }
}

/** Tells a session, unless it never begins, and gives what it heard. */
const tell = ({ office, lead }: Opened, item: Partial<QueueItem>, session?: string): readonly string[] => {
  // Building the text changes nothing about what counts as told, so leaving out `session` stands
  // for a turn that failed to start.
  const heard = headings(office.withContext(lead, { prompt: 'Hi', source: 'user', ...item }))
  if (session) office.noteTold(lead, session)
  return heard
}

/**
 * What a session without any history hears when there is no news. Notes and earlier talk come
 * right before the prompt, which is why the tests insert at index 3.
 */
const ALL = ['[Context', '[Current team', '(Nobody yet.)', 'Hi', '[Project settings']

test('what one session was told, another still has to hear', async () => {
  const opened = await withSessions()
  const { office, lead } = opened
  office.note('lead', 'News.')
  const news = ALL.toSpliced(3, 0, '(News.)')
  // A turn that couldn't start has told nobody.
  expect(tell(opened, {})).toEqual(news)
  expect(tell(opened, {}, 'own')).toEqual(news)
  expect(tell(opened, {}, 'own')).toEqual(['Hi'])
  // The facts and the team are kept per session, so `checkout` hears them anew. The note is not:
  // it was used up when `own` heard it.
  expect(tell(opened, { source: 'task', taskId: 'task' }, 'checkout')).toEqual(ALL)
  expect(tell(opened, { source: 'task', taskId: 'task' }, 'checkout')).toEqual(['Hi'])

  // A side question has a session that nobody goes on with.
  office.note('lead', 'More news.')
  // With `keepSession` on the running turn, recording for `side` must leave the lead's own record
  // alone.
  lead.turn = {
    id: 't',
    cwd: '',
    startedAt: 1,
    runtime: 'claude',
    files: new Map(),
    calls: new Map(),
    allowedCalls: new Set(),
    keepSession: true,
  }
  expect(tell(opened, { source: 'system', fresh: true, keepSession: true }, 'side')).toEqual([
    '[Current team',
    '(Nobody yet.)',
    '(More news.)',
    'Hi',
    '[Project settings',
  ])
  lead.turn = undefined
  // The note that the side question heard is still news here, while the team and the settings are
  // not repeated.
  expect(tell(opened, {}, 'own')).toEqual(['(More news.)', 'Hi'])
  // A new session knows nothing but its instructions.
  office.setSettings({ ...office.settings, instructions: 'Prices are in euros.' })
  expect(tell(opened, { fresh: true }, 'own')).toEqual(ALL)
  expect(tell(opened, {}, 'own')).toEqual(['Hi'])
  // This session began before the change, so it needs the new instructions in a message. The fresh
  // one above got them with its system prompt and hears no update.
  expect(tell(opened, { source: 'task', taskId: 'task' }, 'checkout')).toEqual([
    '[Updated instructions from the app',
    'Hi',
  ])
})

test('a session hears what was said last without it', async () => {
  const opened = await withSessions()
  const { office, lead } = opened
  tell(opened, {}, 'own')
  office.addMessage('lead', { kind: 'user', text: 'The door is green.' })
  office.addMessage('lead', { kind: 'assistant', text: 'Noted.' })
  // Both messages were said while `own` was the last session told, so it knows them already.
  expect(tell(opened, {}, 'own')).toEqual(['Hi'])
  // Another plan takes over until this one is back.
  expect(tell(opened, { fresh: true }, 'other')).toEqual(ALL.toSpliced(3, 0, '[Earlier in this chat'))
  // `other` was told in between, so `own` has to catch up on the chat, once.
  expect(tell(opened, {}, 'own')).toEqual(['[Earlier in this chat', 'Hi'])
  expect(tell(opened, {}, 'own')).toEqual(['Hi'])
  // Ann is a teammate, so even a fresh session gets no earlier talk when she is the one writing.
  expect(tell(opened, { fresh: true, driver: 'Ann' })).not.toContain('[Earlier in this chat')

  // What it says at work doesn't take the place of what the person told it.
  const told = () => office.withContext(lead, { prompt: 'Hi', source: 'user', fresh: true })
  const talk = 'another session]\n\nUser: The door is green.\n\nYou: Noted.\n\n'
  expect(told()).toContain(`${talk}Hi`)
  // One second ahead, so that the run begins after the talk above. Of its 13 steps the first drops
  // out and the text goes on with step 2, leaving room for twelve, 2 to 13. The talk is not
  // counted among them, or it would have been pushed out.
  const runStart = Date.now() + 1000
  for (let step = 1; step <= 13; step++)
    office.addMessage('lead', { kind: 'assistant', text: `Step ${step}.`, runStart })
  expect(told()).toContain(`${talk}You: Step 2.`)
})

test('a teammate never hears what the person told their agents', async () => {
  const opened = await withSessions()
  const { office, lead } = opened
  const heard = (item: Partial<QueueItem>): string => {
    const text = office.withContext(lead, { prompt: 'Hi', source: 'user', ...item })
    office.noteTold(lead, 'own')
    return typeof text === 'string' ? text : ''
  }
  expect(heard({})).toMatch(/Role: Baker.*Two shops/s)
  // Without the role this is a different context from the one told before, so it is told again,
  // starting with the shared facts.
  expect(heard({ driver: 'Ann' })).toMatch(/^\[Context\]\nWorkspace facts.*Two shops/s)
  expect(heard({ source: 'system' })).toBe('Hi')
  expect(heard({ driver: 'Ann' })).toBe('Hi')
  // The comparison is with the context told last, not with all that were ever told. Ann's came
  // last, so the person's own is repeated although the session heard it at the start; the system
  // turn between changed nothing.
  expect(heard({})).toContain('Role: Baker')
})

test('the lead hears who is on the team, in the words of the view', async () => {
  // `rest` needs its own line break at the end, because the closing dashes follow it directly.
  const agent = (name: string, rest = ''): string => `---\nname: ${name}\nrole: Cook\n${rest}---\n`
  const { office } = await openOffice(
    await temporaryProject({
      files: {
        '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\n',
        '.halvo/agents/maya.md': agent('Maya', 'area: kitchen\n'),
        '.halvo/agents/cook.md': agent('Cook', 'lead: true\n'),
        '.halvo/agents/ida.md': agent('Ida', 'reportsTo: cook\n'),
      },
    }),
  )
  office.state.areas = [{ id: 'kitchen', name: 'Kitchen', covers: 'Food.' }]
  const teamOf = (id: string): string => office.currentTeam(office.mustGet(id))
  // Ida is missing because she reports to `cook`, whose list below has her. The simple view adds
  // Maya's area and leaves out the role of `cook`; the developer view does the reverse.
  expect(teamOf('lead')).toBe(
    '[Current team]\n- `cook`: Cook (sub-lead with their own team)\n- `maya`: Maya, Cook (Kitchen team lead)',
  )
  expect(teamOf('cook')).toBe('[Current team]\n- `ida`: Ida, Cook')
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  expect(teamOf('lead')).toBe(
    '[Current team]\n- `cook`: Cook, Cook (sub-lead with their own team)\n- `maya`: Maya, Cook',
  )
})
