/** Cards that several people's computers start: one runs each, and the others leave it to that one. */
import { beforeAll, expect, it, vi } from 'vitest'
import type { LiveSync } from '../../../src/main/server/liveSync'
import { needsYouItems } from '../../../src/shared/focused/needs/list'
import { WORK_ELSEWHERE } from '../../../src/shared/landing/texts'
import { canStart } from '../../../src/shared/tasks/startable'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { fullCard, holdTurns, type Planned, THREE_HIRES } from '../../kit/heldTurns'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { takeOwnComputer } from '../../kit/ownComputer'
import { temporaryProject } from '../../kit/project'
import { done, newPerson, newTeam, type Person, type TeamServer, teamServer } from '../../kit/teamServer'
import { wireTo } from '../../kit/wire'

let server: TeamServer

beforeAll(async () => {
  // Without a keyring the tests below are skipped by `runIf`, so no server is started for them and
  // `server` stays unset.
  if (!hasKeyring) return
  server = await teamServer()
  setEnvironment({ ...server.env, ...(await startKeyring()) })
  await scriptedModel()
})

/** Someone's computer with the team's project, whose agents' turns last until the test ends them. */
const computerOf = async (person: Person, remoteId: string) => {
  const wire = await wireTo(server.url)
  // Set before the two modules below are loaded, which is why they are imported here and not at
  // the top. Each computer reaches the server through a wire of its own, so a test can cut one off
  // while the other stays connected.
  setEnvironment({ TEAM_SERVER_URL: wire.url })
  await takeOwnComputer(person)
  const { db } = await import('../../../src/main/server/client')
  const { startSync } = await import('../../../src/main/server/liveSync')
  atEnd(async () => (await db()).removeAllChannels())
  const project = await temporaryProject({ files: THREE_HIRES, git: false })
  const team = holdTurns(await openOffice(project, { isShared: () => true }))
  team.set({ isolation: 'shared' })
  team.office.teamAnswerMs = 60_000 // A busy computer mustn't have both begin.
  // Starts a sync and hands it to the office. A test may call it again later, which then stands
  // for an app that was started anew with the same board.
  const follow = async () => team.office.setSync(await startSync(remoteId, team.office.syncTarget()))
  await follow()
  /** Has the project make up now for what failed. */
  const catchUp = (): Promise<void> => (team.office.sync as LiveSync).catchUp()
  /** It hears of no change any more, but may ask. */
  const deafen = async () => (await db()).removeAllChannels()
  return { ...team, wire, follow, catchUp, deafen, remoteId }
}

const twoComputers = async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const row = { team_id: await newTeam(ana, ben), name: 'Bakery' }
  const { id: remoteId }: { id: string } = done(await ana.db.from('projects').insert(row).select().single())
  // The second computer is set up after the first is ready, since `computerOf` changes the
  // environment of the whole process. Side by side, one could load its client with the address of
  // the other's wire.
  const [hers, his] = [await computerOf(ana, remoteId), await computerOf(ben, remoteId)]
  const members = [ana, ben].map(({ id }, at) => ({ userId: id, name: at ? 'Ben' : 'Ana' }))
  for (const { office } of [hers, his]) office.setTeamMembers(members)
  return { hers, his, remoteId, ana, ben }
}

type Computer = Awaited<ReturnType<typeof computerOf>>

const startOf = (id: string) => ({ type: 'card_move', id, column: 'doing' }) as const

/** Puts a card on the first one's board, and waits until the other has it. */
const share = async (from: Computer, to: Computer, id: string, assignee: string): Promise<void> => {
  from.office.saveCard(fullCard(id, { assignee }))
  await expect.poll(() => to.office.board.get(id)).toBeDefined()
}

/** The card runs on the first one's computer, and shows there on the other's. */
const runsOnlyAt = async (runner: Computer, other: Computer, id: string): Promise<void> => {
  // The other computer may have begun before it heard that it lost, so its giving way is waited
  // for. The runner is checked without waiting, since its run must not have stopped meanwhile.
  // Last, the other's card has to name the runner's task, which is how it knows that the work is
  // elsewhere.
  await expect.poll(() => other.working()).not.toContain(id)
  expect(runner.working()).toContain(id)
  await expect.poll(() => other.cardOf(id)).toMatchObject({ column: 'doing', taskId: runner.taskOf(id).id })
  expect(other.office.isElsewhere(other.cardOf(id))).toBe(true)
}

/** A card of the other's board begins on the first one's computer. */
const beginAt = async (runner: Computer, other: Computer, id: string, assignee: string): Promise<void> => {
  // The card starts on the other's board, so the runner first has to receive it. Mind the order:
  // `share` takes the one who has the card first, while this takes the runner first.
  await share(other, runner, id, assignee)
  await runner.act(startOf(id))
  await runsOnlyAt(runner, other, id)
}

const notesOf = ({ office }: Computer, agentId: string): readonly string[] =>
  office.chatOf(agentId).list.flatMap(message => (message.kind === 'note' ? message.text : []))

it.runIf(hasKeyring)('runs a card once that two start at the same moment', async () => {
  const { hers, his } = await twoComputers()
  await share(hers, his, 'menu', 'ada')
  await Promise.all([hers.act(startOf('menu')), his.act(startOf('menu'))])
  // Counted over both computers once both have their answer. It is about turns that ever began, so
  // a second one that was stopped again at once would fail here too.
  expect([...hers.begun, ...his.begun]).toHaveLength(1)
  // Either may win, so the rest of the test goes by who did. The same is done wherever two start
  // at the same moment.
  const [first, second] = hers.begun.length ? [hers, his] : [his, hers]
  await runsOnlyAt(first, second, 'menu')
  expect(notesOf(second, 'ada')).toEqual([
    `“menu” runs on ${first === hers ? "Ana's" : "Ben's"} computer, which started it first.`,
  ])
  await first.end('menu')
  await expect.poll(() => second.cardOf('menu').column).toBe('done')

  // His network is away for a second just then.
  await share(hers, his, 'list', 'cy')
  his.wire.set('cut')
  // The second without a network is far shorter than the 60,000 ms for which an office waits for
  // the server's answer. So he still hears who has the card and doesn't begin it by himself.
  setTimeout(() => his.wire.set('up'), 1000)
  await Promise.all([hers.act(startOf('list')), his.act(startOf('list'))])
  expect([...hers.begun, ...his.begun].filter(({ cardId }) => cardId === 'list')).toHaveLength(1)

  // A lead drafts work on a card that is just being started.
  await share(hers, his, 'sign', 'ben')
  // The draft is work on the same card that hasn't begun on his side. When the card turns out to
  // run on her computer, the draft has to be dropped, or it could start the same job a second
  // time.
  const draft = his.office.createTask({ agentId: 'cy', title: 'Sign', brief: 'Paint it', cardId: 'sign' })
  await hers.act(startOf('sign'))
  await runsOnlyAt(hers, his, 'sign')
  await expect.poll(() => his.office.taskById(draft.id)?.status).toBe('superseded')
})

it.runIf(hasKeyring)('keeps what somebody wrote on a card whose run gives way to a teammate’s', async () => {
  const { hers, his } = await twoComputers()
  await share(hers, his, 'menu', 'ada')
  // Cut off, he writes on the card and starts it, and neither reaches the server. She then starts
  // the same card with a connection. Back online, his run has to give way while his sentence has
  // to survive on both boards.
  his.wire.set('cut')
  his.office.saveCard({ id: 'menu', doneWhen: 'It hangs at the door.' })
  await his.act(startOf('menu'))
  await hers.act(startOf('menu'))
  await expect.poll(() => hers.working()).toContain('menu')
  his.wire.set('up')
  await his.catchUp()
  await runsOnlyAt(hers, his, 'menu')
  for (const one of [his, hers]) {
    await expect.poll(() => one.cardOf('menu').doneWhen).toContain('It hangs at the door.')
  }
})

it.runIf(hasKeyring)(
  'lets a card be stopped that another computer left to its runner and changes since',
  async () => {
    const { hers, his } = await twoComputers()
    await share(hers, his, 'menu', 'ada')
    // From here on no change reaches him by itself. He learns of her run from the answer to his
    // own start, and isn't told later that she stopped it.
    await his.deafen()
    await hers.act(startOf('menu'))
    await his.act(startOf('menu'))
    await runsOnlyAt(hers, his, 'menu')
    await hers.act({ type: 'card_move', id: 'menu', column: 'todo' })
    await expect.poll(() => hers.working()).not.toContain('menu')
    // His board still shows the card in Doing when he renames it. Sending that column along with
    // the title would put the card back into Doing, so the title has to arrive on its own and the
    // card has to stay in To do on both.
    his.office.saveCard({ id: 'menu', title: 'Lunch' })
    await expect.poll(() => hers.cardOf('menu').title).toBe('Lunch')
    for (const { cardOf } of [his, hers]) expect(cardOf('menu').column).toBe('todo')
  },
)

it.runIf(hasKeyring)(
  'begins a card once that had nobody, though the leads of two who start it each pick an agent',
  async () => {
    const { hers, his } = await twoComputers()
    hers.office.saveCard(fullCard('menu', { assignee: undefined }))
    await expect.poll(() => his.office.board.get('menu')).toBeDefined()
    // Holding the offices keeps the leads from answering by themselves. Both starts then come back
    // as `assigning`, and the test makes the two picks itself, a different agent on each computer.
    for (const { office } of [hers, his]) office.held = true
    const answers = [hers, his].map(({ office }) => office.startCardFromBoard('menu'))
    expect(await Promise.all(answers)).toEqual([{ assigning: true }, { assigning: true }])
    for (const { office } of [hers, his]) office.holdTurns(false)
    hers.office.assignCard('menu', 'ada')
    his.office.assignCard('menu', 'ben')
    await expect.poll(() => [...hers.begun, ...his.begun]).toHaveLength(1)
    const [first, second] = hers.begun.length ? [hers, his] : [his, hers]
    await runsOnlyAt(first, second, 'menu')
  },
)

it.runIf(hasKeyring)('has teammates leave alone what the manager of a business takes on', async () => {
  const { hers, his } = await twoComputers()
  const ids = ['menu', 'sign']
  for (const id of ids) hers.office.saveCard(fullCard(id, { assignee: undefined }))
  await expect.poll(() => his.office.board.size).toBe(2)
  const [need] = needsYouItems(hers.office.snapshot())
  expect(need?.title).toBe('2 planned jobs have nobody to do them')
  // Presses the first button of the notice, as a person would. If there were no notice or no
  // button, the test would fail here instead of acting on nothing.
  await hers.act(need?.buttons[0]?.action ?? expect.unreachable())

  for (const id of ids) {
    await expect
      .poll(() => his.cardOf(id))
      .toMatchObject({ column: 'doing', taskId: hers.taskOf(id).id, assignee: 'lead' })
    // He starts the card by hand although it runs on her computer. That must not begin a second
    // run; the card asks him first, and `begun` stays empty on his side.
    await his.office.startCardFromBoard(id)
    expect(his.cardOf(id).needsInput?.question).toBe(WORK_ELSEWHERE)
  }
  expect(his.begun).toEqual([])
})

it.runIf(hasKeyring)('does each card once when two people run Autopilot on one board', async () => {
  const { hers, his } = await twoComputers()
  const phases: readonly Record<string, Planned>[] = [
    { a: { assignee: 'ada' }, b: { agent: 'ben', assignee: 'ben' }, c: { assignee: 'ada' } },
    { d: { assignee: 'ada', after: ['a'] }, e: { agent: 'cy', assignee: 'cy' } },
  ]
  await hers.plan(phases)
  await expect.poll(() => his.office.board.size).toBe(5)
  await his.plan(phases)
  for (const { office } of [hers, his]) office.saveRun({ checkpointMode: 'none' })
  await Promise.all([hers, his].map(({ act }) => act({ type: 'autopilot_run' })))
  await expect
    .poll(
      async () => {
        // The poll also drives the work: each round ends at most one running card on each computer
        // and then reads both states. Cards that wait for others, like 'd' for 'a', can thus begin
        // in a later round.
        for (const one of [hers, his]) for (const id of one.working().slice(0, 1)) await one.end(id)
        return [hers.status(), his.status()]
      },
      { timeout: 120_000, interval: 200 },
    )
    .toEqual(['finished', 'finished'])
  const begun = [...hers.begun, ...his.begun].map(({ cardId }) => cardId)
  // Sorted, since who does what and when is left open. A card that both had begun would be listed
  // twice, and one that was left out would be missing.
  expect(begun.toSorted((a, b) => a.localeCompare(b))).toEqual(['a', 'b', 'c', 'd', 'e'])
  for (const { office } of [hers, his]) expect(office.board.inColumn('done')).toHaveLength(5)
})

it.runIf(hasKeyring)('does nothing again that a teammate has just finished', async () => {
  const { hers, his, remoteId } = await twoComputers()
  await share(hers, his, 'menu', 'ada')
  await share(hers, his, 'sign', 'ben')
  await hers.act(startOf('sign'))
  await runsOnlyAt(hers, his, 'sign')
  // At this moment he knows that 'sign' runs on her computer and that 'menu' hasn't begun. He
  // hears of nothing that follows, so his board is out of date in two different ways.
  await his.deafen()
  await hers.act(startOf('menu'))
  const stored = () =>
    server.sql('select column_name as column from cards where project_id = $1 order by id', remoteId)
  await expect.poll(stored).toEqual([{ column: 'doing' }, { column: 'doing' }])
  for (const id of ['menu', 'sign']) await hers.end(id)
  await expect.poll(stored).toEqual([{ column: 'done' }, { column: 'done' }])

  // For him 'menu' still waits to be started. Asking the server before beginning has to bring him
  // the finished card, with her task on it, instead of a run of his own.
  await his.act(startOf('menu'))
  expect(his.cardOf('menu')).toMatchObject({ column: 'done', taskId: hers.taskOf('menu').id })
  // For him 'sign' is still at work, so he tries to stop it. The stored result wins: his card goes
  // to Done, and the server's rows stay as they were.
  await his.act({ type: 'card_move', id: 'sign', column: 'todo' })
  await expect.poll(() => his.cardOf('sign').column).toBe('done')
  expect(his.begun).toEqual([])
  expect(await stored()).toEqual([{ column: 'done' }, { column: 'done' }])
})

it.runIf(hasKeyring)(
  'keeps a card done that somebody approved without a network, whatever a teammate did with it meanwhile',
  async () => {
    const { hers, his } = await twoComputers()
    const ids = ['menu', 'sign'] as const
    for (const { office } of [hers, his]) office.reviewCard = async () => undefined // A person is to look at it.
    for (const id of ids) {
      await share(hers, his, id, id === 'menu' ? 'ada' : 'ben')
      await hers.act(startOf(id))
      await hers.end(id)
      await expect.poll(() => his.cardOf(id).column).toBe('review')
    }
    hers.wire.set('cut')
    // Both approvals are made while she is cut off, so at first they exist on her computer alone.
    // For everybody else the two cards are still in Review.
    for (const id of ids) await hers.act({ type: 'card_review', id, decision: 'approve' })
    // Meanwhile he does a different thing to each card: 'menu' is put back, and 'sign' is started
    // again after he has confirmed it. Her approvals have to win over both once she is back, which
    // also stops his running turn.
    await his.act({ type: 'card_move', id: 'menu', column: 'todo' }, startOf('sign'))
    await expect.poll(() => his.cardOf('sign').needsInput?.question).toBe(WORK_ELSEWHERE)
    await his.act({ type: 'card_answer', id: 'sign', answer: 'Start again' })
    await expect.poll(() => his.working()).toEqual(['sign'])

    hers.wire.set('up')
    await hers.catchUp()
    await expect.poll(() => ids.map(id => his.cardOf(id).column)).toEqual(['done', 'done'])
    expect(ids.map(id => hers.cardOf(id).column)).toEqual(['done', 'done'])
    await expect.poll(() => his.working()).toEqual([])
    expect(notesOf(his, 'ben')).toContain(
      "Stopped “sign”: it was done on a teammate's computer. What was done here is kept.",
    )
  },
)

it.runIf(hasKeyring)(
  'has a change made that is asked for as the other one approves the same work',
  async () => {
    const { hers, his } = await twoComputers()
    hers.office.reviewCard = async () => undefined // A person is to look at it.
    for (const [id, assignee] of [
      ['menu', 'ada'],
      ['sign', 'ben'],
    ] as const) {
      await share(hers, his, id, assignee)
      hers.office.saveCard({ id, reviewer: 'person:Ben' })
      await hers.act(startOf(id))
      await hers.end(id)
      await expect.poll(() => his.cardOf(id).column).toBe('review')
    }
    const approve = (id: string) => hers.act({ type: 'card_review', id, decision: 'approve' })
    const ask = (id: string) => his.act({ type: 'card_review', id, decision: 'send_back', note: 'Hotter.' })

    // In this half he is connected and already sees the card as done when he asks for a change.
    // The request reopens it, and the lead tells him of the approval.
    await approve('menu')
    await expect.poll(() => his.cardOf('menu').column).toBe('done')
    await ask('menu')
    expect(notesOf(his, 'lead')).toContain(
      '“menu” was approved meanwhile. Your change is asked for all the same.',
    )
    // In this half he asks while cut off and she approves afterwards, so neither knows of the
    // other. When the two meet, the request has to win over the approval, and 'sign' goes back to
    // work on her computer.
    his.wire.set('cut')
    await ask('sign')
    await approve('sign')
    his.wire.set('up')
    await his.catchUp()
    await expect.poll(() => hers.working()).toEqual(['menu', 'sign'])
    for (const id of ['menu', 'sign']) {
      await expect.poll(() => his.cardOf(id).column).toBe('doing')
      expect(his.cardOf(id).description).toMatch(/Hotter\.\s+\(It was approved meanwhile/)
    }
  },
)

it.runIf(hasKeyring)('stops a card that a teammate takes back, and starts it only for a person', async () => {
  const { hers, his } = await twoComputers()
  await share(hers, his, 'menu', 'ada')
  await hers.act(startOf('menu'))
  await runsOnlyAt(hers, his, 'menu')
  // A change to the text alone must not stop the run. It also gives the card the title that the
  // note about stopping has to use further down.
  his.office.saveCard({ id: 'menu', title: 'Menu' })
  await expect.poll(() => hers.cardOf('menu').title).toBe('Menu')
  expect(hers.working()).toEqual(['menu'])

  await his.act({ type: 'card_move', id: 'menu', column: 'todo' })
  await expect.poll(() => hers.working()).toEqual([])
  expect(notesOf(hers, 'ada')).toContain('A teammate stopped “Menu”.')
  // A card that a person took back must not be picked up again by itself on either computer. The
  // start that follows is a person's and is therefore allowed.
  for (const { office, cardOf } of [hers, his]) expect(office.mayStart(cardOf('menu'))).toBe(false)
  await his.act(startOf('menu'))
  await runsOnlyAt(his, hers, 'menu')

  // While it goes on there, to try again only asks.
  await hers.act({ type: 'blocker_retry', cardId: 'menu' }, { type: 'blocker_retry', cardId: 'menu' })
  await expect.poll(() => hers.cardOf('menu').needsInput?.question).toBe(WORK_ELSEWHERE)
  await runsOnlyAt(his, hers, 'menu')
  await hers.act({ type: 'card_answer', id: 'menu', answer: 'Start again' })
  await runsOnlyAt(hers, his, 'menu')

  // Whoever was away meanwhile has lost it, though it is done there.
  await share(hers, his, 'sign', 'ben')
  await hers.act(startOf('sign'))
  await runsOnlyAt(hers, his, 'sign')
  // She finishes the card while cut off, and he takes it back and starts it anew. On her return
  // his newer run stands, and her finished one must not turn the card to Done.
  hers.wire.set('cut')
  await hers.end('sign')
  await his.act({ type: 'card_move', id: 'sign', column: 'todo' })
  await his.act(startOf('sign'))
  hers.wire.set('up')
  await runsOnlyAt(his, hers, 'sign')
})

it.runIf(hasKeyring)('ends the run of whoever leaves the team, and says so on the card', async () => {
  const { hers, his, ben } = await twoComputers()
  await beginAt(his, hers, 'menu', 'ada')
  await server.sql('delete from team_members where user_id = $1', ben.id)
  await expect
    .poll(() => hers.cardOf('menu'))
    .toMatchObject({
      column: 'todo',
      blocked: expect.stringContaining("at work on Ben's computer when they left the team"),
    })
  // The card isn't started by itself again, but a person may do it: `mayStart` says no while
  // `canStart` says yes. Starting it also clears the reason why it was blocked.
  expect(hers.office.mayStart(hers.cardOf('menu'))).toBe(false)

  expect(canStart(hers.cardOf('menu'), hers.office.state.tasks)).toBe(true)
  expect(await hers.office.startCardFromBoard('menu')).toEqual({ started: true })
  await expect.poll(() => hers.working()).toEqual(['menu'])
  expect(hers.cardOf('menu').blocked).toBeUndefined()

  // Back in the team, he hears that it isn't his any more.
  const takeBack = () =>
    server.sql(
      'insert into team_members (team_id, user_id) select team_id, $1 from projects where id = $2',
      ben.id,
      hers.remoteId,
    )
  await takeBack()
  // Changes made while he was out of the team were not sent to him. `mayHaveMissed` has the sync
  // allow for that, so that his run gives way to hers.
  await (his.office.sync as LiveSync).catchUp({ mayHaveMissed: true })
  await runsOnlyAt(hers, his, 'menu')

  // He may start something before his app, which was started again meanwhile, knows that he is.
  await share(hers, his, 'sign', 'ben')
  await server.sql('delete from team_members where user_id = $1', ben.id)
  // His sync starts while he is out of the team, so it begins without what the team has. Then he
  // is let back in and starts the card before he has caught up; the answer to his start has to
  // keep him from beginning.
  await his.follow()
  await hers.act(startOf('sign'))
  await takeBack()
  await his.act(startOf('sign'))
  await runsOnlyAt(hers, his, 'sign')
  expect(his.begun.map(({ cardId }) => cardId)).not.toContain('sign')
})

it.runIf(hasKeyring)(
  'gives back what waits for review on the computer of somebody who left the team',
  async () => {
    const { hers, his, ben } = await twoComputers()
    await share(hers, his, 'menu', 'ada')
    his.office.reviewCard = async () => undefined // A person is to look at it.
    await his.act(startOf('menu'))
    await runsOnlyAt(his, hers, 'menu')
    await his.end('menu')
    await expect
      .poll(() => hers.cardOf('menu'))
      .toMatchObject({ column: 'review', report: { at: 'person:Ben' } })
    hers.office.saveCard({ id: 'menu', title: 'Menu' })
    await expect.poll(() => his.cardOf('menu').title).toBe('Menu')

    // What is in a pull request is there for everybody.
    await beginAt(his, hers, 'sign', 'ben')
    await his.end('sign')
    const offered = { branch: 'halvo/sign', prUrl: 'https://github.com/shop/site/pull/1' }
    const review = { verdict: 'pass', notes: '', by: 'me', at: 1 } as const
    // On his board the reviewer is 'me', which would mean somebody else on hers. So what she
    // receives has to say 'person:Ben', both for the reviewer and for who gave the verdict.
    his.office.saveCard({ id: 'sign', reviewer: 'me', review, ...offered })
    await expect
      .poll(() => hers.cardOf('sign'))
      .toMatchObject({ ...offered, reviewer: 'person:Ben', review: { by: 'person:Ben' } })

    await server.sql('delete from team_members where user_id = $1', ben.id)
    const blocked = expect.stringContaining("on Ben's computer when they left the team")
    await expect.poll(() => hers.cardOf('menu')).toMatchObject({ column: 'todo', blocked, report: {} })
    // Both cards lose their tie to his computer, but with a different end. 'menu' goes back to To
    // do, as its result is out of reach. 'sign' stays in Review, since its branch and pull request
    // can still be used without him.
    await expect.poll(() => hers.cardOf('sign').taskId).toBeUndefined()
    expect(hers.cardOf('sign')).toMatchObject({ column: 'review', ...offered })

    // Back in the team, he has it still.
    await server.sql(
      'insert into team_members (team_id, user_id) select team_id, $1 from projects where id = $2',
      ben.id,
      hers.remoteId,
    )
    await (his.office.sync as LiveSync).catchUp({ mayHaveMissed: true })
    await expect.poll(() => hers.cardOf('menu').column).toBe('review')
    expect(hers.cardOf('menu').blocked).toBeUndefined()
    await expect.poll(() => hers.cardOf('sign').taskId).toBe(his.taskOf('sign').id)
  },
)

it.runIf(hasKeyring)(
  'gives back what was approved and never landed once its person has left the team',
  async () => {
    const { hers, his, ben } = await twoComputers()
    his.office.reviewCard = async () => undefined // A person is to look at it.
    for (const [id, assignee] of [
      ['menu', 'ada'],
      ['sign', 'ben'],
    ] as const) {
      await beginAt(his, hers, id, assignee)
      await his.end(id)
      // The branch marks work that hasn't landed yet. 'sign' loses it before it is done and 'menu'
      // keeps it, and that alone decides below which of the two comes back.
      his.office.saveCard({ id, branch: `halvo/${id}` })
      await expect.poll(() => hers.cardOf(id)).toMatchObject({ column: 'review', branch: `halvo/${id}` })
    }
    // One has landed.
    his.office.saveCard({ id: 'sign', branch: undefined })
    his.office.moveCard('sign', 'done')
    await expect.poll(() => hers.cardOf('sign').column).toBe('done')

    // Cut off, he can't land what she approves. 'menu' is then stored as done although its work is
    // still on his computer, so it has to return to To do when he leaves the team, while 'sign'
    // stays done.
    his.wire.set('cut')
    await hers.act({ type: 'card_move', id: 'menu', column: 'done' })
    const stored = () =>
      server.sql(
        "select id from cards where project_id = $1 and column_name = 'done' order by id",
        hers.remoteId,
      )
    await expect.poll(stored).toEqual([{ id: 'menu' }, { id: 'sign' }])
    await server.sql('delete from team_members where user_id = $1', ben.id)
    const blocked = expect.stringContaining("on Ben's computer when they left the team")
    await expect.poll(() => hers.cardOf('menu')).toMatchObject({ column: 'todo', blocked })
    expect(hers.cardOf('sign').column).toBe('done')
  },
)

it.runIf(hasKeyring)('counts on no work that left the team while somebody was away', async () => {
  const { hers, his, remoteId, ben } = await twoComputers()
  his.office.reviewCard = async () => undefined // A person is to look at it.
  for (const [id, assignee] of [
    ['menu', 'ada'],
    ['sign', 'ben'],
    ['list', 'cy'],
  ] as const) {
    await share(hers, his, id, assignee)
    hers.office.saveCard({ id, reviewer: 'me' })
    await his.act(startOf(id))
    await runsOnlyAt(his, hers, id)
    await his.end(id)
    await expect.poll(() => hers.cardOf(id).column).toBe('review')
  }

  his.office.saveCard({ id: 'list', branch: 'halvo/list', prUrl: 'https://github.com/shop/site/pull/1' })
  await expect.poll(() => hers.cardOf('list').prUrl).toBeDefined()

  // Three things happen while she is away: a card that she edits is deleted, Ben leaves the team,
  // and she approves work of his. On her return 'menu' comes back through her edit but without a
  // run, and her approval of 'sign' no longer counts.
  hers.wire.set('cut')
  hers.office.saveCard({ id: 'menu', title: 'Lunch' })
  await server.sql('delete from cards where project_id = $1 and id = $2', remoteId, 'menu')
  await server.sql('delete from team_members where user_id = $1', ben.id)
  await hers.act({ type: 'card_review', id: 'sign', decision: 'approve' })
  hers.wire.set('up')
  await hers.catchUp()
  const blocked = expect.stringContaining("on Ben's computer when they left the team")
  await expect.poll(() => hers.cardOf('menu')).toMatchObject({ column: 'todo', title: 'Lunch', blocked })
  await expect.poll(() => hers.cardOf('sign')).toMatchObject({ column: 'todo', blocked })
  expect(hers.cardOf('sign').review).toBeUndefined()

  await expect.poll(() => hers.cardOf('list').taskId).toBeUndefined()
})

it.runIf(hasKeyring)(
  'brings a deleted card back with its run only from the computer that has it',
  async () => {
    const { hers, his, remoteId, ben } = await twoComputers()
    for (const [id, assignee] of [
      ['menu', 'ada'],
      ['sign', 'ben'],
    ] as const) {
      await beginAt(his, hers, id, assignee)
    }
    const remove = (id: string) =>
      server.sql('delete from cards where project_id = $1 and id = $2', remoteId, id)

    hers.wire.set('cut')
    hers.office.saveCard({ id: 'menu', title: 'Lunch' })
    await remove('menu')
    // The deletion reaches him while she is cut off, and it ends his run. So when her edit brings
    // the card back, there is no run left to show, and it has to come back blocked in To do.
    await expect.poll(() => his.working()).toEqual(['sign'])
    hers.wire.set('up')
    await hers.catchUp()
    const blocked = expect.stringContaining('stopped when the card was deleted')
    for (const { office } of [hers, his])
      await expect
        .poll(() => office.board.get('menu'))
        .toMatchObject({ column: 'todo', title: 'Lunch', blocked })
    await hers.act(startOf('menu'))
    await runsOnlyAt(hers, his, 'menu')

    // Now the other way round: the one who runs the card is cut off and edits it. He doesn't hear
    // of the deletion, so his turn goes on, and the card comes back with his run still on it.
    his.wire.set('cut')
    his.office.saveCard({ id: 'sign', title: 'Door' })
    await remove('sign')
    await expect.poll(() => hers.office.board.get('sign')).toBeUndefined()
    his.wire.set('up')
    await his.catchUp()
    await expect.poll(() => hers.office.board.get('sign')?.title).toBe('Door')
    await runsOnlyAt(his, hers, 'sign')
    // The card that came back has to be tied to Ben as firmly as before. His leaving must return
    // it to To do like any other card that runs on his computer.
    await server.sql('delete from team_members where user_id = $1', ben.id)
    await expect.poll(() => hers.cardOf('sign').column).toBe('todo')
  },
)

it.runIf(hasKeyring)('lets whoever was away give way, and keeps their work', async () => {
  const { hers, his } = await twoComputers()
  await share(hers, his, 'menu', 'ada')
  await share(hers, his, 'sign', 'ben')
  his.wire.set('cut')
  // Without the server nobody can tell him whether the card is free, so he begins it rather than
  // wait for a connection. When both are online again, her run counts, as the server knew of it
  // first.
  await his.act(startOf('menu'))
  expect(his.working()).toEqual(['menu'])
  await hers.act(startOf('menu'))
  his.wire.set('up')
  await runsOnlyAt(hers, his, 'menu')
  expect(notesOf(his, 'ada')[0]).toBe(
    "Stopped “menu”: it runs on Ana's computer. What was done here is kept.",
  )
  expect(his.cardOf('menu').earlierRun).toContain('Its work is on disk')

  const { fetch } = globalThis
  let status: number | undefined = 500
  // Answers for the server in place of `begin_run` alone; other requests go through. `status` is
  // read anew for each request, so setting it to undefined lets the function through again, and
  // 404 plays a server that doesn't have it.
  vi.stubGlobal('fetch', (url: string, how: RequestInit) =>
    status && url.endsWith('begin_run') ? Promise.resolve(new Response('{}', { status })) : fetch(url, how),
  )
  // Whoever couldn't ask begins all the same, and asks again.
  await share(hers, his, 'list', 'cy')
  await hers.act(startOf('list'))
  status = undefined
  await hers.catchUp()
  await runsOnlyAt(hers, his, 'list')

  // A server that doesn't know of runs yet says nothing, so both start.
  status = 404
  await Promise.all([hers.act(startOf('sign')), his.act(startOf('sign'))])
  // Both may have begun here, so the running turns are counted and not those that ever began. The
  // one that gives way learns of it from the card itself.
  await expect.poll(() => [...hers.working(), ...his.working()].filter(id => id === 'sign')).toHaveLength(1)
  const [first, second] = hers.working().includes('sign') ? [hers, his] : [his, hers]
  await runsOnlyAt(first, second, 'sign')
})
