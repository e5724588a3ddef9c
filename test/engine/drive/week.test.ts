/*
 * Plays out how a week's plan, standing jobs and finished work become tasks, cards and prompts for
 * the manager. Each test opens its own business with `held` on and reads the prompts from the
 * queues, where it can also answer or drop them. It acts as the manager through the office tools
 * or as the owner through `office.act`, or calls the office directly, then checks the state, the
 * notes and the queues. The app view lives outside the office, so the tests that switch it
 * register its return to the simple view with `atEnd`.
 */
import { cpSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import { flushSaves, liveFile } from '../../../src/main/files/store'
import type { View } from '../../../src/shared/app/view'
import { MINUTE } from '../../../src/shared/basics/durations'
import { type Business, openBusiness } from '../../kit/business'
import { atEnd } from '../../kit/cleanup'

/**
 * `more` is spread last, so it adds optional fields such as `size` or `rhythm` and would also win
 * over the three set here.
 */
const row = (hire: string, title: string, more: object = {}) => ({
  hire,
  title,
  brief: `Do ${title}.`,
  ...more,
})

const jobs = ({ office }: Business): readonly string[] => office.state.tasks.list.map(({ title }) => title)

test('a plan waits for Start, which starts the rows left on and keeps their rhythms', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  expect(await call('propose_week', { rows: [row('lead', 'Alone')] })).toMatch(/^✗ No hire with id lead\./)
  // This plan is there to be replaced. Its id is kept to prove further down that a late Start for
  // it does nothing.
  await call('propose_week', { rows: [row('maya', 'Old')] })
  const replaced = office.state.week?.id

  // The unknown hire costs its row, but not the plan. Ids are given after that, so Post is `r1`,
  // List `r2` and Off `r3`, while the choices below count the rows as proposed, from 1.
  const rows = [
    row('nobody', 'Lost'),
    row('MAYA', 'Post', { repeatAs: 'Weekly post' }),
    row('theo', 'List', { size: 'small' }),
    row('theo', 'Off'),
  ]
  const options = [{ label: 'Never' }, { label: 'Twice', rhythm: { every: 'week', times: 2 } }]
  // Row 2 is Post, so the first choice ends up with `r1`. Row 1 was dropped with its hire, so the
  // second choice has no row. The blank and the small letter in ` twice` still have to match the
  // label `Twice`.
  const choices = [2, 1].map(n => ({ text: 'How often?', options, recommended: ' twice', row: n }))
  expect(await call('propose_week', { rows, choices })).toContain('(left out nobody: not on the team)')
  const { week } = office.state
  // The small job counts as quick and moves to the front, but keeps the id from its old place,
  // `r2`.
  expect(week?.rows.map(({ id, quick }) => [id, quick])).toEqual([
    ['r2', true],
    ['r1', undefined],
    ['r3', undefined],
  ])
  expect(week?.choices.map(({ rowId }) => rowId)).toEqual(['r1', undefined])
  expect(shop.openNotices()).toEqual([`week:${week?.id}`])

  // The replaced id starts nothing, the current one starts two jobs, and its repeat adds none. The
  // count is checked before each Start, so it reads 0, 0 and 2, and the list after the loop shows
  // that the third left it at two.
  for (const planId of [replaced, week?.id, week?.id]) {
    expect(jobs(shop)).toHaveLength(office.state.week?.status === 'open' ? 0 : 2)
    // Without `r3`, Off doesn't start. Without an answer to `c1`, its recommended option Twice
    // holds, and that option's rhythm is what makes Post come back.
    office.act({ type: 'week_start', planId, rows: ['r1', 'r2'], choices: { c2: 'Never' } })
  }
  expect(office.state.tasks.list).toMatchObject([
    { title: 'List', status: 'queued', startedBy: 'plan', stakes: 'low' },
    { title: 'Post', brief: 'Do Post.\n\nThe owner chose:\n- How often? Twice\n- How often? Never' },
  ])
  // The title comes from `repeatAs`, not from the row, and `MAYA` in the plan has become the
  // hire's real id.
  expect(office.areaById('sales')?.routines).toMatchObject([
    {
      title: 'Weekly post',
      hireId: 'maya',
      times: 2,
      lastAt: expect.any(Number), // The plan's Start has just begun the first one.
      brief: expect.stringContaining('comes back mondays and thursdays'),
    },
  ])
  expect(shop.openNotices()).toEqual([])
  expect(await readFile(office.stateFile, 'utf8')).toContain('"status":"started"')
  // A `quick` that the proposal brings along isn't taken over, whereas `size: 'small'` led to it
  // above.
  await call('propose_week', { rows: [row('maya', 'Later', { quick: true })] })
  expect(office.state.week?.rows[0]?.quick).toBeUndefined()
})

test('a kill between the saves of the board and of the tasks leaves no job that nothing works on', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  await call('propose_week', { rows: [row('maya', 'Post'), row('theo', 'List')] })
  office.saveCard({ id: 'menu', title: 'Menu', assignee: 'maya', column: 'todo' })
  // What still waits to be saved has to be on disk before the copies are made, or they would lack
  // the plan and the Menu card.
  flushSaves()
  const kept = [office.stateFile, liveFile(office.stateFile)]
  for (const file of kept) cpSync(file, `${file}.before`, { preserveTimestamps: true })

  // Sets the saves below apart in time from the copied ones, whose file times `preserveTimestamps`
  // keeps.
  await pause(20)
  office.delegateCard('menu', 'maya')
  office.act({ type: 'week_start', rows: ['r1', 'r2'], choices: {} })
  expect(office.board.inColumn('doing')).toHaveLength(3)
  office.disposed = true
  flushSaves()
  // Only the state files go back. The board keeps its later save, so it has three cards in `doing`
  // for tasks that the state knows nothing of.
  for (const file of kept) cpSync(`${file}.before`, file, { preserveTimestamps: true })
  const { office: again } = await shop.reopen()
  expect(again.state.week?.status).toBe('open')
  expect(again.board.list.map(({ title, column, taskId }) => [title, column, taskId])).toEqual([
    ['Menu', 'todo', undefined],
  ])
})

test('a job comes back only where a team keeps it', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // Without the Sales team, the row has to name a team itself before its job can come back.
  office.state.areas = office.state.areas.filter(({ id }) => id !== 'sales')
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  const books = row('maya', 'Books', { rhythm: { every: 'week' } })
  expect(await call('propose_week', { rows: [books] })).toMatch(/^✗ “Books” can't come back: .*\(Finance\)/)
  await call('propose_week', { rows: [{ ...books, team: 'Finance team' }] })
  office.act({ type: 'week_start', rows: ['r1'], choices: {} })
  expect(office.areaById('finance')?.routines).toMatchObject([{ title: 'Books', hireId: 'maya' }])
})

test('no plan has a standing job done once more, but one can change how often it comes back', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  office.addRoutine('sales', { title: 'Weekly post', brief: '', hireId: 'maya', every: 'day' })
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  const propose = (rhythm: object) =>
    call('propose_week', {
      rows: [row('theo', 'List'), row('maya', 'Post', { repeatAs: 'weekly post', rhythm })],
    })
  // The same hire, name (but for a capital) and rhythm would just do the standing job once more.
  // The whole plan is refused for it, List included. A weekly rhythm is a change, so the same rows
  // pass then.
  expect(await propose({ every: 'day' })).toMatch(/^✗ Already a standing job, .*: “Post”\./)
  expect(office.state.week).toBeUndefined()
  await propose({ every: 'week' })
  expect(office.state.week?.rows).toHaveLength(2)
})

test('a job that the owner wants just this once doesn’t come back, whatever its row says', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  const rhythm = { every: 'week' }
  const rows = ['Post', 'Report'].map(title => row('maya', title, { rhythm }))
  const choices = [
    { text: 'How often?', options: [{ label: 'Every week', rhythm }, { label: 'Just this once' }], row: 1 },
    // This one doesn't set how often.
    { text: 'For whom?', options: [{ label: 'Guests' }, { label: 'The press' }], row: 2 },
  ].map(choice => ({ ...choice, recommended: choice.options[0]?.label }))
  await call('propose_week', { rows, choices })
  // One option of `c1` has a rhythm, so this choice decides how often Post comes back, and picking
  // the option without one ends that. `c2` has no such option, so Report keeps the rhythm of its
  // row.
  office.act({ type: 'week_start', rows: ['r1', 'r2'], choices: { c1: 'Just this once' } })
  expect(jobs(shop)).toHaveLength(2)
  expect(office.areaById('sales')?.routines).toMatchObject([{ title: 'Report' }])
})

test('the plan for a setup is asked for again only when its turn failed', async () => {
  const shop = await openBusiness({ held: true, isNew: true })
  const { office } = shop
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  const areas = ['Kitchen', 'Shop'].map(name => ({ name, covers: '' }))
  await call('propose_setup', { areas, reasoning: '' })
  office.act({ type: 'proposal_decision', proposalId: office.state.proposals[0]?.id ?? '', approve: true })
  // `undefined` makes the turn fail, while the text ends it well, though without a plan. The
  // second round waits for the new request that the failure brings. After that round the queue has
  // to stay empty.
  for (const reply of [undefined, 'Nothing comes to mind.']) {
    await vi.waitFor(() => expect(shop.queueOf('lead').join()).toContain('[Plan the week]'))
    await shop.reply('lead', reply)
    await vi.waitFor(() => expect(office.state.drive.planningSetup).toBeUndefined())
    // Puts the last request 31 minutes back, so that its being recent can't be what keeps a new
    // one away.
    office.saveDrive({ planAskedAt: Date.now() - 31 * MINUTE })
    office.maybePlanWeek('setup')
  }
  expect(shop.queueOf('lead')).toEqual([])
})

test('who switches to the Advanced view hears once which standing jobs wait meanwhile', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  atEnd(() => setAppView('simple'))
  const look = (view: View): void => {
    setAppView(view)
    office.followView({ isShown: false })
  }
  look('developer')
  for (const title of ['Inbox', 'Post'])
    office.addRoutine('sales', { title, brief: '', hireId: 'maya', every: 'day' })
  office.routinePause('sales', office.areaById('sales')?.routines?.[1]?.id ?? '', true)
  // This switches to the Advanced view twice, yet one note comes. It leaves out Post, which is
  // paused and wouldn't start in either view.
  for (const view of ['simple', 'developer', 'simple', 'developer'] as const) look(view)
  expect(shop.notesOf('lead')).toEqual([
    "“Inbox” doesn't start while you're in the Advanced view. It goes on once you switch back to the Focused view.",
  ])
})

test('what the manager was to do unasked doesn’t begin once the owner has left the Focused view', async () => {
  const { office, queueOf } = await openBusiness({ held: true })
  atEnd(() => setAppView('simple'))
  const heard = vi.fn<(reply?: string) => void>()
  // Nobody asked for this plan, so it goes once the view has changed, and its callback hears that
  // without a reply. The look-back carries `asked` and stays.
  office.askForPlan('Everyone has been idle.', heard)
  office.maybeLookBack({ asked: true })
  setAppView('developer')
  office.followView({ isShown: true })
  await office.nextItem(office.mustGet('lead'))
  expect(queueOf('lead')).toEqual([expect.stringContaining('[Look back on the week]')])
  await vi.waitFor(() => expect(heard).toHaveBeenCalledExactlyOnceWith(undefined, undefined))
})

test('a standing job never piles up, and a team keeps its latest four', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // E is the fifth, so A drops out and the manager hears of it. Then `b` replaces B, as capitals
  // don't count, and goes to the end. That leaves four, so no second note follows.
  for (const title of ['A', 'B', 'C', 'D', 'E', 'b'])
    office.addRoutine('sales', { title, brief: '', hireId: 'gone', every: 'day' })
  const routines = () => office.areaById('sales')?.routines ?? []
  expect(routines().map(({ title }) => title)).toEqual(['C', 'D', 'E', 'b'])
  expect(shop.notesOf('lead')).toEqual([
    "“A” won't come back by itself any more: the Sales team keeps only its latest 4 standing jobs.",
  ])
  const { id = '' } = routines()[0] ?? {}
  const comeDue = (): void => {
    office.changeRoutine('sales', id, { nextAt: 0 })
    office.checkRoutines()
  }
  // What came due during a pause doesn't start, and resuming doesn't make up for it.
  office.routinePause('sales', id, true)
  comeDue()
  office.routinePause('sales', id, false)
  office.checkRoutines()
  expect(jobs(shop)).toEqual([])
  // The first task hasn't ended, so coming due again starts no other, but `nextAt` still moves on.
  // As there is no hire `gone`, the job goes to `maya`.
  comeDue()
  comeDue()
  expect(office.state.tasks.list).toMatchObject([{ title: 'C', agentId: 'maya', startedBy: 'rhythm' }])
  expect(routines()[0]?.nextAt).toBeGreaterThan(Date.now())
})

test('the manager does what was agreed with a hire who has left a team empty', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  await shop.beginTurn('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  await call('propose_week', { rows: [row('maya', 'Post'), row('theo', 'List')] })
  office.addRoutine('finance', { title: 'Books', brief: '', hireId: 'maya', every: 'day' })
  office.changeRoutine('finance', office.areaById('finance')?.routines?.[0]?.id ?? '', { nextAt: 1 })
  for (const id of ['maya', 'theo']) rmSync(join(office.folder, `.halvo/agents/${id}.md`))
  office.takeInChoice()

  office.act({ type: 'week_start', rows: ['r1', 'r2'], choices: {} })
  office.checkRoutines()
  // Both rows of the plan and the routine that is due fall to the manager, rather than being
  // dropped with their hires.
  expect(office.state.tasks.list.map(({ title, agentId }) => [title, agentId])).toEqual(
    ['Post', 'List', 'Books'].map(title => [title, 'lead']),
  )

  // It needs no turn to read its own report.
  office.endTask(office.state.tasks.list[0]?.id ?? '', { ok: true, text: 'Posted.' })
  expect(shop.queueOf('lead').join()).not.toContain('[Task update]')
  expect(office.state.inbox.get('lead')?.at(-1)).toMatch(/^\[Task update\] Sam finished the task "Post"/)
})

test('the tick comes after 15 seconds and every five minutes, and leaves alone what the owner hasn’t opened in the Focused view', async () => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const { office, queueOf } = await openBusiness({ held: true })
  // Faked once the business is open, so that opening it has real timers. `setInterval` isn't among
  // them, so the ticks counted here have to come from `setTimeout`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  atEnd(() => vi.useRealTimers())
  const tick = vi.spyOn(office, 'driveTick')
  office.startDrive()
  // Two ticks fit in, at 0:15 and at 5:00. Counted from the first tick, the five minutes would end
  // at 5:15.
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  expect([tick.mock.calls.length, office.state.learning, queueOf('lead')]).toEqual([2, {}, []])
  setAppView('simple')
  office.followView({ isShown: false })
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect([office.state.learning.since, queueOf('lead')]).toEqual([expect.any(Number), []])
  // The idle time counts from here on: 15 minutes bring no request yet, 25 do.
  office.noteSeen()
  await vi.advanceTimersByTimeAsync(15 * MINUTE)
  expect(queueOf('lead')).toEqual([])
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  expect(queueOf('lead')).toEqual([expect.stringContaining('Everyone has been idle')])
})

test('only the turn after a finished job may start a next step, once, and none that is the owner’s', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  const manager = office.mustGet('lead')
  const { call } = await shop.toolsOf('lead', 'office')
  const next = (brief: string) => call('start_next', { title: 'More', brief })
  // `afterJobDone` is called twice, as the second call must not queue another prompt for the same
  // job.
  const finish = (cardId: string): void => {
    office.updateTask(shop.taskOf(cardId), { status: 'done' })
    office.moveCard(cardId, 'done')
    office.afterJobDone(shop.cardOf(cardId))
    office.afterJobDone(shop.cardOf(cardId))
  }
  await shop.beginTurn('lead')
  shop.start('menu', { assignee: 'maya' })
  finish('menu')
  expect(await next('Write on.')).toMatch(/^✗ Not now/)
  expect(shop.queueOf('lead')).toEqual([expect.stringContaining('If the plan for the Sales team has')])
  // Takes the prompt out of the queue and begins the turn with it, which is what allows a next
  // step.
  await shop.beginTurn('lead', manager.queue.shift())
  expect(await next('Set the price.')).toMatch(/^✗ That touches money/)
  // The refusal over money hasn't used up the turn's one start, so the first call goes through and
  // the second doesn't.
  expect([await next('Write on.'), await next('Again.')]).toEqual([
    'Started “More”.',
    expect.stringMatching(/^✗ Not now/),
  ])

  // This ends the job that was itself a next step. Its prompt allows no further one, so the chain
  // stops here.
  finish(office.cardForTask(office.state.tasks.list.at(-1)?.id)?.id ?? '')
  expect(manager.queue).toMatchObject([
    { prompt: expect.stringContaining("Don't start anything."), nextStep: undefined },
  ])
  // One prompt waits already, so three more finished jobs would make four, but the queue stays at
  // three.
  for (const id of ['a', 'b', 'c']) {
    shop.start(id, { assignee: 'theo' })
    finish(id)
  }
  expect(manager.queue).toHaveLength(3)
})

test('a tapped suggestion starts for its team’s lead, or else is a request to the manager and no answer', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  shop.start('menu', { assignee: 'lead' })
  await vi.waitFor(() => expect(shop.queueOf('lead')).toHaveLength(1))
  // With its turn dropped and a question open, the manager's task waits for an answer, for which
  // the next message to the manager could be mistaken.
  office.dropTurns(shop.taskOf('menu'))
  office.parkInput(shop.taskOf('menu').id, { reason: 'asked', question: 'Which soup?' })
  office.suggestNext(['Sales', 'Finance', 'Other'].map(area => ({ title: area, brief: 'Do it.', area })))
  const [sales, finance] = office.state.suggestions
  // Sales is tapped twice but starts once, for `maya`. Finance becomes a message to the manager,
  // and the first task has to stay at `input`, as that message says nothing about the soup.
  for (const tapped of [sales, sales, finance]) office.act({ type: 'suggestion_start', id: tapped?.id ?? '' })
  expect(office.state.tasks.list).toMatchObject([
    { status: 'input' },
    { agentId: 'maya', startedBy: 'suggestion' },
  ])
  expect(shop.queueOf('lead')).toEqual(['Please start this now: Finance. Do it.'])
  expect(office.state.suggestions).toMatchObject([{ title: 'Other' }])
})
