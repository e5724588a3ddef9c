/** Real turns under a clock that the test sets. It makes the ticks itself, since the turns need real timers. */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setImmediate as nextStep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import { flushSaves } from '../../../src/main/files/store'
import { DAY, HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { officeFrom } from '../../../src/window/app/state/officeState'
import { officeNeeds } from '../../../src/window/focused/needs/officeNeeds'
import { type Business, openBusiness } from '../../kit/business'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hold, scriptedModel, tool } from '../../kit/model'

/**
 * The string has no zone, so it is read in the one that `TZ` names at the time of the call. The
 * same text is therefore another moment once a test has moved from Berlin to New York.
 */
const at = (time: string): number => new Date(`2026-${time}`).getTime()

/** A business in Berlin, where summer time begins on the 29th of March. */
async function openAt(time: string): Promise<Business> {
  // Has to come before `at(time)`, or the opening time would be read in the zone of the machine.
  setEnvironment({ TZ: 'Europe/Berlin' })
  // Only `Date` is faked, and it stands still between calls of `setSystemTime`. Turns and
  // `vi.waitFor` go on with real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: at(time) })
  atEnd(() => vi.useRealTimers())
  return openBusiness()
}

async function tickAt({ office }: Business, time: number): Promise<void> {
  vi.setSystemTime(time)
  office.driveTick()
  // Lets what the tick began get under way. Without this step, `allIdle` could be true before a
  // turn has even started.
  await nextStep()
  await vi.waitFor(() => expect(office.allIdle()).toBe(true))
  await nextStep()
}

test('a standing job that was missed starts once and keeps its hour, and a week later comes the look-back', async () => {
  const model = await scriptedModel()
  // Answers whatever the more specific rules below don't match.
  model.on(/./, 'Fine.')
  model.on(
    /Write the post/,
    tool('mcp__workspace__finish_card', { status: 'done', stakes: 'low' }),
    'Written.',
  )
  model.on(/\[Look back on the week\]/, '## What got done\n\nOne post.')
  const shop = await openAt('03-21T08:00')
  const { office } = shop
  office.setTrustMode('maya', 'trust')
  office.addRoutine('sales', { title: 'Post', brief: 'Write the post.', hireId: 'maya', every: 'day' })
  await tickAt(shop, at('03-21T08:05'))

  // Nine o'clock has come eight times by now, from the 21st to the 28th, but the job starts once.
  await tickAt(shop, at('03-28T10:00'))
  expect(office.state.tasks.list).toMatchObject([{ title: 'Post', status: 'done' }])
  expect(shop.notesOf('maya')).toContain('Started “Post” on its schedule (Every day).')
  // Nine in Berlin is 07:00Z from this day on, and was 08:00Z the day before. Adding 24 hours to
  // the last time would give ten o'clock.
  expect(office.areaById('sales')?.routines?.[0]?.nextAt).toBe(Date.parse('2026-03-29T07:00Z'))
  for (const { id } of office.board.list) office.moveCard(id, 'done')

  // Two ticks, but one request: the second must not ask for the look-back again.
  await tickAt(shop, at('03-28T10:05'))
  await tickAt(shop, at('03-28T10:10'))
  const asked = model.requests.filter(({ text }) => text.includes('[Look back on the week]'))
  expect(asked.map(({ text }) => text)).toEqual([expect.stringContaining('- Sales: “Post” (Maya)')])
  expect(office.notes).toMatchObject([
    { title: expect.stringMatching(/^How the team is doing, .*28/), kind: 'document' },
  ])
  expect(office.state.outputs).toMatchObject([{ agentId: 'lead', tool: 'doc_create' }])
})

test('a standing job starts once a day, also when a missed one is made up for in the morning or after a flight west', async () => {
  const shop = await openAt('03-20T12:00')
  const { office } = shop
  office.held = true
  // Gives the number of tasks so far, not of those that this check started.
  const started = (time: string): number => {
    vi.setSystemTime(at(time))
    office.checkRoutines()
    return office.state.tasks.size
  }
  const post = { title: 'Post', brief: '', hireId: 'maya', every: 'day' } as const
  // The home names the day on which it comes next.
  const next = () => office.areaById('sales')?.routines?.[0]?.nextAt
  vi.setSystemTime(at('03-20T08:00'))
  // `lastAt` says that today's run has taken place, so the next is tomorrow at nine, although nine
  // is still to come today.
  office.addRoutine('sales', { ...post, lastAt: Date.now() })
  expect(next()).toBe(at('03-21T09:00'))
  // At 08:30 on the 22nd, the run missed on the 21st is made up for. It counts as the run of the
  // 22nd, so nothing starts at nine and the next is on the 23rd.
  expect(started('03-22T08:30')).toBe(1)
  expect(next()).toBe(at('03-23T09:00'))
  // A task that hasn't ended would keep the next one back by itself. With it done, the check at
  // nine tests the rule of one run a day.
  for (const task of office.state.tasks.list) office.updateTask(task, { status: 'done' })
  expect(started('03-22T09:00')).toBe(1)
  // From here on `at` reads New York time. 04:05 there is 09:05 in Berlin, so the run of the 23rd
  // starts, and nine o'clock in New York on that same day must not bring another.
  setEnvironment({ TZ: 'America/New_York' })
  expect(started('03-23T04:05')).toBe(2)
  for (const task of office.state.tasks.list) office.updateTask(task, { status: 'done' })
  expect(started('03-23T09:00')).toBe(2)

  // One that had waited for a sign-in goes on in the morning.
  expect(started('03-24T09:00')).toBe(3)
  const { id: taskId = '' } = office.state.tasks.list.at(-1) ?? {}
  // The run of the 24th failed and its card starts again on the 25th at eight, as a fourth task.
  // That counts as the run of the 25th, so the fifth comes on the 26th.
  office.updateTask({ id: taskId }, { status: 'failed' })
  vi.setSystemTime(at('03-25T08:00'))
  office.startCard(office.cardForTask(taskId) ?? expect.unreachable(), { now: true })
  expect(office.state.tasks.size).toBe(4)
  for (const task of office.state.tasks.list) office.updateTask(task, { status: 'done' })
  expect(started('03-25T09:00')).toBe(4)
  expect(started('03-26T09:00')).toBe(5)
})

test('after its first run, a standing job costs its own work alone, and begins anew only once the last one has ended', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  const post = { hire: 'maya', title: 'Post', brief: 'Write it.', rhythm: { every: 'day' } }
  office.proposeWeek({ rows: [post] })
  office.act({ type: 'week_start', rows: ['r1'], choices: {} })
  /** Ends a run as its agent and the person do, and gives what its manager is asked then. */
  const finish = (): readonly string[] => {
    const { id = '' } = office.state.tasks.list.at(-1) ?? {}
    office.endTask(id, { ok: true, text: 'Posted.\nSee Documents.' })
    office.moveCard(office.cardForTask(id)?.id ?? '', 'done')
    office.afterJobDone(office.cardForTask(id) ?? expect.unreachable())
    // Read before the queues are emptied. Emptying them makes the next call give what its own run
    // brought, and nothing older.
    const asked = shop.queueOf('lead')
    for (const { queue } of office.agents.values()) queue.splice(0)
    return asked
  }
  const runsOn = (day: string): number => {
    vi.setSystemTime(at(`${day}T09:05`))
    office.checkRoutines()
    return office.state.tasks.size
  }
  // The job from the plan hasn't ended, so the standing job that is due on the 2nd adds no second
  // one.
  expect(runsOn('06-02')).toBe(1)
  expect(finish()).toEqual([expect.stringContaining('[Task update]'), expect.stringContaining('[Job done]')])
  // The counts are 2, 3 and 4, and these runs ask nothing of the manager. In the array, `runsOn`
  // has to come before `finish`, which ends the task just started.
  for (const [index, day] of ['06-03', '06-04', '06-05'].entries()) {
    expect([runsOn(day), finish()]).toEqual([index + 2, []])
  }
  // The manager gets the later runs as one list instead. It has three of the four, as the first
  // had its own prompts, and takes just the first line of each report, so “See Documents.” is left
  // out.
  expect(office.jobsSince(office.mustGet('lead')).split('\n')).toEqual([
    '[Standing jobs that your team did since then]',
    ...Array.from({ length: 3 }, () => '- “Post” (done): Posted.'),
  ])
})

test('a standing job that had to wait for days begins once on the day on which it can', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  const maya = office.mustGet('maya')
  office.addRoutine('sales', { title: 'Post', brief: '', hireId: 'maya', every: 'day' })
  const runsAt = (time: string): number => {
    vi.setSystemTime(at(time))
    office.checkRoutines()
    return office.state.tasks.size
  }
  expect(runsAt('06-01T09:05')).toBe(1)
  const waiting = await vi.waitFor(() => maya.queue[0] ?? expect.unreachable())
  // The task was started on the 1st but begins on the 3rd, and that day is the one that counts:
  // nine o'clock on the 3rd brings nothing more, and the next run is on the 4th.
  vi.setSystemTime(at('06-03T08:30'))
  office.beginTask(maya, waiting)
  office.updateTask(office.state.tasks.list[0] ?? expect.unreachable(), { status: 'done' })
  // The home names the day on which it comes next.
  expect(office.areaById('sales')?.routines?.[0]?.nextAt).toBe(at('06-04T09:00'))
  expect([runsAt('06-03T09:05'), runsAt('06-04T09:05')]).toEqual([1, 2])
})

/** The jobs that were started are done, and the owner took them. */
const finishJobs = ({ office }: Business): void => {
  for (const { id, status } of office.state.tasks.list) {
    // What was done before keeps its `finishedAt`, as a new one would make old work look recent.
    if (status !== 'queued') continue
    office.updateTask({ id }, { status: 'done', finishedAt: Date.now() })
    office.moveCard(office.cardForTask(id)?.id ?? '', 'done')
  }
  for (const { queue } of office.agents.values()) queue.splice(0)
}

/** Every day a standing job is done at nine. Gives the days on which the manager was asked for a plan. */
const planDays = async (days: number, onDay: (day: number, shop: Business) => void): Promise<number[]> => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  office.addRoutine('sales', { title: 'Inbox', brief: '', hireId: 'maya', every: 'day' })
  const planned: number[] = []
  // One tick an hour from 08:30 on, so tick 1 is the first after nine. A day here runs from one
  // 08:30 to the next: ticks 0 to 23 are day 0.
  for (let tick = 0; tick < days * 24; tick++) {
    vi.setSystemTime(at('06-01T08:30') + tick * HOUR)
    office.driveTick()
    await nextStep()
    if (shop.queueOf('lead').join().includes('[Plan the week]')) {
      await shop.reply('lead', 'Nothing comes to mind.')
      planned.push(Math.floor(tick / 24))
    }
    // 11:30, two hours after the tick that starts the daily job.
    if (tick % 24 === 3) onDay(Math.floor(tick / 24), shop)
    finishJobs(shop)
  }
  // Makes sure that the daily job did run once a day, or the days of planning would prove nothing.
  expect(office.state.tasks.list.filter(({ startedBy }) => startedBy === 'rhythm')).toHaveLength(days)
  return planned
}

test('what comes back every day is no reason to plan the week again, but other work is', async () => {
  // With nothing but the daily job, a plan is asked for once in seven days.
  expect(await planDays(16, () => undefined)).toEqual([0, 7, 14])
  const startOnce = (work: { startedBy: 'suggestion' | 'plan'; routineId?: string }) =>
    planDays(6, (day, { office }) => {
      if (day === 2) office.startJob({ agentId: 'theo', title: 'List', brief: '', ...work })
    })
  // The suggested job ends on day 2, which brings a plan that day instead of on day 7.
  expect(await startOnce({ startedBy: 'suggestion' })).toEqual([0, 2])
  // The first run of a standing job that a plan brought is planned for the times to come as well.
  expect(await startOnce({ startedBy: 'plan', routineId: 'list' })).toEqual([0])
})

test('standing jobs wait for credit as one job each, try again on their days, and go on once a turn went well', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  for (const [title, every] of [
    ['Inbox', 'day'],
    ['Invoices', 'month'],
  ] as const)
    office.addRoutine('sales', { title, brief: '', hireId: 'maya', every })
  const queued = () =>
    office.state.tasks.list.flatMap(({ id, title, status }) => (status === 'queued' ? { id, title } : []))
  const tried: string[][] = []
  for (let day = 0; day < 7; day++) {
    vi.setSystemTime(at('06-01T09:05') + day * DAY)
    office.checkRoutines()
    tried.push(queued().map(({ title }) => title))
    for (const { id } of queued()) office.endTask(id, { ok: false, text: 'Credit balance is too low' })
  }
  // After the first day, Inbox tries again each morning, while the monthly Invoices has no new day
  // within this week.
  expect(tried).toEqual([['Inbox', 'Invoices'], ...Array.from({ length: 6 }, () => ['Inbox'])])
  // Six more tries haven't added a card or a need: the owner sees one of each per standing job.
  expect([office.board.list.length, officeNeeds(officeFrom(office.snapshot())).items.length]).toEqual([2, 2])

  // With the account working again, both go on at once, Invoices included, without waiting for
  // their next day. On the 8th Inbox is still queued, so its new time adds nothing.
  office.noteAccountWorks('claude', Date.now())
  expect(queued()).toHaveLength(2)
  vi.setSystemTime(at('06-08T09:05'))
  office.checkRoutines()
  expect(queued()).toHaveLength(2)
})

test('a standing job that waits for its account stays one job, also when it is planned for a run and fails there', async () => {
  const { office } = await openAt('06-01T08:00')
  office.held = true
  office.addRoutine('sales', { title: 'Inbox', brief: '', hireId: 'maya', every: 'day' })
  const jobs = () => office.board.list.map(({ column }) => column)
  const failOn = (day: number): string => {
    vi.setSystemTime(at('06-01T09:05') + day * DAY)
    office.checkRoutines()
    // Takes the first card, as there should be just one. The callers compare its id to see that a
    // retry stays on the same card.
    const { id = '', taskId = '' } = office.board.list[0] ?? {}
    office.endTask(taskId, { ok: false, text: 'Credit balance is too low' })
    return id
  }
  const cardId = failOn(0)
  office.gatherCards([cardId])
  expect([failOn(1), jobs()]).toEqual([cardId, ['todo']])

  office.saveRun({ status: 'paused', plan: [{ cardId, sprintId: 's', tag: 'auto' }] })
  office.saveCard({ id: cardId, blocked: undefined })
  failOn(2)
  expect(jobs()).toEqual(['todo'])
})

test('a standing job that waits for its turn in a sprint stays one job', async () => {
  const { office } = await openAt('06-01T08:00')
  office.held = true
  office.setSettings({ ...office.settings, autoApproveTasks: true })
  office.sprints = [{ id: 's', goal: '', status: 'active', createdAt: 1, cardIds: [], burndown: [] }]
  office.addRoutine('sales', { title: 'Inbox', brief: '', hireId: 'maya', every: 'day' })
  vi.setSystemTime(at('06-01T09:05'))
  office.checkRoutines()
  const { id = '', taskId = '' } = office.board.list[0] ?? {}
  // Joins the sprint only once its task has started, so the failure finds a card that belongs to
  // one.
  office.saveCard({ id, sprintId: 's' })
  office.endTask(taskId, { ok: false, text: 'Credit balance is too low' })
  expect(office.board.get(id)).toMatchObject({ sprintId: 's', blocked: expect.any(String) })
  for (const day of [1, 2, 3]) {
    vi.setSystemTime(at('06-01T09:05') + day * DAY)
    office.checkRoutines()
  }
  expect(office.board.list.map(card => card.id)).toEqual([id])
})

test('what comes later isn’t paid from the budget of a goal whose jobs are done', async () => {
  const { office } = await openAt('06-01T08:00')
  office.held = true
  const goal = { id: 's', goal: 'Spring', budgetUsd: 2, createdAt: 1, cardIds: ['posts'], burndown: [] }
  office.sprints = [{ ...goal, status: 'active' }]
  office.saveCard({ id: 'posts', title: 'Posts', column: 'done', sprintId: 's' })
  // This job costs 3 dollars and the goal has 2. Had Inbox or Menu joined the goal, whose own card
  // is done, that cost could count against it and pause it.
  const job = office.startJob({ agentId: 'maya', title: 'Inbox', brief: '', startedBy: 'rhythm' })
  office.updateTask(job, { costUsd: 3 })
  office.endTask(job.id, { ok: true, text: 'It is empty.' })
  office.startFromBoard(office.saveCard({ title: 'Menu', assignee: 'theo' }))
  office.checkSprintBudget('s')
  expect(office.board.list.filter(({ sprintId }) => sprintId).map(({ id }) => id)).toEqual(['posts'])
  expect(office.sprintById('s')?.paused).toBeUndefined()
})

test('a standing job starts only where that can be saved, and once the project’s folder is there', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  office.addRoutine('sales', { title: 'Inbox', brief: '', hireId: 'maya', every: 'day' })
  vi.setSystemTime(at('06-01T09:05'))
  const [state, folder] = [dirname(office.stateFile), office.folder]
  for (const place of [state, folder]) {
    // Saves what is still pending, so that no earlier change has to be written while the place is
    // away.
    flushSaves()
    renameSync(place, `${place}-away`)
    // Nothing can be written below a file.
    if (place === state) writeFileSync(place, '')
    office.checkRoutines()
    expect(office.state.tasks.size).toBe(0)
    // The owner hears what a full disk keeps back. A folder that is away has the whole project wait.
    const needs = officeNeeds(officeFrom(office.snapshot())).items
    expect(needs.map(({ sentence }) => sentence)).toEqual(
      place === state ? [expect.stringMatching(/disk is full\. “Inbox” starts by itself once it can\./)] : [],
    )
    expect(shop.openNotices()).toEqual(place === state ? ['unsaved-starts'] : [])
    // A turn of the manager's would wait for the drive for as long as that takes.
    expect(office.autoTurnsBlocked()).toBe(place === folder)
    // Removes the file put in the place of the state's folder, which would be in the way of the
    // rename. In the round for the project's folder there is nothing to remove, which `force`
    // allows.
    rmSync(place, { force: true })
    renameSync(`${place}-away`, place)
  }
  // The job is still due after two checks in vain, so it starts now, and both the mark in the
  // snapshot and the notice go.
  office.checkRoutines()
  expect(office.state.tasks.size).toBe(1)
  expect([office.snapshot().unsavedStarts, shop.openNotices()]).toEqual([undefined, []])
})

test('a clock that ran ahead keeps back no standing job, no plan and no look-back', async () => {
  const shop = await openAt('07-01T08:00')
  const { office } = shop
  office.held = true
  office.addRoutine('sales', { title: 'Inbox', brief: '', hireId: 'maya', every: 'day' })
  office.maybeLookBack()
  vi.setSystemTime(at('07-01T09:05'))
  office.checkRoutines()
  finishJobs(shop)
  office.saveDrive({ planAskedAt: Date.now() })

  // Back by a month. All that was noted in July now lies ahead: the job's next time, the start of
  // the look-back's week and the last request for a plan. Taken as they are, they would hold
  // everything up until July.
  vi.setSystemTime(at('06-01T10:00'))
  office.checkRoutines()
  office.maybeLookBack()
  expect([office.areaById('sales')?.routines?.[0]?.nextAt, office.state.learning.lookBackAt]).toEqual([
    at('06-02T09:00'),
    Date.now(),
  ])
  office.maybePlanWeek('idle')
  expect(shop.queueOf('lead')).toEqual([expect.stringContaining('[Plan the week]')])
})

test('a look-back that fails is tried again a day later, and one that comes ends its week', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  // This first call asks nothing. It sets the start of the week after which a look-back is due.
  office.maybeLookBack()
  shop.start('Menu', { assignee: 'maya' })
  office.updateTask(shop.taskOf('Menu'), { status: 'done', finishedAt: at('06-03T10:00') })
  office.moveCard('Menu', 'done')
  const asked: number[] = []
  // Two chances a day, from the sixth day to the thirteenth. The one on day 7 at 08:00 is exactly
  // a week after the start. It fails, as does that of day 8, and the third is answered on day 9.
  // The chances at 20:00 come too soon after a failure.
  for (let day = 6; day < 14; day++) {
    for (const hour of [8, 20]) {
      vi.setSystemTime(at('06-01T00:00') + day * DAY + hour * HOUR)
      if (!office.maybeLookBack()) continue
      asked.push(day)
      // The manager may not get to it for a day, in which the owner asks too.
      vi.setSystemTime(Date.now() + DAY)
      expect([office.maybeLookBack(), office.maybeLookBack({ asked: true })]).toEqual([false, false])
      // Puts the clock back, so that the reply comes at the hour of the request and the next try
      // counts from there.
      vi.setSystemTime(Date.now() - DAY)
      await shop.reply('lead', asked.length > 2 ? 'All is well.' : undefined)
    }
  }
  expect([asked, office.notes.length]).toEqual([[7, 8, 9], 1])
})

test('a look at the Advanced view doesn’t put off the look-back', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  office.maybeLookBack()
  shop.start('Menu', { assignee: 'maya' })
  office.updateTask(shop.taskOf('Menu'), { status: 'done', finishedAt: at('06-03T10:00') })
  office.moveCard('Menu', 'done')
  vi.setSystemTime(at('06-06T08:00'))
  // Five days into the week, the view goes to Advanced and back. Had that begun the week anew, the
  // look-back would be due on the 13th and not on the 8th.
  for (const view of ['developer', 'simple'] as const) {
    setAppView(view)
    office.followView({ isShown: true })
    office.maybeLookBack()
  }
  vi.setSystemTime(at('06-08T08:00'))
  expect(office.maybeLookBack()).toBe(true)
})

test('a plan or a look-back that the owner stops isn’t asked for again, as one that failed is', async () => {
  const model = await scriptedModel()
  const [plan, lookBack] = [hold(), hold()]
  model.on(/\[Plan the week\]/, plan, 'Never heard.')
  model.on(/\[Look back on the week\]/, lookBack, 'Never heard.')
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  // Waits until the model has been reached, so that the stop hits a turn under way and not one
  // still in the queue.
  const stop = async ({ reached }: ReturnType<typeof hold>): Promise<void> => {
    await reached
    office.act({ type: 'stop', agentId: 'lead' })
    await vi.waitFor(() => expect(office.mustGet('lead').running).toBe(false))
  }
  office.askForPlan('Everyone has been idle.', () => undefined)
  await stop(plan)
  // To be stopped counts as an answer, so there is nothing new to plan until other work comes.
  expect(office.hasNewToPlan()).toBe(false)

  shop.start('Menu', { assignee: 'maya' })
  office.updateTask(shop.taskOf('Menu'), { status: 'done', finishedAt: Date.now() })
  office.moveCard('Menu', 'done')
  // A job has been done and the last look-back lies a week back, so one is due at once.
  office.saveLearning({ lookBackAt: Date.now() - 7 * DAY })
  expect(office.maybeLookBack()).toBe(true)
  await stop(lookBack)
  // The request has to be settled first. While it is pending, `maybeLookBack` would give false for
  // that reason alone.
  await vi.waitFor(() => expect(office.state.learning.lookBackAskedAt).toBeUndefined())
  expect(office.maybeLookBack()).toBe(false)
})

test('no week is planned while a teammate’s agent is at work, and the plan knows the open cards', async () => {
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  office.held = true
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  // A card in `doing` whose task this office doesn't have, which makes it the work of a teammate's
  // agent.
  shop.put('Menu', { column: 'doing', assignee: 'maya', taskId: 'theirs', updatedAt: Date.now() })
  shop.put('Flyer', { updatedAt: Date.now() })
  vi.setSystemTime(at('06-01T08:30'))
  office.maybePlanWeek('idle')
  expect(shop.queueOf('lead')).toEqual([])
  shop.put('Menu', { column: 'done', updatedAt: Date.now() })
  // Menu is done just now, so the team hasn't been idle long enough. 25 minutes later the request
  // comes, and it names Flyer, which is still open.
  office.maybePlanWeek('idle')
  expect(shop.queueOf('lead')).toEqual([])
  vi.setSystemTime(at('06-01T08:55'))
  office.maybePlanWeek('idle')
  expect(shop.queueOf('lead')).toEqual([expect.stringContaining("so don't plan them again: “Flyer”")])
})

test('a business left alone for a day costs one planning turn', async () => {
  const model = await scriptedModel()
  model.on(/\[Plan the week\]/, 'Nothing comes to mind.')
  const shop = await openAt('06-01T08:00')
  // 288 ticks, five minutes apart. The first plan brought nothing, and that has to hold for the
  // rest of the day.
  for (let tick = 0; tick < 24 * 12; tick++) await tickAt(shop, at('06-01T08:00') + tick * 5 * MINUTE)
  expect(model.requests).toHaveLength(1)
  expect(shop.office.chatOf('lead').list).toEqual([])
})

test('a plan that comes long after the chat costs none of that, and both hear of the other', async () => {
  const model = await scriptedModel()
  model.on(/./, 'Fine.')
  const shop = await openAt('06-01T08:00')
  const { office } = shop
  const rows = [{ hire: 'maya', title: 'Flyer', brief: 'Write it.' }]
  model.on(/\[Plan the week\]/, tool('mcp__office__propose_week', { rows }), 'Planned.')
  const say = async (text: string) => {
    office.act({ type: 'send', agentId: 'lead', text })
    await shop.idle()
    return model.requests.at(-1)
  }
  await say('The oven is green.')
  await say('And the door is blue.')
  vi.setSystemTime(at('06-01T10:00'))
  office.askForPlan('Everyone has been idle.', () => undefined)
  await shop.idle()
  const asked = model.requests.find(({ text }) => text.includes('[Plan the week]'))
  expect(asked?.text).toMatch(
    /User: The oven is green\.[^]*User: And the door is blue\.[^]*\[Plan the week\]/,
  )
  // The chat comes along as the short transcript matched above. If the plan also went on in the
  // chat's own conversation, the sentence would be found twice.
  expect(JSON.stringify(asked?.body.messages).match(/The oven is green/g)).toHaveLength(1)

  const talk = await say('What have you planned?')
  expect(talk?.text).toMatch(/\[Plan\] You planned this week[^]*“Flyer”[^]*What have you planned\?/)
  // The chat learns what was planned from a note, without carrying the prompt that asked for it.
  expect(JSON.stringify(talk?.body.messages)).not.toContain('[Plan the week]')
})

test('the 40th automatic turn pauses the drive until Keep going, or until midnight', async () => {
  const model = await scriptedModel()
  model.on(/\[Plan the week\]/, 'Nothing comes to mind.')
  const shop = await openAt('06-01T20:00')
  const { office, events } = shop
  office.dollarCapOff = () => true // As on a plan. The scripted model is reached by a key.
  const countUpTo = (count: number): void => {
    while (office.autoToday() < count) office.countAutoTurn()
  }
  countUpTo(39)
  // The tick asks for a plan, which is the 40th automatic turn and sets off the pause.
  await tickAt(shop, at('06-01T20:30'))
  expect(office.snapshot()).toMatchObject({ autoPaused: true, autoToday: 40 })
  // While paused, not even a look-back that the owner asks for begins.
  expect([office.maybeLookBack({ asked: true }), shop.openNotices()]).toEqual([false, ['auto-pause']])
  office.act({ type: 'auto_continue' })
  expect([office.autoTurnsBlocked(), shop.openNotices()]).toEqual([false, []])

  // Keep going is good for another 40: the question returns at 80, and the 81st turn doesn't
  // repeat it.
  countUpTo(81)
  expect(shop.notices()).toEqual(
    [40, 80].map(n => `Your team has started ${n} things on its own today. Keep going?`),
  )
  // Four hours after 20:00 it is midnight. The new day ends the pause without a tap, takes back
  // the notice and sends the window a snapshot that says so.
  await tickAt(shop, at('06-01T20:00') + 4 * HOUR)
  expect(events.findLast(event => event.type === 'snapshot')?.snapshot.autoPaused).toBeUndefined()
  expect([office.autoTurnsBlocked(), shop.openNotices()]).toEqual([false, []])
})
