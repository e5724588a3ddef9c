/*
 * Lends agents of one person to another over a running team server, and checks what the driver
 * sees, what gets run, and what ends it. Each computer loads the app's modules afresh, so several
 * live in one process with state of their own. The driver can be a bare client that collects
 * events from the grant's channel and folds them into a view, while lines go the other way as rows
 * in drive_inputs. Ana, Ben, their team and the project row are made once for the whole run, so a
 * test that ends Ben's membership puts it back.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, it, vi } from 'vitest'
import type { OfficeEvent, WindowEvent } from '../../../src/shared/channels/officeEvents'
import type { DriveEvent, DriveGrant } from '../../../src/shared/server/teamServer'
import { applyDriveEvent, UNKNOWN } from '../../../src/window/server/codrive/driven'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { hold, scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { TEAM_FILES } from '../../kit/team'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'
import { wireTo } from '../../kit/wire'

/** Real turns, and computers that stand by for a while. */

let keyring: Record<string, string>
let ana: Person
let ben: Person
let team: string
/**
 * The id of the project's row on the server. Each computer has its own folder for the project, and
 * this id is what makes them one shared project.
 */
let remoteId: string

beforeAll(async () => {
  if (hasKeyring) keyring = await startKeyring()
  const { env } = await teamServer()
  ;[ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  team = await newTeam(ana, ben)
  const made = ana.db.from('projects').insert({ name: 'Menu', team_id: team }).select().single()
  remoteId = done(await made).id
  // Without a keyring the variable is still undefined, and spreading that adds nothing.
  setEnvironment({ ...env, ...keyring })
})

/** One more computer, of Ana unless said otherwise, signed in and with the shared project open. */
const computer = async (person = ana) => {
  // Drops the loaded modules, so that the imports below give this computer its own app state,
  // offices and sign-in. Computers made earlier keep the copies they hold. With imports at the top
  // of the file, two computers would share one state.
  vi.resetModules()
  const { setUserDataFolder } = await import('../../../src/shell/folders')
  // Set on the fresh copy of the module, which the modules imported below share, and before the
  // sign-in. Each computer so has a user data folder of its own.
  setUserDataFolder(await temporaryFolder())
  const codrive = await import('../../../src/main/server/codrive')
  const { sendDriveInput } = await import('../../../src/main/server/codriveRooms')
  const noteRooms = await import('../../../src/main/server/noteRooms')
  const { unshareProject } = await import('../../../src/main/server/teamSync')
  const { app, offices } = await import('../../../src/main/app/state')
  const { signIn, signOut } = await import('../../../src/main/server/signIn')
  // What the main process sends to its window, one array of arguments for each call, such as
  // ['drive:grants', []].
  const told: unknown[][] = []
  app.win = { send: (...sent: unknown[]) => void told.push(sent) } as never
  const project = {
    ...(await temporaryProject({ files: TEAM_FILES })),
    id: 'project',
    name: 'Menu',
    share: { teamId: team, remoteId, teamName: 'Harbour Bakery' },
  }
  app.projects = [project]
  // The same id, 'project', stands in the project, in offices and here. The office's events reach
  // co-drive under it.
  const emit = (event: OfficeEvent): void => codrive.forwardOfficeEvent('project', event as WindowEvent)
  const { office } = await openOffice(project, { emit })
  offices.set('project', office)
  await signIn(person.email, person.password)
  codrive.startCodrive()
  atEnd(codrive.stopCodrive)
  return { ...codrive, ...noteRooms, unshareProject, sendDriveInput, office, project, signOut, told }
}

/** Ben at the wheel, with nothing but the server's own client. */
const drive = async ({ id }: DriveGrant) => {
  const events: DriveEvent[] = []
  const { data } = await ben.db.auth.getSession()
  // The channel is private, so the client needs Ben's token before it subscribes.
  await ben.db.realtime.setAuth(data.session?.access_token)
  const room = ben.db.channel(`drive:${id}`, { config: { private: true } })
  const hello = (): void => void room.send({ type: 'broadcast', event: 'hello', payload: {} })
  room.on('broadcast', { event: 'event' }, ({ payload }) => void events.push(payload))
  // A hello that went out before the channel is joined wouldn't count as a message on it, so the
  // first one waits for SUBSCRIBED.
  room.subscribe(status => status === 'SUBSCRIBED' && hello())
  atEnd(() => ben.db.removeChannel(room))
  return {
    events,
    hello,
    // Folds all collected events anew on each call, starting from UNKNOWN. Once a test has emptied
    // the events, only a new snapshot can bring the agent and the chat back.
    seen: () => events.reduce(applyDriveEvent, UNKNOWN),
    say: async (body: string) =>
      done(await ben.db.from('drive_inputs').insert({ grant_id: id, body }).select()),
  }
}

it.runIf(hasKeyring)('streams a hire to the teammate who drives it, until access is revoked', async () => {
  const model = await scriptedModel()
  const here = await computer()
  const lent = await here.grant(here.project, ben.id, 'ada', 30)
  expect(lent).toMatchObject({
    projectName: 'Menu',
    fromName: 'Ana',
    toName: 'Ben',
    agentId: 'ada',
    mine: true,
  })
  const { events, seen, say } = await drive(lent)
  // The snapshot shows that the owner's computer has joined before the first line is sent.
  await expect.poll(seen).toMatchObject({ agent: { name: 'Ada' }, messages: [] })

  model.on(/Write a menu/, 'Soup, then cake.')
  await say('Write a menu')
  const chat = [{ text: '[Ben, co-driving] Write a menu' }, { text: 'Soup, then cake.' }]
  await expect.poll(() => seen().messages).toMatchObject(chat)
  expect(model.requests).toHaveLength(1)

  // The turn under way ends with the access that it was asked by.
  const { id: short } = await here.grant(here.project, ben.id, 'ben', 30)
  // Only the id is read from the grant, so the other fields may stay those of the first one.
  const other = await drive({ ...lent, id: short })
  await expect.poll(other.seen).toMatchObject({ agent: { name: 'Ben' } })
  // The model's answer is held back. Once it is reached the turn is surely under way, so the
  // revocation meets a running turn and not one that is already over.
  const held = hold()
  model.on(/Write a book/, held)
  await other.say('Write a book')
  await held.reached
  await here.revoke(short)
  const end = { kind: 'note', text: "Stopped: Ben's access has ended." }
  await expect.poll(() => here.office.chatOf('ben').list.at(-1)).toMatchObject(end)

  // A line that waits for its turn doesn't run any more. Before the first turn has ended, it would go into that.
  await expect.poll(() => here.office.idle()).toBe(true)
  // A held office leaves the line in the agent's queue, where the test can watch what each
  // revocation does to it.
  here.office.held = true
  await say('And a wine list')
  await expect.poll(() => here.office.mustGet('ada').queue.length).toBe(1)
  // Ben now has two grants for the same agent. Ending the first leaves his line in the queue,
  // because the second still covers it, and ending the second empties the queue.
  const { id: longer } = await here.grant(here.project, ben.id, 'ada', 60)
  await here.revoke(lent.id)
  expect(here.office.mustGet('ada').queue).toHaveLength(1)
  await here.revoke(longer)
  expect(here.office.mustGet('ada').queue).toEqual([])
  await expect.poll(() => events.at(-1)).toEqual({ type: 'ended', reason: 'Access revoked.' })
  expect(here.listGrants()).toEqual([])

  // Were it shared again, Ben would still have her. Ana's other computer ends nothing here.
  const { id } = await here.grant(here.project, ben.id, 'ada', 30)
  const { sql } = await teamServer()
  // Asks the database itself, so that the answer doesn't depend on what either computer believes.
  const live = () => sql('select id from drive_grants where id = $1 and revoked_at is null', id)
  const there = await computer()
  await expect.poll(there.listGrants).toMatchObject([{ id }])
  await there.unshareProject('project')
  // There is no event to wait for when nothing should happen. The pause gives a wrong revocation
  // time to reach the server before the row is read.
  await wait(500)
  expect(await live()).toEqual([{ id }])
  await here.unshareProject('project')
  await expect.poll(live).toEqual([])
})

it.runIf(hasKeyring)(
  'runs a line on the computer that lent the agent, and on another only once that is gone',
  async () => {
    const model = await scriptedModel()
    model.on(/./, 'Done.')
    // Made one after the other, since each one resets the modules. The second lends the agent, so
    // being first to start can't be what decides who runs a line.
    const computers = [await computer(), await computer()] as const
    const [, lender] = computers
    const lent = await lender.grant(lender.project, ben.id, 'ada', 30)
    const { events, say } = await drive(lent)
    // A line that is run adds two messages, the line and its answer. Two lines on the lender
    // therefore give [0, 4], and a third on the other computer gives [2, 4].
    const chats = () => computers.map(({ office }) => office.chatOf('ada').list.length)
    // The other computer has to know of the grant first. Otherwise it would leave the lines alone
    // merely because it hadn't heard of it.
    await expect.poll(() => computers[0].listGrants()).toHaveLength(1)
    await expect.poll(() => events.length).toBeGreaterThan(0)
    await say('First')
    await expect.poll(chats).toEqual([0, 2])
    await say('Second')
    await expect.poll(chats).toEqual([0, 4])

    lender.stopCodrive()
    await expect.poll(() => events.at(-1)).toEqual({ type: 'ended', reason: 'Signed out.' })
    // The other computer takes over with a snapshot of its own chat, which is still empty, because
    // chats aren't carried from one computer to another.
    await expect.poll(() => events.at(-1)).toMatchObject({ type: 'snapshot', messages: [] })
    await say('Third')
    await expect.poll(chats).toEqual([2, 4])
  },
)

it.runIf(hasKeyring)('shows a driver that agent’s chat and nothing private', async () => {
  const { grant, project, office } = await computer()
  // Keeps the agents from starting turns, so that the chat holds just what the test puts there.
  office.held = true
  // Whatever must not reach the driver has the word "dog" in it, here and below, so that one
  // search through the events can find a leak.
  const offer = { kind: 'profile_offer', field: 'facts', value: 'Has a dog' } as const
  const call = { kind: 'tool', name: 'other', toolUseId: '1', input: 'Has a dog' } as const
  office.addMessage('lead', offer)
  office.addMessage('lead', { kind: 'card', cardId: 'dog' })
  office.addMessage('lead', { ...call, summary: 'Bark' })
  const command = 'cd /home/dog && TOKEN=dog curl -H "key: dog" https://dog@a.example | tee menu.md'
  office.addMessage('lead', { ...call, name: 'Bash', input: command, summary: command })
  office.addMessage('lead', { ...call, name: 'Read', summary: '/home/dog/menu.md' })
  office.addMessage('lead', { ...call, name: 'WebFetch', summary: 'https://a.example?token=dog' })
  const photo = { name: 'cake.png', path: '/home/dog/cake.png', mime: 'image/png', size: 1 }
  office.addMessage('lead', { kind: 'user', text: 'Look', attachments: [photo] })
  // How the four tool calls arrive: a plain summary as it is, a command as the names of its
  // programs, a path as its last part, and an address without the value in its query. The offer
  // and the card don't arrive at all, so seven messages become five.
  const lines = ['Bark', 'cd, curl, tee', 'menu.md', 'https://a.example?token=…']
  const said = [...lines.map(summary => ({ summary })), { text: 'Look' }]
  // The empty agent id stands for the lead, as the snapshot's agent shows.
  const { events, hello, seen } = await drive(await grant(project, ben.id, '', 30))
  await expect.poll(seen).toMatchObject({ agent: { id: 'lead' }, messages: said, writing: '' })

  const { id, at } = office.addMessage('lead', offer)
  // Changing a message that was held back must not bring it to the driver either.
  office.changeMessage('lead', { ...offer, id, at, resolved: 'saved' })
  office.addMessage('lead', { ...call, summary: 'profile_suggest' })
  office.addMessage('ada', { kind: 'note', text: "The dog's name" })
  // Text that another agent is writing must stay out, while the lead's two pieces join to "So be
  // it".
  office.emit({ type: 'delta', agentId: 'ada', text: 'A dog?' })
  office.emit({ type: 'delta', agentId: 'lead', text: 'So' })
  office.emit({ type: 'delta', agentId: 'lead', text: ' be it' })
  await expect.poll(seen).toMatchObject({ messages: said, writing: 'So be it' })
  // With the events gone, the view starts from UNKNOWN. The chat and the half-written text must
  // both come from the snapshot that answers the hello.
  events.length = 0
  hello()
  await expect.poll(seen).toMatchObject({ messages: said, writing: 'So be it' })

  office.emit({ type: 'delta_clear', agentId: 'lead' })
  const note = { kind: 'note', text: 'Now' } as const
  // The argument is evaluated first: it adds the note, and its id then goes into the change. The
  // driver ends up with one message, "Then", and not with two.
  office.changeMessage('lead', { ...office.addMessage('lead', note), ...note, text: 'Then' })
  await expect.poll(seen).toMatchObject({ messages: [...said, { text: 'Then' }], writing: '' })
  expect(JSON.stringify(events)).not.toMatch(/dog|costUsd/)

  office.clear('lead')
  await expect.poll(seen).toMatchObject({ messages: [] })
  // The last message has 4,000 characters and all 300 together have about 1.09 million. A snapshot
  // within the limit checked below must leave some out, and the newest has to be among those that
  // stay.
  for (let sent = 0; sent < 300; sent += 1)
    office.addMessage('lead', { kind: 'assistant', text: `${sent} `.repeat(1000) })
  events.length = 0
  hello()
  await expect.poll(() => seen().messages.at(-1)).toMatchObject({ text: '299 '.repeat(1000) })
  expect(Math.max(...events.map(event => JSON.stringify(event).length))).toBeLessThan(250_000)
})

it.runIf(hasKeyring)('ends with the time, the agent and the sign-in', async () => {
  const { grant, project, office, signOut, listGrants, told, stopCodrive } = await computer()
  office.held = true
  // The row is inserted directly so that it ends after eight seconds, as grant counts in minutes.
  const expires_at = new Date(Date.now() + 8000).toISOString()
  const short = { project_id: remoteId, granted_to: ben.id, agent_id: 'ben', expires_at }
  const timed = await drive(done(await ana.db.from('drive_grants').insert(short).select().single()))
  await expect.poll(timed.seen).toMatchObject({ agent: { id: 'ben' } })
  const [ada, lead] = [
    await drive(await grant(project, ben.id, 'ada', 30)),
    await drive(await grant(project, ben.id, '', 60 * 24 * 30)),
  ]
  await expect.poll(() => timed.events.at(-1)).toEqual({ type: 'ended', reason: "Time's up." })

  const roster = [...office.agents.values()].map(({ config }) => config)
  // The grant outlasts the agent's absence: the driver hears that it ended, and gets a snapshot
  // again on the same channel once she is back.
  office.setTeam(roster.filter(({ id }) => id !== 'ada'))
  await expect.poll(() => ada.events.at(-1)).toEqual({ type: 'ended', reason: 'Access ended.' })
  office.setTeam(roster)
  await expect.poll(() => ada.events.at(-1)).toMatchObject({ type: 'snapshot', agent: { id: 'ada' } })
  expect(lead.events.map(({ type }) => type)).not.toContain('ended')

  stopCodrive()
  await signOut()
  for (const { events } of [ada, lead]) {
    await expect.poll(() => events.at(-1)).toEqual({ type: 'ended', reason: 'Signed out.' })
  }
  expect(listGrants()).toEqual([])
  expect(told.at(-1)).toEqual(['drive:grants', []])
})

it.runIf(hasKeyring)('goes on without the server, and ends for whoever leaves the team', async () => {
  const wire = await wireTo((await teamServer()).url)
  // Comes before the computer is made, so that its traffic goes through the wire and can be cut.
  // Ben's client was made earlier and doesn't depend on it.
  setEnvironment({ TEAM_SERVER_URL: wire.url })
  const { grant, project, office, startCodrive, listGrants } = await computer()
  office.held = true
  const lent = await grant(project, ben.id, 'ada', 30)
  const { events, seen } = await drive(lent)
  await expect.poll(seen).toMatchObject({ agent: { id: 'ada' } })

  const log = vi.spyOn(console, 'error').mockReturnValue()
  wire.set('cut')
  // Starting again while the wire is cut brings a refresh that fails. The grant must stay listed,
  // since a server out of reach doesn't mean that access has ended.
  startCodrive()
  await expect.poll(() => log.mock.calls.flat().join()).toContain("Couldn't refresh")
  log.mockRestore()
  expect(listGrants()).toContainEqual(lent)
  wire.set('up')
  // No hello is sent after this, so the snapshot has to come from the owner's computer as it finds
  // the server again.
  events.length = 0
  await expect.poll(seen).toMatchObject({ agent: { id: 'ada' } })

  const his = await computer(ben)
  expect(await his.enterNoteRoom('project', 'menu')).toMatchObject({ name: 'Ben' })
  const { sql } = await teamServer()
  await sql('delete from team_members where user_id = $1', ben.id)
  // Ben and the team serve the later tests too, so he has to be a member again.
  atEnd(() => sql('insert into team_members (team_id, user_id) values ($1, $2)', team, ben.id))
  await expect.poll(() => events.at(-1)).toEqual({ type: 'ended', reason: 'Access ended.' })
  expect(listGrants()).toEqual([])
  // A note that he has open is his alone from now on, and he hears why.
  const why = expect.stringContaining("You aren't in Harbour Bakery")
  const out = ['notes:collab-room', 'project', 'menu', false, why]
  await expect.poll(() => his.told).toContainEqual(out)
})

it.runIf(hasKeyring)('tells the driver of a line that nobody takes, and never runs it', async () => {
  const there = await computer(ben)
  const expires_at = new Date(Date.now() + 600_000).toISOString()
  const lent = { project_id: remoteId, granted_to: ben.id, agent_id: 'ada', expires_at }
  const { id } = done(await ana.db.from('drive_grants').insert(lent).select().single())
  there.join(id)
  // The grant is valid, but no computer of Ana's is there to take the line.
  await expect(there.sendDriveInput(id, 'Too early')).rejects.toThrow('Nobody took your message.')

  const { office } = await computer()
  office.held = true
  const snapshot = ['drive:event', id, expect.objectContaining({ type: 'snapshot' })]
  await expect.poll(() => there.told).toContainEqual(snapshot)
  // The owner's computer slept meanwhile.
  const { sql } = await teamServer()
  // Dated seven seconds back, like a line whose sender has stopped waiting. The chat must then
  // hold "Now" alone, as the array match also compares the length.
  await sql(
    "insert into drive_inputs (grant_id, body, created_at) values ($1, 'Given up', now() - interval '7 s')",
    id,
  )
  await there.sendDriveInput(id, 'Now')
  await expect.poll(() => office.chatOf('ada').list).toMatchObject([{ text: '[Ben, co-driving] Now' }])
  const revoked_at = new Date().toISOString()
  // Written straight to the row, so the refusal can't come from anything that the owner's computer
  // did through revoke.
  done(await ana.db.from('drive_grants').update({ revoked_at }).eq('id', id).select())
  await expect(there.sendDriveInput(id, 'Too late')).rejects.toThrow('Your access has ended.')
})

it.runIf(hasKeyring)(
  'refuses to lend what is not shared, to nobody else, for no time, and against the rules',
  async () => {
    const { grant, project, office } = await computer()
    // The same project without its share, so nothing but the sharing differs from a grant that
    // works.
    const { share: _, ...own } = project
    await expect(grant(own, ben.id, 'ada', 30)).rejects.toThrow('Share the project with your team first.')
    await expect(grant(project, ana.id, 'ada', 30)).rejects.toThrow('Choose a teammate.')
    await expect(grant(project, crypto.randomUUID(), 'ada', 30)).rejects.toThrow('have to be in the project')
    // NaN is neither above nor below any bound, so a plain comparison with zero can miss it. 1e300
    // is positive, yet far beyond the last moment that a Date can hold.
    for (const minutes of [0, -5, Number.NaN, 1e300]) {
      await expect(grant(project, ben.id, 'ada', minutes)).rejects.toThrow('Choose how many minutes')
    }
    // Only allowCodrive stands in the way here: the same grant without these rules goes through in
    // the other tests.
    office.setWorkspaceRules({
      teamId: 'team',
      denyRules: [],
      maxPermissionMode: 'acceptEdits',
      allowedModels: [],
      requireChecks: false,
      allowCodrive: false,
    })
    await expect(grant(project, ben.id, 'ada', 30)).rejects.toThrow("Your team's rules don't allow co-drive.")
  },
)
