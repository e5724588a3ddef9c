/** Work whose model's service doesn't answer. */
import { once } from 'node:events'
import { mkdirSync, renameSync, symlinkSync, unlinkSync } from 'node:fs'
import { rename, rmdir } from 'node:fs/promises'
import { createServer } from 'node:http'
import { expect, test, vi } from 'vitest'
import { QUIET_MS } from '../../../src/main/files/watchWorkspace'
import { DAY, HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { countNeeds } from '../../../src/shared/planning/runWords'
import { openBusiness } from '../../kit/business'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { openHeldTeam, restart } from '../../kit/heldTurns'
import { cut, failure, hold, scriptedModel, slowly, tool } from '../../kit/model'
import { openTeam } from '../../kit/team'

/**
 * The exact words, so that the tests can count how often an agent is told.
 */
const NOTE = "Claude doesn't answer. The work goes on by itself as soon as it does."

test.each([1, 4, 360])(
  'after %i minutes without a network, a run and a sprint go on by themselves',
  async minutes => {
    // Eleven at night, local time, so the case of 360 minutes runs past midnight until five in the
    // morning.
    const start = new Date(2025, 2, 3, 23).getTime()
    // Only `Date` is faked. Real timers go on, so waiting and polling still work while the test
    // moves the clock.
    vi.useFakeTimers({ toFake: ['Date'], now: start })
    const team = await openHeldTeam({ autoApproveTasks: true, maxParallel: 3 })
    const { office } = team
    await team.run([{ a: {}, b: { agent: 'ben' }, d: {} }])
    team.add({ c: { assignee: 'cy', sprintId: 's' }, e: { assignee: 'cy', sprintId: 's' } })
    office.sprints = [
      { id: 's', goal: 's', status: 'planning', createdAt: 1, cardIds: ['c', 'e'], burndown: [] },
    ]
    await team.act({ type: 'sprint_start', id: 's' })
    // Three agents with one card each fill the three places. `d` waits behind `a`, and `e` behind
    // `c`, as both of the sprint's cards are cy's.
    expect(team.working()).toEqual(['a', 'b', 'c'])

    // One pass for each minute, with both ends counted, so even the shortest case has two.
    // Whatever was begun in a pass fails again before the next one.
    for (let now = start; now <= start + minutes * MINUTE; now += MINUTE) {
      vi.setSystemTime(now)
      office.limitReset()
      await team.settle()
      for (const id of team.working()) {
        // The mark has to be set before the turn ends, since the end is what reads it. With it the
        // failure counts as an unreachable service, not as bad work.
        team.agentAt(id).unreached = { wasHeard: false, text: '' }
        await team.end(id, "Claude couldn't be reached.", false)
      }
    }
    expect(team.status()).toBe('paused')
    expect(team.blockers()).toEqual(['account account'])
    expect(team.taskOf('b').waitsFor).toContain("Claude doesn't answer")
    office.noteReached('claude')
    await team.settle()
    expect([team.status(), team.working(), team.blockers()]).toEqual(['running', ['a', 'b', 'c'], []])
    // For 360 minutes this allows fewer than 7 + 90 = 97 starts. Three cards begun in each of the
    // 361 passes would make 1,083, so the tries have to be spaced out and few.
    expect(team.begun.length).toBeLessThan(7 + minutes / 4)
    // However many tries fail, each agent's chat gets the note once.
    for (const id of ['ada', 'ben', 'cy'])
      expect(team.notesOf(id).filter(text => text === NOTE)).toHaveLength(1)
    for (const id of ['a', 'b', 'c']) await team.end(id)
    // What waited behind the three cards comes next, so both the run and the sprint have really
    // gone on.
    expect(team.working()).toEqual(['d', 'e'])
  },
)

test.each([
  ['the network is away', false, false],
  ['a limit is reached', true, false],
  ['a limit is reached, over a restart', true, true],
])(
  'work that waits because %s under a clock that runs ahead goes on once that is right',
  async (_, isLimit, isOver) => {
    const now = Date.now()
    // The clock is 30 days ahead while the waiting begins, so a time noted now lies far in the
    // future once the clock is right.
    vi.useFakeTimers({ toFake: ['Date'], now: now + 30 * DAY })
    let team = await openHeldTeam()
    await team.run([{ a: {}, b: { agent: 'ben' } }])
    if (isLimit) {
      team.agentAt('a').hitLimit = true
      // `until` is counted from the right time. Under the fast clock it already lies 30 days less
      // an hour in the past, and the run has to pause all the same.
      team.office.endAtLimit(team.agentAt('a'), { until: now + HOUR }, 'claude', 'Limit')
      await team.settle()
    } else {
      for (const id of ['a', 'b']) {
        team.agentAt(id).unreached = { wasHeard: false, text: '' }
        await team.end(id, "Claude couldn't be reached.", false)
      }
    }
    team.office.driveTick()
    await team.settle()
    expect([team.status(), team.working()]).toEqual(['paused', []])
    // The clock jumps back by 30 days. Work that waited for a moment noted under the fast clock
    // would now stand still for a month.
    vi.setSystemTime(now)
    // A restart gives a new team, which the checks below have to read, hence the `let`. Otherwise
    // a single tick has to be enough.
    if (isOver) team = await restart(team)
    else team.office.driveTick()
    await team.settle()
    expect([team.status(), team.working()]).toEqual(['running', ['a', 'b']])
  },
)

test.each([
  ['on a drive that goes', "isn't there", 'you moved it, add it again from its new place'],
  [
    'replaced by another folder',
    'is another one now, so nothing is written there',
    'it has moved, or this one is right, add that folder again',
  ],
])(
  'work whose project is %s waits for it, and then goes on by itself unless it was stopped',
  async (how, what, then) => {
    const team = await openHeldTeam({ maxParallel: 3 })
    const { folder } = team.office
    await team.run([{ a: {}, b: { agent: 'ben' }, c: { agent: 'ben' }, d: { agent: 'cy' } }])
    // In one step, or the office would look between the two.
    renameSync(folder, `${folder}-away`)
    // Another folder at the same path. It must stay empty: it is removed further down with
    // `rmdir`, which fails on a folder that holds anything.
    if (how.startsWith('replaced')) mkdirSync(folder)
    // The person takes this card back while the folder is away, so it may not begin again when the
    // folder returns.
    await team.act({ type: 'card_move', id: 'd', column: 'todo' })
    await team.end('a', 'Error: EIO', false)
    await team.end('b')
    // Nothing works, yet the run isn't paused and asks for no decision: it goes on as soon as the
    // folder is there.
    expect([team.working(), team.status()]).toEqual([[], 'running'])
    // One note, though one card failed and another was kept from starting.
    expect(team.notesOf('lead').filter(text => text.includes(folder))).toEqual([
      `The folder ${folder} ${what}. The work goes on by itself once the project's folder is back. If ${then}.`,
    ])
    // It is empty still.
    if (how.startsWith('replaced')) await rmdir(folder)
    await rename(`${folder}-away`, folder)
    await vi.waitFor(() => expect(team.working()).toEqual(['a', 'c']))
    // `a` failed for want of the folder and begins twice. `b` had finished, `c` came after it, and
    // `d` was stopped, so each of these begins once.
    expect(team.begun.map(({ cardId }) => cardId).toSorted()).toEqual(['a', 'a', 'b', 'c', 'd'])
  },
)

test('a card that was started while a network drive was away begins once it is back, though no event tells of either', async () => {
  // What lies behind a link doesn't hear that the link goes.
  let drive = ''
  // The callback gives the team a link as its project path. The real folder is kept in `drive`, so
  // that the link can be made again later.
  const team = await openHeldTeam({}, folder => {
    drive = folder
    symlinkSync(drive, `${drive}-link`)
    return `${drive}-link`
  })
  const { folder } = team.office
  team.add({ a: { column: 'todo' } })
  // The app still looks at what it wrote itself.
  await new Promise(resolve => setTimeout(resolve, 3 * QUIET_MS))
  // This removes only the link. The folder behind it stays as it was, so a watcher on that folder
  // notices nothing.
  unlinkSync(folder)
  await team.act({ type: 'card_delegate', id: 'a', agentId: 'ada' })
  await team.settle()
  expect([team.working(), team.taskOf('a').waitsFor]).toEqual([
    [],
    expect.stringContaining('until it is back'),
  ])
  symlinkSync(drive, folder)
  // No tick or other action is called after the link is back, so the office has to notice it by
  // looking for itself.
  await vi.waitFor(() => expect(team.working()).toEqual(['a']))
  expect(team.taskOf('a').waitsFor).toBeUndefined()
})

test('a card that was taken off the queue while the drive was away, or whose agent’s chat was cleared, doesn’t begin after that', async () => {
  const team = await openHeldTeam()
  const { folder } = team.office
  team.add({ a: { column: 'todo' }, b: { column: 'todo' }, c: { column: 'todo' } })
  // The folder goes before the cards are handed out, so all three have to wait and none has begun.
  renameSync(folder, `${folder}-away`)
  await team.act(
    { type: 'card_delegate', id: 'a', agentId: 'ada' },
    { type: 'card_delegate', id: 'b', agentId: 'ben' },
    { type: 'card_delegate', id: 'c', agentId: 'cy' },
  )
  await team.act({ type: 'task_remove', taskId: team.taskOf('a').id }, { type: 'clear', agentId: 'ben' })
  // Both ways of giving up a waiting card have to settle its status at once, while the folder is
  // still away.
  expect(['a', 'b'].map(id => team.taskOf(id).status)).toEqual(['declined', 'failed'])
  await rename(`${folder}-away`, folder)
  await vi.waitFor(() => expect(team.working()).toEqual(['c']))
  // `c` proves that the return was noticed. Settling once more gives `a` and `b` the time to begin
  // wrongly, if they still could.
  await team.settle()
  expect(team.working()).toEqual(['c'])
})

test('a message that waits for a limit isn’t lost to a drive that goes, nor to a night in which the computer sleeps', async () => {
  const start = new Date(2025, 2, 3, 22).getTime()
  vi.useFakeTimers({ toFake: ['Date'], now: start })
  const { office, settle } = await openHeldTeam()
  const { folder } = office
  // Only the first turn is replaced: it meets a limit until three in the morning, and the folder
  // goes away in the same turn. The message then has two reasons to wait.
  const turns = vi.spyOn(office, 'runTurn').mockImplementationOnce(async agent => {
    office.endAtLimit(agent, { until: start + 5 * HOUR }, 'claude', 'Limit')
    await rename(folder, `${folder}-away`)
    return { ok: false, text: 'Limit' }
  })
  office.sendUserMessage('lead', 'Hello?')
  await settle()
  await rename(`${folder}-away`, folder)
  // From ten in the evening the clock jumps straight to six, three hours past the limit, with no
  // tick in between, as when a computer sleeps. The one tick after it has to catch up.
  vi.setSystemTime(start + 8 * HOUR)
  office.driveTick()
  await vi.waitFor(() =>
    expect(turns.mock.calls.map(([, , { prompt }]) => prompt)).toEqual(['Hello?', 'Hello?']),
  )
})

test('what the manager is asked by the app waits for the network too, unless somebody goes on without it', async () => {
  await scriptedModel() // Nothing asks it, but no turn begins without a connection.
  const { office, notesOf } = await openBusiness()
  // Replaced so that it adds no note of its own: the list of notes is compared whole at the end.
  office.ensureAreaNote = () => undefined
  let isAway = true
  const turns = vi.spyOn(office, 'runTurn').mockImplementation(async agent => {
    if (!isAway) return { ok: true, text: 'All is well.' }
    // The failure is marked on the agent, as the end of the turn reads it there. The returned text
    // alone would not tell it from another error.
    agent.unreached = { wasHeard: true, text: 'Ask again.' }
    return { ok: false, text: 'Ask again.' }
  })
  const heard = vi.fn()
  office.startHire('maya')
  office.managerTurn('Plan the week.', reply => heard('plan', reply))
  // This question has a time limit and goes to another agent. Its caller can go on without an
  // answer, unlike the plan above, whose caller waits as long as it takes.
  office.managerTurn('Which colour?', reply => heard('colour', reply), { timeoutMs: MINUTE, agentId: 'theo' })
  // While the network is away, `colour` is told `undefined` and `plan` hears nothing at all. The
  // lead gets one note.
  await vi.waitFor(() =>
    expect([heard.mock.calls, notesOf('lead')]).toEqual([[['colour', undefined]], [NOTE]]),
  )
  expect(office.mustGet('maya').info.start?.preparing).toBe(true)

  isAway = false
  office.noteReached('claude')
  await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith('plan', 'All is well.'))
  await vi.waitFor(() => expect(office.mustGet('maya').info.start?.doneAt).toBeDefined())
  expect(office.notes.map(({ title, body }) => [title, body])).toEqual([
    ['Maya: getting started', 'All is well.'],
  ])
  // Fourteen characters are just enough to tell the prompts apart: `[New hire] May` and `Plan the
  // week.` are each that long.
  const begun = turns.mock.calls.map(([{ info }, , { prompt }]) => [info.id, prompt.slice(0, 14)])
  // The hire's work was tried once without the network and once with it. The plan began only
  // afterwards, so it waited without a failed try of its own.
  expect(begun.filter(([id]) => id === 'lead')).toEqual([
    ['lead', '[New hire] May'],
    ['lead', '[New hire] May'],
    ['lead', 'Plan the week.'],
  ])
})

test('a run tries the service itself where all that is queued waits for the person', async () => {
  const start = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now: start })
  const team = await openHeldTeam({ maxParallel: 1 })
  const { office } = team
  office.startPending.set('cy', start) // A new hire's list waits for the person, and its job for that.
  team.add({ c: { column: 'todo' } })
  office.delegateCard('c', 'cy')
  // With one place, `a` works and `b` isn't begun yet. `c` stands in the queue as well but can't
  // start without the person.
  await team.run([{ a: {}, b: { agent: 'ben' } }])
  expect(team.working()).toEqual(['a'])
  team.agentAt('a').unreached = { wasHeard: false, text: '' }
  await team.end('a', "Claude couldn't be reached.", false)
  expect(team.status()).toBe('paused')
  // The card that failed is taken back, so it can't be the one that tries the service again. Only
  // `c` is left in the queue.
  await team.act({ type: 'card_move', id: 'a', column: 'todo' })
  for (let minute = 1; minute <= 10; minute += 1) {
    vi.setSystemTime(start + minute * MINUTE)
    office.limitReset()
    await team.settle()
  }
  // `b` begins within ten minutes though `c` still waits. If the run left the try to the queue, it
  // would stay paused for good.
  expect([team.status(), team.working()]).toEqual(['running', ['b']])
})

test.each(['stopped', 'refused'])('the next card tries at once when the one that tried was %s', async how => {
  const start = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now: start })
  const team = await openHeldTeam()
  const { office } = team
  team.add({ a: { column: 'todo' }, b: { column: 'todo' } })
  // Both cards go to one agent, so `b` can only begin once `a` is out of the way.
  for (const id of ['a', 'b']) office.delegateCard(id, 'ada')
  await team.settle()
  team.agentAt('a').unreached = { wasHeard: false, text: '' }
  await team.end('a', "Claude couldn't be reached.", false)
  // One minute after the failure `a` may try again, and `b` waits for what comes of it.
  vi.setSystemTime(start + MINUTE)
  office.wakeQueues()
  await team.settle()
  expect(team.working()).toEqual(['a'])
  // Two ways for a try to end that don't show the service as unreachable: the person takes the
  // card back, or the card fails for a reason of its own.
  if (how === 'stopped') await team.act({ type: 'card_move', id: 'a', column: 'todo' })
  else await team.end('a', 'Error: That model is gone.', false)
  // The clock hasn't moved since `a` began, so `b` doesn't have to wait for another interval.
  expect(team.working()).toEqual(['b'])
  expect(team.taskOf('b').waitsFor).toBeUndefined()
})

/** A network that shows a page of its own until its terms are accepted. */
const openPortal = async (): Promise<string> => {
  // It answers every request with a web page, where a client of the model's service expects that
  // service's own format.
  const server = createServer((_, response) =>
    response.setHeader('content-type', 'text/html').end('<p>Hello'),
  )
  // Port 0 lets the system choose a free one. `listen` returns the server itself, so `once` is
  // attached before the event can come.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  atEnd(() => server.close())
  const address = server.address()
  // By its type the address may be a string or null. As `typeof null` is also `object`, the port
  // is read with `?.`.
  return `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`
}

test.each([
  ['no network', () => 'http://127.0.0.1:1', "Claude doesn't answer.", 'Check your internet connection'],
  ['a hotel’s page', openPortal, "Something on this network answers in Claude's place.", 'open any page'],
])(
  'a card that finds %s goes on where it was, and nothing counts against it',
  async (_, open, note, advice) => {
    const model = await scriptedModel()
    // Set before the team opens. Without retries the first failed request ends the turn at once.
    setEnvironment({ ANTHROPIC_BASE_URL: await open(), CLAUDE_CODE_MAX_RETRIES: '0' })
    const team = await openTeam()
    const { office } = team
    team.set({ reviewMode: 'off' })
    team.start('menu')
    await vi.waitFor(() => expect(team.notesOf('ada')).toEqual([expect.stringContaining(note)]))
    await team.idle()
    // The card stays queued and in its column. The turn that reached nobody isn't charged to its
    // number of turns, nor taken as an idle or a bad run.
    expect(team.taskOf('menu')).toMatchObject({ status: 'queued', turnsUsed: 0 })
    expect(team.taskOf('menu').idleTurns ?? 0).toBe(0)
    expect([team.cardOf('menu').column, office.recentBadRuns('menu')]).toEqual(['doing', 0])

    // Who writes in the chat hears at once that it failed, and tries for all.
    office.sendUserMessage('ada', 'Hello?')
    await team.idle()
    expect(team.notesOf('ada').at(-1)).toContain(advice)
    setEnvironment({ ANTHROPIC_BASE_URL: model.url })
    model.on(/Hello again/, 'Hello.')
    model.on(/Do menu\./, 'Done.')
    model.on(/\[Task update\]/, 'Good.')
    // Nobody starts the card again. That this message gets through is what tells the office that
    // the service is back, and `menu` then goes on.
    office.sendUserMessage('ada', 'Hello again')
    await team.taskIs('menu', 'done')
    // Of all the tries only the one that got through counts.
    expect(team.taskOf('menu').turnsUsed).toBe(1)
  },
)

test('a message that comes too late for a reply, and then reaches nobody, says so', async () => {
  const model = await scriptedModel()
  setEnvironment({ CLAUDE_CODE_MAX_RETRIES: '0' })
  const team = await openTeam()
  const answer = hold()
  model.on(/Make a menu/, answer, 'Here it is.')
  model.on(/And a drink/, failure(500, 'read ECONNRESET'))
  team.office.sendUserMessage('ada', 'Make a menu')
  await answer.reached
  // Sent while the first answer is held, so it comes during the turn but too late to be part of
  // that answer. It needs a request of its own, which then fails.
  team.office.sendUserMessage('ada', 'And a drink')
  answer.release()
  await team.idle()
  // The first answer stays as the last reply, and the failed message gets a note. Without it, the
  // person would take `Here it is.` for the answer to both.
  expect([team.office.lastReply('ada'), team.notesOf('ada')]).toEqual([
    'Here it is.',
    [expect.stringContaining('Check your internet connection, then ask again.')],
  ])
})

test('a question that didn’t get through is answered with what was added meanwhile, and nobody is told to ask again', async () => {
  const model = await scriptedModel()
  setEnvironment({ CLAUDE_CODE_MAX_RETRIES: '0' })
  const team = await openTeam()
  team.set({ reviewMode: 'off' })
  const away = hold()
  // One pattern for ben's question and ada's card, so both are held at the same point and fail the
  // same way.
  model.on(/When is the fair|Do menu\./, away, failure(500, 'read ECONNRESET'))
  model.on(/Are you there/, 'On Sunday.')
  model.on(/\[Task update\]/, 'Good.')
  team.office.sendUserMessage('ben', 'When is the fair?')
  team.start('menu')
  await away.reached
  // Both requests have to be out before anything is added, or a message could become part of the
  // first try.
  await vi.waitFor(() => expect(model.requests).toHaveLength(2))
  for (const id of ['ada', 'ben']) team.office.sendUserMessage(id, 'Are you there?')
  away.release()
  await team.taskIs('menu', 'done')
  await team.idle()
  expect(team.office.lastReply('ben')).toBe('On Sunday.')
  // The added message takes the failed question along into a new try. As that is answered, a note
  // that asks the person to try again would be wrong.
  expect([team.notesOf('ada'), team.notesOf('ben')]).toEqual([[], []])
  // One request for each agent: the added words are sent once, not a second time by themselves.
  expect(model.requests.filter(({ text }) => text.includes('there?'))).toHaveLength(2)
})

test.each([
  ['a card', 'menu', []],
  // Its first answers come whole each time, and it begins anew all the same.
  ['a review', undefined, [tool('Bash', { command: 'ls' })]],
])(
  'where the answers on %s break off, it is tried less and less often, since each try is paid for, and then waits for the person',
  async (_, cardId, before) => {
    const model = await scriptedModel()
    setEnvironment({ CLAUDE_CODE_MAX_RETRIES: '0' })
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
    const team = await openTeam()
    const { office } = team
    team.set({ reviewMode: 'off' })
    const half = slowly('The menu has soup, bread and fish today, and tomorrow there will', { every: 30 })
    const asked = /Do menu\.|Check menu\.|continue where you left off/
    // Nine broken answers are more than the tries that follow use up, so it isn't a lack of
    // replies that ends the trying.
    model.on(asked, ...before, ...Array.from({ length: 9 }, () => [half, cut]))
    if (cardId) team.start(cardId)
    else {
      // The review is enqueued directly, without a card of its own. `fresh` makes it begin anew,
      // so each try meets the whole answer in `before` first.
      const review = { prompt: 'Check menu.', source: 'task', reviewCardId: 'menu', fresh: true } as const
      office.enqueue(office.mustGet('ada'), review)
    }
    for (const tries of [1, 2, 3]) {
      await vi.waitFor(() => expect(office.unreached.get('claude')?.tries).toBe(tries))
      await team.idle()
      const { until = 0 } = office.unreached.get('claude') ?? {}
      // After the first two tries the clock goes just to the end of the wait. After the third it
      // goes a whole day further, and even that must not bring a fourth.
      vi.setSystemTime(tries < 3 ? until : Date.now() + DAY)
      office.wakeQueues()
    }
    await team.idle()
    const { length } = model.requests
    office.driveTick()
    await team.idle()
    // Neither the day that passed nor another tick has made a request: from here on only the
    // person can set the work going.
    expect(model.requests).toHaveLength(length)
    expect(team.notesOf('ada')).toEqual([NOTE, expect.stringContaining('waits until you write to anyone')])
    expect(team.notices()).toEqual([expect.stringContaining('waits for you')])
    if (cardId) expect(team.taskOf(cardId).waitsFor).toContain('waits for your message')

    model.on(asked, 'Good. That is all.')
    model.on(/\[Task update\]/, 'Good.')
    model.on(/Better now\?/, 'Yes.')
    // A message to another agent is enough. Once ben has his answer, ada's waiting work goes on by
    // itself.
    office.sendUserMessage('ben', 'Better now?')
    await vi.waitFor(() => expect(office.lastReply('ada')).toBe('Good. That is all.'))
  },
)

test('a run whose answers break off waits for the person’s own try', async () => {
  const now = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now })
  const team = await openHeldTeam()
  const { office } = team
  await team.run([{ a: {}, b: { agent: 'ben' } }])
  // Twelve passes, one every five minutes, from 0 to 55.
  for (let minute = 0; minute < 60; minute += 5) {
    vi.setSystemTime(now + minute * MINUTE)
    office.limitReset()
    await team.settle()
    for (const id of team.working()) {
      // `partly` means that an answer began and broke off, which is the only difference from the
      // marks in the tests above. It is what makes the run stop trying.
      team.agentAt(id).unreached = { wasHeard: false, answered: 'partly', text: '' }
      await team.end(id, "Claude couldn't be reached.", false)
    }
  }
  // Two cards at the start and only two more tries after that. Starting both in each of the twelve
  // passes would have made 24.
  expect(team.begun).toHaveLength(4)
  const { autopilot } = office.state
  // The pause counts as one thing that needs the person, however many cards wait behind it.
  expect([team.status(), countNeeds(autopilot, office.board.list)]).toEqual(['paused', 1])
  expect(autopilot.blockers?.[0]?.reason).toMatch(/each try is paid for\. The run waits until you try again/)
  await team.act({ type: 'autopilot_fix', blockerId: 'account', fix: 'carry-on' })
  expect([team.status(), team.working()]).toEqual(['running', ['a', 'b']])
})

test('a review that breaks off again and again while others get their answers ends at last', async () => {
  const team = await openHeldTeam()
  const { office } = team
  const ada = office.mustGet('ada')
  // Each try first notes that the service was reached, as it is when others get their answers, and
  // then fails. That note alone would let the review begin again without end.
  const tried = vi.spyOn(office, 'runTurn').mockImplementation(async () => {
    office.noteReached('claude')
    ada.unreached = { wasHeard: true, answered: 'whole', text: 'Nothing came.' }
    return { ok: false, text: 'Nothing came.' }
  })
  office.enqueue(ada, { prompt: 'Check it.', source: 'task', reviewCardId: 'menu' })
  for (let others = 0; others < 9; others += 1) {
    await team.settle()
    office.noteReached('claude')
  }
  // Nine rounds would allow more, but the fourth try is the last. The reason then stands in the
  // chat as it came, without a promise to go on.
  expect(tried).toHaveBeenCalledTimes(4)
  expect(team.notesOf('ada').at(-1)).toBe('Nothing came.')
})

test('a card goes on where it was after the system has ended its program', async () => {
  const model = await scriptedModel()
  const team = await openTeam()
  team.set({ reviewMode: 'off' })
  // The card's program is killed by its own command in the middle of the work, after it has
  // already said something.
  model.on(/Do menu\./, ['I begin.', tool('Bash', { command: 'kill -9 $PPID' })])
  // The second prompt tells the agent what happened and asks it to continue, so it doesn't begin
  // the card from the start.
  model.on(/ended your program.*continue where you left off/, 'The menu is done.')
  model.on(/\[Task update\]/, 'Good.')
  team.start('menu')
  await team.taskIs('menu', 'done')
  // One note and no error: the card reached `done` without the person doing anything.
  expect(team.notesOf('ada')).toEqual([expect.stringContaining('The work goes on by itself.')])
})
