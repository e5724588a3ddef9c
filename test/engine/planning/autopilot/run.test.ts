/** Which of a run's cards start when, and how the run knows that it waits or is over. */
import { DAY } from '../../../../src/shared/basics/durations'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { flushSaves } from '../../../../src/main/files/store'
import { setAppView } from '../../../../src/main/basics/appView'
import type { View } from '../../../../src/shared/app/view'
import type { BoardCard } from '../../../../src/shared/board/board'
import { shell } from '../../../kit/branches'
import { atEnd } from '../../../kit/cleanup'
import { type HeldTeam, openHeldTeam, planOf, restart } from '../../../kit/heldTurns'

let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam({ autopilotCheckpoints: 'none' })
})

const summary = () => team.office.state.autopilot.summary
const lastNote = () => team.notesOf('lead').at(-1)

test('cards run phase by phase, one for each agent, within the limit and apart from each other’s files', async () => {
  const ben = { agent: 'ben' }
  // a and b go to ada, d and e to cy. c has an agent of its own, but edits the file of a, so it
  // has to wait although ben is free.
  await team.run([
    { a: {}, b: {}, c: { ...ben, files: ['a.md'] }, d: { agent: 'cy' }, e: { agent: 'cy' } },
    { f: ben },
  ])
  expect(team.working()).toEqual(['a', 'd'])
  await team.end('d')
  expect(team.working()).toEqual(['a', 'e'])
  await team.end('e')
  expect(team.cardOf('c').overlapWait).toBe('Waiting: touches a.md, which “a” is editing')
  await team.end('a')
  expect(team.cardOf('c').overlapWait).toBeUndefined()
  await team.end('c')
  // ben is idle again, but his f belongs to the second phase, which opens once b has ended.
  expect(team.working()).toEqual(['b'])
  await team.end('b')
  await team.end('f')
  expect(lastNote()).toBe('Autopilot finished: 6 done, 0 waiting on you, 0 skipped, $0.00.')
  expect(team.office.state.autopilot.history).toMatchObject([{ sprints: ['Phase 1', 'Phase 2'], capUsd: 20 }])
})

test('a card that is still being made ready counts against the limit', async () => {
  const { office } = team
  // Never resolves, so a started card stays in preparation for the whole test.
  office.ensureWorktree = () => new Promise(() => undefined)
  await team.plan([{ a: {}, b: { agent: 'ben' }, c: { agent: 'cy' } }])
  office.act({ type: 'autopilot_run' })
  // A second look for work while a and b are still being made ready. They hold both places, so c
  // stays out although cy has nothing to do; counting agents at work alone would let it in.
  office.pumpSprints()
  expect(office.board.idsIn('doing')).toEqual(['a', 'b'])
})

test('a card’s task is on the board’s file before anything else could save it', async () => {
  await team.plan([{ a: {} }])
  // Calls the office directly and reads the file in the same breath, with no await between: the
  // task's id has to be written within the call itself. If it came with a later save, a crash in
  // between would leave a task that no card knows of.
  team.office.act({ type: 'autopilot_run' })
  expect(readFileSync(join(team.office.dataDir, 'board.json'), 'utf8')).toContain(team.taskOf('a').id)
})

test('a run starts nothing on a full disk, and goes on with room', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const place = dirname(team.office.stateFile)
  await team.plan([{ a: {} }])
  // Saves still pending are written first, while the folder is there.
  flushSaves()
  // Puts a plain file where the folder was, so that whatever is written below that path fails,
  // much as on a full disk. The run stays “running” with nothing at work, because a start that
  // can't be saved isn't made.
  renameSync(place, `${place}-full`)
  writeFileSync(place, '')
  await team.act({ type: 'autopilot_run' })
  expect([team.working(), team.status()]).toEqual([[], 'running'])
  rmSync(place)
  renameSync(`${place}-full`, place)
  // The return of the folder is no event that the office hears of, so the test has it look again.
  team.office.pumpSprints()
  await team.settle()
  expect(team.working()).toEqual(['a'])
})

test('a run says once that it waits, opens the next phase meanwhile, and goes again with the answer', async () => {
  await team.run([{ a: {}, b: { after: ['a'] }, c: { tag: 'needs-you' } }, { d: {} }])
  await team.park('a')
  // In the first phase a asks, b waits for a, and c is the person's. Nothing there can move
  // without the person, so the second phase opens.
  expect(team.working()).toEqual(['d'])
  await team.end('d')
  const events = team.events.length
  // Looking again with nothing changed must send no event, or the person would be told the same
  // thing over and over. The (2) in the one notice stands for a and c.
  team.office.pumpSprints()
  expect(team.events.slice(events)).toEqual([])
  expect(team.notices().filter(text => text.includes('waiting on you'))).toEqual([
    'The plan is waiting on you (2)',
  ])
  expect(team.office.state.autopilot.blockers).toMatchObject([{ cardId: 'a', kind: 'question', unblocks: 1 }])

  // The waiting is remembered across the restart, and so is that it was told: no notice comes
  // again.
  team = await restart(team)
  expect([team.status(), team.notices()]).toEqual(['waiting', []])
  await team.fix('a', 'answer', 'Yes')
  expect([team.working(), lastNote(), summary()]).toEqual([['a'], 'Autopilot is going again.', undefined])
  await team.end('a')
  await team.end('b')
  // c is the last thing that the run waits for. With it gone there is nobody left to ask, and the
  // run ends.
  await team.act({ type: 'card_delete', id: 'c' })
  expect(team.status()).toBe('finished')
})

test('what the person stopped stays stopped until they try it again', async () => {
  await team.run([{ a: {} }])
  await team.act({ type: 'stop', agentId: 'ada' })
  expect([team.working(), team.status(), team.entryOf('a')?.failed]).toEqual([
    [],
    'waiting',
    'You stopped it.',
  ])
  await team.fix('a', 'try-again')
  expect([team.working(), team.blockers()]).toEqual([['a'], []])

  // Or until they put it in a plan again, as with what they undid.
  await team.end('a')
  // Undoing a card doesn't put it back to work, so the run is still over. Being in a new plan is
  // what lets it start again.
  await team.act({ type: 'card_undo', id: 'a' })
  expect([team.status(), team.working()]).toEqual(['finished', []])
  await team.run([{ a: {} }])
  expect([team.working(), team.blockers()]).toEqual([['a'], []])
})

test('a plan’s start begins what the person stopped or took off the queue while it was a draft', async () => {
  await team.plan([{ a: { assignee: 'ada' }, b: { assignee: 'ada' } }])
  // Both are ada's, so a is at work and b stands in her queue. That gives the two ways of taking
  // back a start that follow: a stop for a, a removal for b.
  for (const id of ['a', 'b']) await team.office.startCardFromBoard(id)
  await team.settle()
  await team.act({ type: 'task_remove', taskId: team.taskOf('b').id }, { type: 'stop', agentId: 'ada' })
  // Ticking the cards again changes the draft and starts nothing; that is left to the run.
  const ticks = ['a', 'b'].map(cardId => ({ type: 'autopilot_select', cardId, selected: true }) as const)
  await team.act(...ticks)
  expect(team.working()).toEqual([])
  await team.act({ type: 'autopilot_run' })
  expect([team.working(), team.blockers()]).toEqual([['a'], []])
  await team.end('a')
  expect(team.working()).toEqual(['b'])
})

test('a paused run asks no more about a card that the person has started themselves', async () => {
  await team.run([{ a: {} }])
  await team.act({ type: 'stop', agentId: 'ada' })
  await team.act({ type: 'autopilot_pause' })
  expect(team.blockers()).toEqual(['a failed'])
  // The blocker “a failed” goes as soon as a is at work again by hand. The run itself stays
  // paused, since nobody resumed it.
  await team.office.startCardFromBoard('a')
  await team.settle()
  expect([team.status(), team.working(), team.blockers()]).toEqual(['paused', ['a'], []])
})

test('a card doesn’t hold back the one it waits for, and what a parked card holds back waits on the person', async () => {
  const { office } = team
  await team.run([{ a: {}, b: { agent: 'ben', files: ['a.md'] }, c: { agent: 'cy', files: ['a.md'] } }])
  // a and b edit the same file, so a would normally keep b from starting. But a now waits for b,
  // and if the file counted as well, neither could move.
  office.park(team.cardOf('a'), team.taskOf('a'), ['b'], { reason: 'Needs it', kind: 'parked' })
  await team.end('a')
  expect(team.working()).toEqual(['b'])
  await team.end('b')
  // a has gone on after b and stops with a question. c is held up by its file, so the one question
  // is all that the run has to ask.
  await team.park('a')
  expect([team.status(), team.blockers()]).toEqual(['waiting', ['a question']])
})

test('a card goes on without the one that the person has it wait for no longer', async () => {
  await team.run([{ a: {}, b: { agent: 'ben', after: ['a'] } }])
  await team.park('a')
  expect(team.working()).toEqual([])
  // By now the plan's `after` is a link on the card itself, so emptying `blockedBy` takes it away,
  // and b starts while a is still parked.
  await team.act({ type: 'card_save', card: { id: 'b', blockedBy: [] } })
  expect(team.working()).toEqual(['b'])
})

test('a card behind a parked one outside the run shows as stuck, and can be started all the same', async () => {
  // Started outside any plan and without files. As nobody can tell what it touches, nothing may
  // run beside it, and parked it holds up the run for good.
  team.start('other', { assignee: 'ben' })
  await team.settle()
  await team.park('other')
  await team.run([{ a: {} }])
  expect(team.office.state.autopilot.blockers).toMatchObject([
    { kind: 'stuck', reason: 'Waiting: “other” lists no files, so it runs alone' },
  ])
  // “carry-on” starts a despite the overlap: the person takes that on themselves.
  await team.fix('a', 'carry-on')
  expect([team.working(), team.status()]).toEqual([['a'], 'running'])
})

test('a run waits for the person no more once the card outside it goes on that holds up its own', async () => {
  team.start('other', { assignee: 'ada' })
  await team.run([{ a: { blockedBy: ['other'] } }])
  // a is handed to ben so that ada, who has `other`, isn't what holds it up. After the stop, the
  // wait for `other` alone keeps the run from moving.
  await team.act({ type: 'card_delegate', id: 'a', agentId: 'ben' }, { type: 'stop', agentId: 'ada' })
  expect(team.status()).toBe('waiting')
  // Retries a card that isn't in the run. The run has to notice that its own card can now expect
  // an end to its wait.
  await team.act({ type: 'blocker_retry', cardId: 'other' })
  expect(team.status()).toBe('running')
})

test('cards behind a blocked one, or behind one outside the plan, don’t keep later phases from running', async () => {
  team.put('outside', { column: 'backlog' })
  // b waits for a blocked card and c for one in the backlog that nobody starts. Neither can move
  // by itself, so the phase counts as used up, d runs, and the summary gives the reason for each
  // of the three.
  await team.run([{ a: { blocked: 'No key' }, b: { after: ['a'] }, c: { after: ['outside'] } }, { d: {} }])
  await team.end('d')
  expect(summary()?.skipped.map(({ why }) => why)).toEqual([
    'Blocked: No key',
    'Waits on “a”.',
    'Waits on “outside”.',
  ])
})

test('a card that is handed to its reviewer, or stops for a usage limit, keeps its phase open', async () => {
  const { office } = team
  let handOver = (): void => undefined
  // The review stays open until `handOver` is called, which gives the test a moment in which a is
  // neither at work nor done.
  office.reviewCard = ({ id }) =>
    new Promise(resolve => (handOver = () => resolve(office.moveCard(id, 'done'))))
  await team.run([{ a: {}, b: { after: ['a'] } }, { c: { agent: 'ben' } }])
  await team.end('a')
  // Nobody works, yet the run neither waits nor opens the second phase: ben would be free for c,
  // but the review will let b go on.
  expect([team.working(), team.status(), team.blockers()]).toEqual([[], 'running', []])
  handOver()
  await team.settle()
  // An hour ahead, so it can't resume during the test. As b will go on without the person, its
  // phase stays open and c isn't started.
  await team.park('b', { reason: 'usage-limit', question: 'Paused.', resumeAt: Date.now() + 3_600_000 })
  expect([team.working(), team.status()]).toEqual([[], 'running'])
})

test('a usage limit holds the run until the person has it tried again', async () => {
  const { office } = team
  await team.run([{ a: {} }])
  const until = Date.now() + 3_600_000
  // Two separate stops: the card is parked for the limit, and the account as a whole is held
  // below. One fix has to lift both, so `needsInput` is checked along with the status.
  await team.park('a', { reason: 'usage-limit', question: 'Paused.', resumeAt: until })
  office.hitUsageLimit(until)
  expect([team.status(), office.state.autopilot.blockers]).toMatchObject(['paused', [{ id: 'account' }]])
  await team.act({ type: 'autopilot_fix', blockerId: 'account', fix: 'carry-on' })
  expect([team.working(), team.status(), team.cardOf('a').needsInput]).toEqual([['a'], 'running', undefined])
  await team.park('a', { reason: 'usage-limit', question: 'Paused.', resumeAt: until })
  office.hitUsageLimit(until)
  expect([team.working(), team.status()]).toEqual([[], 'paused'])
  // Pausing and resuming by hand counts as trying again too, though the hour isn't over.
  await team.act({ type: 'autopilot_pause' }, { type: 'autopilot_resume' })
  expect([team.working(), team.status()]).toEqual([['a'], 'running'])
})

test('under the day’s budget stop a run starts nothing, says so, and goes on when that lifts', async () => {
  team.set({ budget: { perTaskUsd: 5, dailyUsd: 1 } })
  await team.run([{ a: {}, b: {} }, { c: { agent: 'ben' } }])
  // Reaches the day's 1 dollar exactly, while the 5 for a task is far off. b isn't started after
  // a, and neither is c, though ben has been idle all along.
  team.spend('a', 1)
  await team.end('a')
  expect([team.office.board.idsIn('doing'), team.status()]).toEqual([[], 'running'])
  expect(team.notices()).toContain('Done for today')
  // Clears what was spent, as a new day would, and then tells the office to go on.
  team.office.state.spend.clear()
  team.office.resumeAfterBudget()
  await team.settle()
  expect(team.working()).toEqual(['b'])
})

test('no idle agent begins a phase that the run is to pause before', async () => {
  // Takes back the settings that keep idle agents from filling in and the run from pausing between
  // phases. ben is idle and b is next, but an early start would get past the pause.
  team.set({ fillIdle: undefined, autopilotCheckpoints: undefined })
  await team.run([{ a: {} }, { b: { agent: 'ben' } }])
  expect(team.working()).toEqual(['a'])
})

const useView = (view: View): void => {
  setAppView(view)
  // The view belongs to the module and not to the office, so it would stay for the tests that
  // follow if it weren't set back.
  atEnd(() => setAppView('simple'))
}
const ben = { assignee: 'ben' }

test('an idle agent takes a card of a later phase, and nothing else that lies in To do', async () => {
  useView('developer')
  team.set({ fillIdle: undefined })
  // Both cards of the second phase are ben's. b waits for a and can't be taken early, so c goes
  // first. d comes after the plan was made and is listed as new instead of started.
  await team.plan([{ a: {} }, { b: { agent: 'ben', after: ['a'] }, c: { agent: 'ben' } }])
  team.add({ d: ben })
  await team.act({ type: 'autopilot_run' })
  expect(team.working()).toEqual(['a', 'c'])
  await team.end('c')
  expect([team.working(), team.office.state.autopilot.newCards]).toEqual([['a'], ['d']])
  expect(team.notesOf('lead').filter(text => text.startsWith('Pulled'))).toEqual([
    'Pulled forward “c” from “Phase 2”: Ben had nothing else to start.',
  ])
  // a is still at work when the run is stopped. Its 2 dollars come in later and still count in the
  // history of that run.
  await team.act({ type: 'autopilot_stop' })
  // What was under way then is paid for only now.
  team.spend('a', 2)
  expect(team.office.state.autopilot).toMatchObject({
    newCards: [],
    history: [{ stopped: true, costUsd: 2, pulled: [{ cardId: 'c' }] }],
  })
})

test.each([
  ['for chosen cards', 'developer', { type: 'autopilot_select', cardId: 'b', selected: false }],
  ['of an owner', 'simple', { type: 'autopilot_checkpoints', mode: 'none' }],
] as const)('a plan %s starts those alone', async (_, view, choice) => {
  useView(view)
  team.set({ fillIdle: undefined })
  // x lies in To do before the plan is made and y comes after it. ben is idle throughout and could
  // take either, but neither was agreed to, so both end up among the new cards.
  team.add({ x: ben })
  await team.plan([{ a: {}, b: {} }])
  team.add({ y: ben })
  await team.act(choice, { type: 'autopilot_run' })
  // Another view changes nothing of what was agreed to.
  setAppView('developer')
  team.office.pumpAutopilot()
  await team.settle()
  expect([team.working(), team.office.state.autopilot.newCards]).toEqual([['a'], ['x', 'y']])
})

/**
 * Light work on one and the same file: what makes cards fit for a bundle here.
 */
const SMALL = { difficulty: 'light', files: ['menu/all.md'] } as const

test('a bundle runs as one task, and what comes after any of its cards waits until that has landed', async () => {
  team.office.reviewCard = async () => undefined
  await team.run([
    { a: SMALL, b: SMALL, c: { ...SMALL, blocked: 'Not yet' }, d: { agent: 'ben', after: ['b'] } },
  ])
  // Both are in Doing, but there is one task, which is that of a.
  expect(team.office.board.idsIn('doing').toSorted()).toEqual(['a', 'b'])
  await team.end('a')
  // b is done with the end of a's task, while a still has to be approved. d comes after b and is
  // held back all the same, since b's work lands together with a's. It is the “1 card” of the
  // blocker.
  expect([team.cardOf('b').column, team.working()]).toEqual(['done', []])
  expect(team.office.state.autopilot.blockers).toMatchObject([{ reason: 'Approve to let 1 card continue.' }])
  await team.act(
    { type: 'card_save', card: { id: 'c', blocked: undefined } },
    { type: 'card_move', id: 'a', column: 'done' },
  )
  expect(team.working()).toEqual(['c', 'd'])
})

test.each([
  ['has lost its first card', () => team.office.deleteCard('a'), ['b', 'c']],
  ['would wait on itself', () => team.office.saveCard({ id: 'b', blockedBy: ['a'] }), ['a']],
])('a bundle that %s is split', async (_, change, first) => {
  // x holds back the bundle of a and c, so that the change can be made before its start. b is
  // ben's and isn't part of it.
  await team.run([
    {
      x: { agent: 'cy' },
      a: { ...SMALL, after: ['x'] },
      b: { agent: 'ben', after: ['x'] },
      c: { ...SMALL, after: ['x'] },
    },
  ])
  // For the second row: c now waits for b, and b for a. As c would ride with a, the bundle would
  // wait for b, which waits for the bundle. Split, a can start alone.
  if (first.length === 1) team.office.saveCard({ id: 'c', blockedBy: ['b'] })
  change()
  await team.end('x')
  expect([team.office.state.autopilot.bundles, team.working()]).toMatchObject([[{ split: true }], first])
})

test('a usage limit pauses the run until it resets, also across a restart', async () => {
  await team.run([{ a: {}, b: {} }])
  // The limit ends after 200 ms. Nothing but the time saved with the run can tell the new office
  // when to go on, as a timer of the old one is gone with the restart.
  team.office.pauseForAccount('Used up.', Date.now() + 200)
  await team.end('a')
  expect([team.status(), team.blockers()]).toEqual(['paused', ['account account']])
  team = await restart(team)
  await vi.waitFor(() => expect(team.working()).toEqual(['b']))
})

test('a run waits for a card that was taken from its agent, until somebody has it', async () => {
  await team.run([{ a: {}, b: {}, c: { after: ['b'] } }])
  // b stays in the run without an agent. Once a is done, nothing moves until somebody gets b, so
  // the run waits and doesn't end.
  await team.act({ type: 'card_save', card: { id: 'b', assignee: undefined } })
  await team.end('a')
  expect(team.status()).toBe('waiting')
  await team.act({ type: 'card_save', card: { id: 'b', assignee: 'ben' } })
  expect([team.status(), team.working()]).toEqual(['running', ['b']])
})

test('a switch to a branch with an older board takes no cards from a live run, nor what it gave them', async () => {
  const file = join(team.office.dataDir, 'board.json')
  team.add({ a: {}, b: { column: 'backlog' } })
  team.office.flushBoard()
  // An older board: b is in the backlog, c doesn't exist, and each card's time is set to 1, so
  // that it's behind what the office holds.
  const older = readFileSync(file, 'utf8').replaceAll(/"updatedAt": ?\d+/g, '"updatedAt": 1')
  team.add({ c: {} })
  await team.act({ type: 'autopilot_start', include: ['b'] })
  team.office.takePlan(team.office.planner, planOf([{ a: {}, b: {}, c: { agent: 'ben' } }]))
  await team.act({ type: 'autopilot_run' })
  team.office.flushBoard()
  writeFileSync(file, older)
  team.office.takeInBoard()
  // Each card has to be at work to be ended, so this also shows that c is still there and that b
  // wasn't put back into the backlog.
  for (const id of ['a', 'c', 'b']) await team.end(id)
  expect(lastNote()).toBe('Autopilot finished: 3 done, 0 waiting on you, 0 skipped, $0.00.')
})

test('a run leaves the cards to a teammate that their computer works on, and goes on once those are done', async () => {
  const { office } = team
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  await team.run([{ a: {}, b: {}, c: {}, d: { agent: 'ben', after: ['b'] } }])
  // `theirs` is a task that this office doesn't have, which marks b as being worked on elsewhere.
  // c rides with it and so has no task of its own.
  const theirs = { column: 'doing', taskId: 'theirs' } as const
  const rider = { column: 'doing', bundledWith: 'b' } as const
  office.applyRemote({
    cards: [
      { ...team.cardOf('b'), ...theirs },
      { ...team.cardOf('c'), ...rider },
    ],
  })
  // The other computer doesn't know yet that a has started here. Its new title is taken over, but
  // its column and missing task mustn't undo the local start.
  const renamed = { ...team.cardOf('a'), title: 'A', column: 'todo', taskId: undefined } as const
  office.applyRemote({ cards: [renamed] })
  expect(team.cardOf('a')).toMatchObject({ title: 'A', column: 'doing', taskId: expect.any(String) })
  expect(office.waitFor(office.mustGet('ada'), ['b'], 'Menu').text).toMatch(/^Parked “A”/)
  // a is parked on b and then ends its turn. Nobody works here, yet the run goes on: b moves on
  // the other computer, so there is nothing to ask the person.
  await team.end('a')
  expect([team.working(), team.status(), team.cardOf('a').waiting?.blocked]).toEqual([
    [],
    'running',
    undefined,
  ])
  expect([team.cardOf('b'), team.cardOf('c')]).toMatchObject([theirs, rider])

  // It lands from there by itself: nobody is asked to approve it here.
  office.applyRemote({ cards: [{ ...team.cardOf('b'), column: 'review' }] })
  office.pumpSprints()
  expect([team.status(), team.blockers()]).toEqual(['running', []])

  // With b and c done over there, a goes on from its parking and d may start.
  office.applyRemote({ cards: ['b', 'c'].map(id => ({ ...team.cardOf(id), column: 'done' })) })
  await vi.waitFor(() => expect(team.working()).toEqual(['a', 'd']))
})

test('a card that a teammate took and gives back to nobody is its planned agent’s again', async () => {
  const { office } = team
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  await team.run([{ a: {}, b: { agent: 'ben' }, c: {} }])
  // The time lies one millisecond ahead, so that the change counts as newer than the card here.
  const give = (assignee?: string): void =>
    office.applyRemote({ cards: [{ ...team.cardOf('c'), assignee, updatedAt: Date.now() + 1 }] })
  // First to the teammate, then to nobody. The plan had c with ada, and she gets it back instead
  // of the run asking who should do it.
  give('person:Ana')
  give()
  await team.end('a')
  expect([team.working(), team.cardOf('c').assignee]).toEqual([['b', 'c'], 'ada'])
})

test('a card is marked at once that waits for one which a teammate skips', async () => {
  const { office } = team
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  team.add({ a: { assignee: 'person:Ana' }, b: { assignee: 'ben', blockedBy: ['a'] } })
  await office.startCardFromBoard('b')
  const receive = async (blocked?: string): Promise<void> => {
    office.applyRemote({ cards: [{ ...team.cardOf('a'), blocked, updatedAt: Date.now() + 1 }] })
    await team.settle()
  }
  // No run is going on: b was started by itself. The mark has to come with the received change and
  // not with some later look at the board, and it goes again when the block is lifted.
  await receive('Skipped by Ana.')
  expect(team.cardOf('b').waiting?.blocked?.cardId).toBe('a')
  await receive()
  expect(team.cardOf('b').waiting).toMatchObject({ on: ['a'], label: 'Waiting on a' })
})

test('a run asks about a card whose computer never came back, or that a teammate stopped', async () => {
  const { office } = team
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  await team.run([{ a: {}, b: {} }])
  const receive = (change: Partial<BoardCard>): void =>
    office.applyRemote({ cards: [{ ...team.cardOf('b'), taskId: 'theirs', ...change }] })
  // `stoppedRun` names the same task as `taskId`, which says that this very run was stopped over
  // there. It won't come back by itself, so the person is asked.
  receive({ column: 'todo', stoppedRun: 'theirs' })
  await team.end('a')
  expect([team.status(), team.blockers()]).toEqual(['waiting', ['b failed']])

  // In Doing, but with no sign of life for two days.
  receive({ column: 'doing', stoppedRun: undefined, updatedAt: Date.now() - 2 * DAY })
  await vi.waitFor(() => expect(team.blockers()).toEqual(['b stuck']))
  // Doesn't start b at once. The other computer might still have work on it, so the person has to
  // confirm first. The answer then notes the old task as stopped, which is what the last check
  // looks for.
  await team.fix('b', 'carry-on')
  expect([team.working(), team.blockers()]).toEqual([[], ['b question']])
  await team.fix('b', 'answer', 'Start again')
  expect(team.working()).toEqual(['b'])
  expect(team.cardOf('b').stoppedRun).toBe('theirs')
})

test('a run leaves what was begun on another computer to that one, and says so', async () => {
  // The card names a branch that isn't here, so the work was begun elsewhere. “carry-on” asks
  // before anything is started, and with the answer to leave it, a is stuck again and no turn was
  // begun for it.
  await team.run([{ a: { branch: 'halvo/a-a' }, b: {} }])
  await team.end('b')
  expect(team.status()).toBe('waiting')
  await team.fix('a', 'carry-on')
  await vi.waitFor(() => expect(team.blockers()).toEqual(['a question']))
  await team.fix('a', 'answer', 'Leave it as it is')
  await vi.waitFor(() => expect(team.blockers()).toEqual(['a stuck']))
  expect(team.begun.map(({ cardId }) => cardId)).toEqual(['b'])
})

test('a run calls nobody for a card whose branch turns out to be here', async () => {
  // Name and address are given with the command, so that the commit also works where git has none
  // set up. The empty commit is needed because a branch has to point at something.
  const git = 'git -c user.name=Robin -c user.email=robin@example.com'
  await shell(
    team.office.folder,
    `git init -q && ${git} commit -qm First --allow-empty && git branch halvo/a-a`,
  )
  await team.run([{ a: { branch: 'halvo/a-a' } }])
  // The same card as in the test above, but now the branch is found, so a starts. The lead's notes
  // must not show a call for the person from before the branch was looked up.
  await vi.waitFor(() => expect(team.working()).toEqual(['a']))
  expect(team.notesOf('lead').join()).not.toContain('waiting on you')
})
