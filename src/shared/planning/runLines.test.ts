/*
 * Checks the words and counts that planning shows for a run, its phases and its cards. The first
 * tests share one board, task list and plan, and vary only the run's status and a few fields, so a
 * change to these fixtures shifts the expected numbers in several tests at once. The later tests,
 * on pictures, lanes and hot files, bring their own data.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { suggestHotFiles } from '../board/touches'
import { withoutOffice } from '../standing/cardNeeds'
import type { AutopilotRun, AutopilotStatus, Blocker, PlanEntry, RunPhase } from './autopilot'
import { lanesLine } from './lanes'
import { cardState, changeSummary, phaseView } from './phaseView'
import { boardLinkLine, checkpointHeading, needsYouStatus, plannedLine, statusLine } from './runLines'

const entry = (cardId: string, rest: Partial<PlanEntry> = {}): PlanEntry => ({
  cardId,
  sprintId: 'one',
  tag: 'auto',
  ...rest,
})
const phase = (cardIds: readonly string[]): RunPhase => ({
  id: 'one',
  goal: '',
  estimateUsd: 0,
  selected: true,
  cardIds,
})

/**
 * The $50 of the card that was left out is there to be noticed if it ever gets into a run's
 * spending.
 */
const board = [
  card('done', { column: 'done', actual: { usd: 16, minutes: 0 } }),
  card('left out', { column: 'done', actual: { usd: 50, minutes: 0 } }),
  card('working', { column: 'doing', taskId: 'at work' }),
  card('keys'),
  card('failed'),
  card('next'),
]
const tasks = [task('at work', 'running')]
/**
 * Seven entries for six cards, as "gone" has none on the board. Only "done" has a startUsd, so the
 * run's spending is 16 − 2 = $14.
 */
const plan = [
  entry('done', { startUsd: 2 }),
  entry('left out', { excluded: 'Unticked.' }),
  entry('working', { estimateUsd: 4 }),
  entry('keys', { tag: 'needs-you' }),
  entry('failed', { failed: 'It broke.' }),
  entry('next', { estimateUsd: 1.5 }),
  entry('gone'),
]
const run = (status: AutopilotStatus, rest: Partial<AutopilotRun> = {}): AutopilotRun => ({
  status,
  plan,
  ...rest,
})

// The total is 6 because the unticked entry is taken out, while "gone" still counts. With its task
// waiting, nothing runs and the line turns to the person. With no task known, the card in Doing
// still counts as running.
test.each([
  ['running', tasks, 'Autopilot running · 1 of 6'],
  ['running', [task('at work', 'waiting')], 'Autopilot · Waiting on you'],
  // A teammate's computer has the task.
  ['running', [], 'Autopilot running · 1 of 6'],
  ['paused', [], 'Autopilot paused · 1 of 6'],
  ['checkpoint', [], 'Autopilot · Checkpoint · 1 of 6'],
  ['finished', [], undefined],
] as const)('the board says of a run that is %s only what it has in it', (status, known, line) =>
  expect(boardLinkLine(run(status), board, known)).toBe(line),
)

test("a run's lines count each card once, and only what was spent in the run", () => {
  // Here the unticked card counts too, as statusLine goes through the whole plan: 2 done, against
  // 1 in the board's line.
  expect(statusLine(run('paused'), board, tasks)).toBe(
    'Autopilot paused · 2 done · 1 running · 1 waiting on you',
  )
  expect(statusLine(run('running', { plan: [] }), [], [])).toBe('Autopilot · starting')
  // Two things wait, the cap's blocker and the "keys" card. To go are "working", "keys", "failed"
  // and "next". The run isn't stalled, because one card is still being worked on.
  const held = run('running', { budgetUsd: 75, blockers: [{ id: 'budget', unblocks: 0 } as Blocker] })
  expect(needsYouStatus({ autopilot: held, board }, tasks)).toEqual({
    // The cap, and the card that only the person can do.
    line: 'Working on 1 · Waiting on you: 2 · 4 to go · $14 of $75',
    waiting: 2,
    stalled: false,
  })
  // A pause at the cap stalls the run even while a card is at work.
  const capped = { autopilot: { ...held, pausedAtCap: true }, board }
  expect(needsYouStatus(capped, tasks).stalled).toBe(true)
  // An unreached service ends by itself, so it adds nothing to the count, which leaves "keys"
  // alone, and it keeps the run from being stalled although nothing runs.
  const away = { id: 'account', isUnreached: true, unblocks: 4 } as const
  const offline = run('paused', { blockers: [away as unknown as Blocker] })
  expect(needsYouStatus({ autopilot: offline, board }, [])).toMatchObject({ waiting: 1, stalled: false })
  // Unlimited usage takes the cap out of the line, though the run still has its budget.
  expect(needsYouStatus({ ...capped, unlimitedUsage: true }, tasks).line).toMatch(/to go · \$14$/)
  expect(needsYouStatus({ autopilot: run('running', { plan: [] }), board: [] }, []).line).toBe('0 to go · $0')
})

test('a phase is finished once none of its cards will run', () => {
  const live = run('running', { blockers: [{ cardId: 'made' } as Blocker] })
  // Kept in plan order, so the joined string below reads entry by entry.
  const states = new Map(
    plan.map(each => [each.cardId, cardState(each, { ...withoutOffice(), autopilot: live, board, tasks })]),
  )
  expect([...states.values()].join()).toBe(
    'done,excluded,running,waiting on you,waiting on you,queued,skipped',
  )
  // Both cards are in review, but only "made" has a blocker and so waits for the person. The other
  // is expected to count as running.
  const inReview = ['made', 'landing'].map(id => card(id, { column: 'review' }))
  expect(
    inReview.map(({ id }) => cardState(entry(id), { ...withoutOffice(), autopilot: live, board: inReview })),
  ).toEqual(['waiting on you', 'running'])
  const header = (status: AutopilotStatus, ...ids: string[]) =>
    phaseView(run(status), phase(ids), 0, states, board, undefined)
  // Finished with just one card done, since "keys" and "failed" both wait for the person and won't
  // run by themselves.
  expect(header('running', 'done', 'keys', 'failed')).toMatchObject({
    finished: true,
    open: false,
    line: '1 done · $14',
  })
  // While the run waits, a phase opens if it holds a card that needs the person, and stays closed
  // if all is done.
  expect([header('waiting', 'done', 'keys').open, header('waiting', 'done').open]).toEqual([true, false])
  // "unplanned" has no entry and isn't counted. The estimate is 4 + 1.5 = $5.50.
  expect(header('awaiting', 'working', 'next', 'keys', 'unplanned')).toMatchObject({
    open: true,
    line: '3 cards · ~$5.50 · 1 needs you',
  })
  expect(header('awaiting', 'keys')).toMatchObject({ open: false, onlyYou: true, finished: false })
})

test('planning times and checkpoints', () => {
  // 400 ms rounds to 0 and is lifted to 1s. 59.5 s rounds to 60 before it is split, which gives 1m
  // 0s and never 60s. Without a duration the time is left out.
  expect([plannedLine(400, 1), plannedLine(59_500, 2), plannedLine(undefined, 2, 'update')]).toEqual([
    'Planned in 1s · 1 phase',
    'Planned in 1m 0s · 2 phases',
    'Updated · 2 phases',
  ])
  const heading = (sprintId: string) =>
    checkpointHeading({ kind: 'phase', sprintId, title: 'Menu' }, run('checkpoint', { sprints: [phase([])] }))
  // The number is the phase's place among the run's sprints. An id that isn't there gives −1 + 1 =
  // 0, and the number is dropped.
  expect([heading('one'), heading('other')]).toEqual(['Phase 1 done: Menu', 'Phase done: Menu'])
})

test("a card's pictures are those of its own runs", () => {
  // The task spans 5 to 6, so "old.png" at 4 and "later.png" at 7 fall outside it. "a.PNG" is both
  // a changed file and an output but is listed once, and "a.ts" is no picture.
  const ran = task('t', 'done', {
    createdAt: 5,
    updatedAt: 6,
    changedFiles: ['a.PNG', 'a.ts'],
    madeFiles: ['drawn.webp'],
    result: ' ',
  })
  const outputs = Object.entries({ 'old.png': 4, 'new.jpeg': 5, 'a.PNG': 6, 'later.png': 7 }).map(
    ([path, at]) => ({
      path,
      at,
      agentId: 'ada',
      tool: 'Write',
    }),
  )
  expect(changeSummary(card('c', { taskId: 't' }), [ran], outputs)).toEqual({
    shots: ['a.PNG', 'drawn.webp', 'new.jpeg'],
  })
  // An earlier run of the same card, from 3 to 4, brings in "old.png". The other card's run at 7
  // must not bring in "later.png".
  const first = { id: 'e', at: 4, startedAt: 3, kind: 'finished', agentId: 'ada', summary: '' } as const
  expect(
    changeSummary(card('c', { taskId: 't' }), [ran], outputs, [
      { ...first, cardId: 'c' },
      { ...first, cardId: 'other', at: 7, startedAt: 7 },
    ]).shots,
  ).toEqual(['a.PNG', 'drawn.webp', 'new.jpeg', 'old.png'])
  // A task that still runs has no end yet, so a picture made after its last update counts.
  const going = { ...ran, status: 'running' } as const
  expect(changeSummary(card('c', { taskId: 't' }), [going], outputs).shots).toContain('later.png')
})

// Cards that share a file go one after the other, and so does a card with no files listed. A
// single card needs no line.
test.each([
  [{ A: ['menu.md'], B: ['b'], C: ['menu.md'] }, 'Together: A + B · then C (after “A” (both touch menu.md))'],
  [{ A: [], B: [] }, 'First: A · then B (after “A” (no files listed))'],
  [{ A: [] }, undefined],
])('lanes in a line: %j', (touches, line) => {
  const cards = Object.entries(touches).map(([id, files]) => ({ id, title: id, files }))
  expect(lanesLine(cards, 3)).toBe(line)
})

test('files that are suggested as hot', () => {
  // Three cards touch all five files, yet only two are suggested. "./a.ts" counts as "a.ts", and
  // "c" is named three times by one card, which makes it one card's file.
  const always = ['b.ts', './a.ts', 'src/config.yaml', 'tests/e2e/x.ts', 'web/yarn.lock']
  expect(suggestHotFiles([always, always, [...always, 'c', 'c', './c']], ['config.yaml'])).toEqual([
    { file: 'a.ts', cards: 3 },
    { file: 'b.ts', cards: 3 },
  ])
})
