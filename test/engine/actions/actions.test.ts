/*
 * Sends actions through office.act, as the interface would, and checks what becomes of them in the
 * chat, the saved state, the emitted events and the log. Each test opens an office of its own on a
 * temporary project. Where only the routing of an action matters, methods of the office are spied
 * on or replaced; elsewhere the real ones run and the state is read back. Tests about restarts
 * reopen the same project and go on with the office that comes back, not the first one.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import { readProfile, setContextStore } from '../../../src/main/files/profile'
import { logFailedAction } from '../../../src/main/office/actions/act'
import type { Office } from '../../../src/main/office/office'
import { ADVANCED_ONLY_NOTICE } from '../../../src/shared/app/view'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import type { ChatMessage } from '../../../src/shared/chat/chat'
import type { AutopilotRun } from '../../../src/shared/planning/autopilot'
import type { InboxItem } from '../../../src/shared/tasks/tasks'
import { atEnd } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'

const open = async (): Promise<Office> => (await openOffice(await temporaryProject())).office

const notes = (office: Office): readonly string[] =>
  office.chatOf('lead').list.flatMap(message => (message.kind === 'note' ? message.text : []))

// The first three are names that every plain object inherits, so a handler looked up by type
// without an own-property check would find something for them. "fly" is simply unknown.
test.each(['constructor', '__proto__', 'toString', 'fly'])(
  'an action of the type "%s" does nothing',
  async type => {
    const office = await open()
    // The way through JSON yields an untyped value, which lets a type that OfficeAction does not
    // know past the compiler.
    const action: OfficeAction = JSON.parse(JSON.stringify({ type, agentId: 'lead' }))
    expect(() => office.act(action)).not.toThrow()
  },
)

// The same action type can fall on both sides, depending on its argument: landing a card by merge
// is allowed, by pull request or discard it is not.
test.each<[OfficeAction, 'refused' | 'done']>([
  [{ type: 'set_model', agentId: 'lead' }, 'refused'],
  [{ type: 'set_permission_mode', agentId: 'lead', mode: 'bypassPermissions' }, 'refused'],
  [{ type: 'set_permission_mode', agentId: 'lead', mode: 'acceptEdits' }, 'done'],
  [{ type: 'card_land', id: 'c1', how: 'pr' }, 'refused'],
  [{ type: 'card_land', id: 'c1', how: 'discard' }, 'refused'],
  [{ type: 'card_land', id: 'c1', how: 'merge' }, 'done'],
])('in the Focused view, %o is %s', async (action, outcome) => {
  const office = await open()
  // These spies still call the real methods. Their calls are added up, so a row need not say which
  // of the three its action ends in.
  const carriedOut = [
    vi.spyOn(office, 'setModel'),
    vi.spyOn(office, 'landCard'),
    vi.spyOn(office, 'releasePermissions'),
  ]
  const count = (): number => carriedOut.reduce((sum, { mock }) => sum + mock.calls.length, 0)
  office.act(action)
  expect(count()).toBe(outcome === 'done' ? 1 : 0)
  expect(notes(office)).toEqual(outcome === 'done' ? [] : [ADVANCED_ONLY_NOTICE])
  // In the developer view every row goes through. A refused action therefore goes from 0 calls to
  // 1, and an allowed one from 1 to 2.
  setAppView('developer')
  // The view is set outside the office, so it has to be put back or later tests would run in the
  // developer view.
  atEnd(() => setAppView('simple'))
  office.act(action)
  expect(count()).toBe(outcome === 'done' ? 2 : 1)
})

test('what fails is logged, in the background too, without what people wrote', async () => {
  const office = await open()
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const gone = new Error('The disk is gone.')
  vi.spyOn(office, 'checkCard').mockRejectedValue(gone)
  office.act({ type: 'card_checks', id: 'c1' })
  // act has returned before the rejected check is handled, so the log entry has to be waited for.
  await vi.waitFor(() =>
    expect(log).toHaveBeenLastCalledWith('Action failed', 'card_checks', { id: 'c1' }, gone),
  )
  logFailedAction({ type: 'card_save', card: { id: 'c1', title: 'Secret', noteIds: [] } }, gone)
  // Of the card only its id is logged. The title is text that a person wrote and must stay out of
  // the log.
  expect(log).toHaveBeenLastCalledWith('Action failed', 'card_save', { card: 'c1' }, gone)
  logFailedAction({ type: 'cards_bundle', cardIds: ['c1'] }, gone)
  expect(log).toHaveBeenLastCalledWith('Action failed', 'cards_bundle', { cardIds: ['c1'] }, gone)
})

test('the manager looks back when it is asked how the team is doing', async () => {
  const office = await open()
  // sendUserMessage is replaced, so nothing reaches a model, while maybeLookBack is only watched.
  const [lookBack, send] = [
    vi.spyOn(office, 'maybeLookBack'),
    vi.spyOn(office, 'sendUserMessage').mockReturnValue(),
  ]
  vi.spyOn(office, 'drives').mockReturnValue(true)
  // rest is spread last, so a call can override the agent as well as add uploads.
  const say = (text: string, rest: object = {}): void =>
    office.act({ type: 'send', agentId: 'lead', text, ...rest })
  // The spaces around the question are trimmed before it is matched and stored. It is answered
  // with a note instead of being sent on to the manager.
  say(" How's my team doing? ")
  expect(office.chatOf('lead').list).toMatchObject([
    { kind: 'user', text: "How's my team doing?" },
    { kind: 'note', text: "Lead is writing a short look-back. It'll be under Ready to read." },
  ])
  expect(send).not.toHaveBeenCalled()

  // Blank text is dropped. The next three are sent as ordinary messages, because one has an
  // upload, one goes to another agent and one is worded differently. That makes 3 sends and still
  // a single look-back.
  say(' ')
  say('How is the team doing?', { uploads: [{ name: 'a', mime: '', data: '' }] })
  say('How is the team doing?', { agentId: 'it' })
  say('How is the team doing today?')
  expect(lookBack).toHaveBeenCalledOnce()
  expect(send).toHaveBeenCalledTimes(3)
})

test('older messages come a page at a time, with their tasks', async () => {
  const opened = await openOffice(await temporaryProject())
  opened.office.state.tasks.put({
    id: 't1',
    agentId: 'lead',
    title: 'Old',
    brief: '',
    status: 'done',
    createdAt: 1,
    updatedAt: 1,
  })
  // With 501 messages, one more than the 500 that are loaded on reopening, exactly "first" is left
  // for an older page.
  opened.office.log.write('lead', [
    { id: 'first', at: 1, kind: 'task', taskId: 't1' },
    ...Array.from({ length: 500 }, (_, at): ChatMessage => ({ id: `m${at}`, at, kind: 'note', text: '' })),
  ])
  opened.office.persist()
  const { office, events } = await opened.reopen()
  // Events from opening the office are skipped, so that only those of the two requests are
  // compared.
  const begun = events.length
  office.act({ type: 'load_older', agentId: 'lead' })
  office.act({ type: 'load_older', agentId: 'lead' })
  // The task comes before the message that refers to it. The second request adds no event, since
  // the first already said that there is no more.
  expect(events.slice(begun)).toMatchObject([
    { type: 'task', task: { id: 't1' } },
    { type: 'messages_older', agentId: 'lead', messages: [{ id: 'first' }], more: false },
  ])
  expect(office.chatOf('lead').list.slice(0, 2)).toMatchObject([{ id: 'first' }, { id: 'm0' }])
})

test('somebody who was let go keeps their name and their chat, also over a restart', async () => {
  const team = await openTeam()
  const { office } = team
  const { file } = office.mustGet('ada').config
  // The text is kept so that the same file can be put back at the end.
  const text = await readFile(file, 'utf8')
  office.addMessage('ada', { kind: 'assistant', text: 'Rye sells best.' })
  await rm(file)
  office.takeInChoice()
  const again = await team.reopen()
  const [ada] = again.office.snapshot().former ?? []
  expect(ada).toMatchObject({ id: 'ada', name: 'Ada', role: 'Writer', hasLeft: true })
  // The chat of a former colleague is not part of the snapshot and comes only on request, through
  // load_older below.
  expect(again.office.snapshot().messages.ada).toBeUndefined()
  again.office.act({ type: 'load_older', agentId: 'ada' })
  expect(again.events.at(-1)).toMatchObject({ messages: [{ text: 'Rye sells best.' }], more: false })

  // Once the file is back, Ada belongs to the team again and is no longer listed as former.
  await writeFile(file, text)
  again.office.takeInChoice()
  expect(again.office.snapshot().former).toEqual([])
})

test('what the person decides in a chat counts once', async () => {
  // Saved facts go to a temporary folder, so this test starts from an empty profile and leaves no
  // other one changed.
  setContextStore(await temporaryFolder())
  const office = await open()
  const offer = office.addMessage('lead', { kind: 'profile_offer', field: 'facts', value: 'Has a dog' })
  const edit = office.addMessage('lead', { kind: 'card', cardId: 'c1', changes: { title: 'New' } })
  // The second round decides the opposite on the same two messages. The first decision has to
  // stand: "saved" and "applied", with the fact stored once.
  for (const save of [true, false]) {
    office.act({ type: 'profile_offer_decide', agentId: 'lead', messageId: offer.id, save })
    const outcome = save ? 'applied' : 'dismissed'
    office.act({ type: 'card_changes_resolve', agentId: 'lead', messageId: edit.id, outcome })
  }
  expect(office.chatOf('lead').list).toMatchObject([{ resolved: 'saved' }, { resolved: 'applied' }])
  expect(readProfile().facts).toEqual(['Has a dog'])
})

test('the inbox is cleared of what went well', async () => {
  const office = await open()
  const item = (id: string, ok: boolean): InboxItem => ({
    id,
    ok,
    at: 1,
    taskId: id,
    title: id,
    agentId: 'lead',
    summary: '',
  })
  office.state.taskInbox = [item('a', true), item('b', false), item('c', false)]
  // Without an id only the items that went well are removed. With an id, as below, that one item
  // goes even though it failed.
  office.act({ type: 'inbox_dismiss' })
  expect(office.state.taskInbox.map(({ id }) => id)).toEqual(['b', 'c'])
  office.act({ type: 'inbox_dismiss', id: 'b' })
  expect(office.state.taskInbox.map(({ id }) => id)).toEqual(['c'])
})

const MERGE = { keepId: 'c1', dropId: 'c2', reason: '', by: 'code' } as const

/**
 * A run that waits for approval. Each row below overrides some of its fields to put it into
 * another status.
 */
const PLAN: AutopilotRun = {
  status: 'awaiting',
  plan: [{ cardId: 'c1', sprintId: 's1', tag: 'auto' }],
  sprints: [{ id: 's1', goal: '', estimateUsd: 1, budgetUsd: 5, selected: true, cardIds: ['c1'] }],
  merges: [{ ...MERGE, selected: false }],
  bundles: [{ id: 'b1', cardIds: ['c1'] }],
  budgetUsd: 5,
}

// Each row gives the action, how the run differs from PLAN and which fields the action changes. An
// empty last object means that the action is ignored in that status. A cap, for example, may still
// change while the run is going but not once it is finished, and -1 is raised to 0.
test.each<[OfficeAction, Partial<AutopilotRun>, Partial<AutopilotRun>]>([
  [{ type: 'autopilot_cap', usd: -1 }, {}, { budgetUsd: 0, capEdited: true }],
  [{ type: 'autopilot_cap' }, { status: 'running' }, { budgetUsd: undefined, capEdited: true }],
  [{ type: 'autopilot_cap', usd: 9 }, { status: 'finished' }, {}],
  [{ type: 'autopilot_discard' }, {}, { status: 'idle', plan: [], sprints: undefined, budgetUsd: undefined }],
  [{ type: 'autopilot_discard' }, { status: 'running' }, {}],
  [{ type: 'autopilot_merge', dropId: 'c2', selected: true }, {}, { merges: [MERGE], bundles: [] }],
  [{ type: 'autopilot_merge', dropId: 'c2', selected: true }, { status: 'paused' }, {}],
  [
    { type: 'autopilot_split', bundleId: 'b1' },
    {},
    { bundles: [{ id: 'b1', cardIds: ['c1'], split: true }] },
  ],
  [{ type: 'autopilot_checkpoints', mode: 'card' }, {}, { checkpointMode: 'card' }],
  [{ type: 'autopilot_checkpoints', mode: 'card' }, { status: 'idle' }, {}],
  [{ type: 'autopilot_stop' }, {}, { status: 'idle' }],
  [{ type: 'autopilot_stop' }, { status: 'finished' }, {}],
])('%o on a run that is %o', async (action, run, changed) => {
  const office = await open()
  office.state.autopilot = { ...PLAN, ...run }
  office.act(action)
  const expected = { ...PLAN, ...run, ...changed }
  // Only the fields named in the expectation are read back, so a run may hold others without
  // failing the row.
  const fields = Object.keys(expected).map(name => [name, Reflect.get(office.state.autopilot, name)])
  expect(Object.fromEntries(fields)).toEqual(expected)
})

test('Autopilot decides for the person only where their team allows it', async () => {
  const office = await open()
  office.setWorkspaceRules({
    teamId: 'team',
    denyRules: [],
    maxPermissionMode: 'bypassPermissions',
    allowedModels: [],
    requireChecks: false,
    allowCodrive: false,
    autopilotAskOnly: true,
  })
  office.act({ type: 'autopilot_needs', mode: 'decide' })
  // The refusal leaves the setting untouched rather than storing another value. Once the rules are
  // lifted, the same action takes effect.
  expect(office.settings.autopilotNeeds).toBeUndefined()
  office.setWorkspaceRules(undefined)
  office.act({ type: 'autopilot_needs', mode: 'decide' })
  expect(office.settings.autopilotNeeds).toBe('decide')
})

test('another hire leads its team', async () => {
  const files = Object.fromEntries(
    ['Maya', 'Omar'].map(name => [`.halvo/agents/${name}.md`, `---\nname: ${name}\narea: kitchen\n---\n`]),
  )
  const { office } = await openOffice(await temporaryProject({ files }))
  office.state.areas = [{ id: 'kitchen', name: 'Kitchen', covers: '' }]
  const { rosterVersion } = office
  // Three requests raise the roster version by one only: the second names the hire who already
  // leads, and the third somebody who is not in the kitchen.
  office.act({ type: 'area_lead', agentId: 'Omar' })
  office.act({ type: 'area_lead', agentId: 'Omar' })
  office.act({ type: 'area_lead', agentId: 'lead' })
  expect(office.state.areas).toMatchObject([{ leadId: 'Omar' }])
  expect(office.rosterVersion).toBe(rosterVersion + 1)

  office.act({ type: 'create_reviewer' })
  // Asking again must not get in the way of the reviewer who is already there.
  office.act({ type: 'create_reviewer' })
  expect(office.mustGet('reviewer').info.name).toBe('Reviewer')
})
