/*
 * Checks the words that an owner reads about a job: how it stands on the board, in its own view
 * and beside its person, then its timeline, brief, result, preview and the story of why it
 * stopped. Small builders make cards, tasks, reviews and notes with little more than a case needs,
 * and the functions under test turn them into plain text that is compared whole or by a fragment.
 * The fixtures are shared but not changed, so the order of the tests doesn't matter. The name
 * given to `card` serves as both id and title, which is why expected texts repeat it.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import type { AgentInfo } from '../../agents/agents'
import { MINUTE } from '../../basics/durations'
import type { BoardCard, CardInput } from '../../board/board'
import type { ChangelogEntry } from '../../board/changelog'
import { approveDoes, uncheckedDone } from '../../board/reviewMarks'
import type { Note } from '../../documents/notes'
import { withoutOffice } from '../../standing/cardNeeds'
import type { TaskStatus } from '../../tasks/tasks'
import { agentNow, reviewLine, startProgress } from './atWork'
import { jobState, jobTimeline } from './jobState'
import { briefSentence, cardPreview, resultOf, soFarOf, splitBrief } from './jobTexts'
import { BEING_ADDED, briefRows, simpleStatus } from './simpleBoard'
import { stuckStory } from './stuckStory'

const ada = { id: 'ada', name: 'Ada' } as AgentInfo
const agents = [ada, { id: 'qa', name: 'Quinn' } as AgentInfo]
/**
 * `rest` lands inside `needsInput`, after the default question, so a case can replace that
 * question or add `manager`, `pending` or `options`. Spreading the result over a card also moves
 * the card to `doing`.
 */
const parked = (reason: CardInput['reason'], rest: Partial<CardInput> = {}): Partial<BoardCard> => ({
  column: 'doing',
  needsInput: { reason, question: 'Which?', since: 9, ...rest },
})
/**
 * The checker is `qa`, an agent and not a person. Texts can call it Quinn only where `agents` is
 * passed along.
 */
const review = (verdict: 'running' | 'pass' | 'fail') => ({ verdict, by: 'qa', notes: '', at: 8 })
const PAUSED = 'Paused for a while, picks up by itself'
const ASKING = 'Asking the manager'
const landError = { reason: '', detail: '', tries: 1, at: 1 }

// The last three columns are `simpleStatus`, the word of `jobState` and the line of `agentNow`, in
// that order. They may differ on purpose: a loop reads "Waiting on you" on the board but "Stopped"
// on the job. Finished or parked work can also leave its person "Available" while the job itself
// still waits.
test.each<[Partial<BoardCard>, TaskStatus, board: string, job: string, person: string]>([
  [parked('asked'), 'input', 'Waiting on you', 'Waiting on you', 'Waiting on your answer'],
  [parked('loop'), 'input', 'Waiting on you', 'Stopped', 'Waiting on your answer'],
  [parked('usage-limit'), 'input', PAUSED, PAUSED, PAUSED],
  [parked('asked', { manager: 'asking' }), 'input', ASKING, ASKING, ASKING],
  [{ column: 'doing' }, 'queued', 'Next in line', 'Up next', 'Next: Merge the branches'],
  [
    { column: 'review', review: review('running') },
    'done',
    'Being checked',
    'Being checked by Quinn',
    'Available',
  ],
  [{ column: 'review', merging: true }, 'done', BEING_ADDED, BEING_ADDED, 'Available'],
  [{ column: 'review', landError }, 'done', 'Stuck, waiting on you', 'Waiting on you', 'Available'],
  [{ column: 'done', doneNote: 'Unfinished' }, 'declined', 'Cancelled', 'Cancelled', 'Available'],
  [{ column: 'done', doneNote: 'Closed · not merged' }, 'done', 'Cancelled', 'Cancelled', 'Available'],
  [{ column: 'done', doneNote: 'Done' }, 'done', 'Finished', 'Done', 'Available'],
  [{ column: 'backlog', blocked: 'Skipped by you.', landError }, 'done', 'Skipped', 'Skipped', 'Available'],
  [{ column: 'backlog', blocked: 'Skipped: needs “Menu”' }, 'failed', 'Skipped', 'Skipped', 'Available'],
  [{ column: 'todo' }, 'done', 'Planned', 'Not started', 'Available'],
  [{ column: 'todo' }, 'failed', 'Stopped', 'Stopped', 'Available'],
  [{ column: 'todo' }, 'declined', 'Planned', 'Dismissed', 'Available'],
])('the board, the job and its person agree on %o, %s', (fields, status, ...words) => {
  // `fields` comes after `taskId`, so a row could override the link between card and task. Without
  // that link the task's status would say nothing about the job.
  const [job, run] = [card('Merge the branches', { taskId: 't', ...fields }), task('t', status)]
  const { line } = agentNow('ada', { board: [job], tasks: [run] })
  expect([simpleStatus(job, run), jobState(job, { ...withoutOffice(run), agents }).word, line]).toEqual(words)
  // Only the row that reads "Finished" counts as done without a check. "Closed · not merged" also
  // sits in the done column with a done task, yet must not count, because it was cancelled.
  expect(uncheckedDone(job, [run])).toBe(words[0] === 'Finished')
})

test('a job waits on the owner while its person asks them something in the chat', () => {
  const job = card('c', { column: 'doing', taskId: 't' })
  // The task stays `running` in both cases, so the agent's own status is all that can change the
  // word.
  const asking = (status: 'working' | 'needs_you') =>
    jobState(job, { ...withoutOffice(task('t', 'running')), agents: [{ ...ada, status }] }).word
  expect([asking('working'), asking('needs_you')]).toEqual(['Working', 'Waiting on you'])
})

test('a finished job waits on the owner while they are asked whether it may leave their computer', () => {
  const job = card('c', { column: 'review', taskId: 't', merging: true })
  // The same `merging` card reads as being added to the project when there is no checkout. Here
  // the checkout, keyed by the card's id, has a pull request that waits for a push, and that turns
  // landing into a wait on the owner.
  const checkout = {
    path: '',
    branch: 'c',
    base: 'dev',
    sessions: {},
    setup: '',
    pr: { waitsFor: 'push' },
  } as const
  const office = { ...withoutOffice(task('t', 'done')), worktrees: { c: checkout } }
  // `undefined` holds the task's place so that `office` arrives as the third argument. Left out,
  // `simpleStatus` would build its own standings from the task and not see the checkout.
  expect([simpleStatus(job, undefined, office), jobState(job, office).word]).toEqual(
    Array(2).fill('Waiting on you'),
  )
})

test("a teammate's job is decided before their computer hears of it", () => {
  const by = 'person:Ana'
  // `by` follows the spread and so replaces `qa`. `reviewedBy` takes a verdict as the decision
  // only when a person gave it.
  const job = card('c', {
    column: 'review',
    taskId: 't',
    createdBy: 'person:Ben',
    review: { ...review('pass'), by },
  })
  expect([simpleStatus(job), jobState(job, withoutOffice()).word]).toEqual(['Approved', 'Approved'])
  // The same pass from the agent `qa` decides nothing, so the job still waits for approval.
  const undecided = card('c', { column: 'review', taskId: 't', review: review('pass') })
  expect([simpleStatus(undecided), jobState(undecided, withoutOffice()).word]).toEqual(
    Array(2).fill('Waiting for approval'),
  )
  expect(jobTimeline(job, {}).map(({ text }) => text)).toEqual(['Ben asked for it', 'Ana: good to go'])
  // On that computer it has yet to land, which it does by itself.
  expect(jobState(job, withoutOffice(task('t', 'done'))).word).toBe('Approved')
})

test('a person at work says for how long, and how much follows', () => {
  // Work began at minute 1 and is looked at in minute 76, which makes 75 minutes, or "1 h 15 min".
  // The two queued tasks are the "2 more after", though no card on this board names them.
  const office = {
    board: [card('Menu', { taskId: 't', startedAt: MINUTE, review: review('fail') })],
    tasks: [task('t', 'running'), task('u', 'queued'), task('v', 'queued')],
  }
  expect(agentNow('ada', office, 76 * MINUTE)).toEqual({
    tone: 'busy',
    line: 'Menu',
    meta: '1 h 15 min · 2 more after',
  })
  expect(reviewLine('ada', office)).toBe('Fixing after review')
  // One running check is told from both sides: Ada, whose task is done, reads who checks it, and
  // Quinn reads whose job is being checked.
  const checked = {
    agents,
    board: [card('Menu', { taskId: 't', review: review('running') })],
    tasks: [task('t', 'done')],
  }
  expect(agents.map(({ id }) => reviewLine(id, checked))).toEqual([
    'Being checked by Quinn',
    "Checking Ada's job",
  ])
})

test('a skipped question is done once the manager has guessed', () => {
  // A guess counts as done only once it has an answer. Of the three rows the first has none, the
  // second has "Blue" and the third still waits, hence 1 done of 3 with 1 waiting.
  const row = { id: '', kind: 'question', text: '', state: 'guess' } as const
  const items = [row, { ...row, answer: 'Blue' }, { ...row, state: 'waiting' } as const]
  expect(startProgress({ items, createdAt: 1 })).toEqual({ done: 1, total: 3, waiting: 1, open: true })
})

test("a job's progress is told oldest first", () => {
  // The entries name `ada` as the agent, so with `agents` at hand her name stays on what she
  // finished, even when the job's present person is passed as Sam.
  const entry = (at: number, kind: ChangelogEntry['kind'], rest: Partial<ChangelogEntry> = {}) => ({
    id: '',
    agentId: 'ada',
    cardId: 'c',
    summary: '',
    at,
    kind,
    ...rest,
  })
  // The times are out of order so that the timeline has to sort them: 1 stopped, 2 failed, 3
  // finished, 4 sent back, 5 finished again. The finish at 3 reads as a first version and the one
  // at 5, after the review, as the changes. The entry at 6 belongs to another card and must not
  // show up.
  const changelog = [
    entry(5, 'finished'),
    entry(3, 'finished'),
    entry(4, 'review', { review: { verdict: 'fail', by: 'me' } }),
    entry(6, 'failed', { cardId: 'other' }),
    entry(1, 'failed', { summary: 'Stopped.' }),
    entry(2, 'failed', { summary: 'Error: overloaded' }),
  ]
  const job = card('c', {
    createdBy: 'lead',
    review: review('running'),
    ...parked('asked', { manager: 'asking' }),
  })
  // No `agents` are passed, so the checker can't be named and becomes "Your checker", while Ada's
  // name comes from the third argument. The question that the manager is handling adds no line.
  expect(jobTimeline(job, { changelog }, 'Ada').map(({ text }) => text)).toEqual([
    'Your manager asked for it',
    'Stopped',
    "Ada couldn't finish",
    'Ada finished a first version',
    'You sent it back',
    'Ada finished the changes',
    'Your checker is checking it',
  ])
  // The manager took it over.
  expect(jobTimeline(job, { changelog, agents }, 'Sam')[3]?.text).toBe('Ada finished a first version')
  // `updatedAt` 9 is later than the last changelog entry of this card, at 5, so the owner's own
  // finish closes the timeline. The failed task doesn't count against a job that the owner did.
  const own = card('c', { column: 'done', assignee: 'me', taskId: 't', updatedAt: 9 })
  expect(jobTimeline(own, { changelog, agents }).at(-1)?.text).toBe('You did it')
  expect(jobState(own, withoutOffice(task('t', 'failed'))).word).toBe('Done')
  // Without a changelog, the verdict on the card itself still gives the timeline its line.
  const sentBack = card('c', { createdBy: 'me', review: { ...review('fail'), by: 'me' } })
  expect(jobTimeline(sentBack, {}).map(({ text }) => text)).toEqual(['You asked for it', 'You sent it back'])
})

// Headings and marks go, and a wrapped line is joined with a space. The dot in "v1.2" doesn't end
// a sentence, while a colon leads on into the list below it, up to the next heading. Long text is
// cut after a whole word: of 60 words 43 stay, which is 214 characters and the ellipsis.
test.each([
  ['## Problem\n\n- The **menu** v1.2 is old. Fix it.', 'The menu v1.2 is old.'],
  ['# Only\n## headings', undefined],
  ['Write the window\nposter\n\nSee the notes.', 'Write the window poster'],
  ['Bake:\n\n- rye\n- wheat\n## Done when\nAll is sold.', 'Bake: rye wheat'],
  ['word '.repeat(60), `${'word '.repeat(42)}word…`],
])('the first sentence of %j', (brief, sentence) => expect(briefSentence(brief)).toBe(sentence))

// Review notes and whatever follows them go to `later`, even a note with headings of its own.
// Merge conflicts and "Touches" are left out of both parts. A "Touches" section in the middle
// takes only itself away, so the context after it stays in the brief.
test.each([
  ['Bake.\n\n## Review notes (sent back)\n\nMore.', 'Bake.', '## Review notes (sent back)\n\nMore.'],
  ['Bake.\n\n## Merge conflict (try 1)\n\nRebase it.\n\n```\nCONFLICT\n```', 'Bake.', undefined],
  ['## Problem\n\nNo bread.\n\n## Touches\n\nScope: project\n- a.md', '## Problem\n\nNo bread.', undefined],
  [
    '## Solution\n\nBake.\n\n## Touches\n\n- a.md\n\n## Context\n\nRye.',
    '## Solution\n\nBake.\n\n## Context\n\nRye.',
    undefined,
  ],
  [
    '## Problem\n\nNo bread.\n\n## Review notes (round 1)\n\nMore.\n\n## Note: Rye\n\n# Rye',
    '## Problem\n\nNo bread.',
    '## Review notes (round 1)\n\nMore.\n\n## Note: Rye\n\n# Rye',
  ],
])('an owner reads of the brief %j', (text, brief, later) =>
  expect(splitBrief(text)).toEqual({ brief, ...(later && { later }) }),
)

/**
 * The id is also title and body, so a preview shows by its text which note was picked.
 */
const note = (id: string, rest: Partial<Note>): Note => ({
  id,
  title: id,
  body: id,
  kind: 'document',
  cardIds: [],
  createdAt: 1,
  updatedAt: 20,
  ...rest,
})

test("what is approved is the job's own latest document, never what its hire was given", () => {
  const job = card('Post', { taskId: 't', createdAt: 10, noteIds: ['Price list', 'Scribbles'] })
  // Both notes were handed to the job through `noteIds`. The price list was last changed at 5,
  // before the job was made at 10. The scribbles are newer than anything else here but have no
  // `kind`. Neither may pass for the job's work, so the preview falls back on the task's result.
  const given = [note('Price list', { updatedAt: 5 }), note('Scribbles', { kind: undefined, updatedAt: 99 })]
  const work = { board: [job], tasks: [task('t', 'done', { result: '## Done\nI wrote it.' })] }
  expect(cardPreview({ ...work, notes: given }, 'Post')).toEqual({ text: 'I wrote it.' })
  expect(soFarOf(job, given, task('t', 'failed'))).toEqual({ text: 'Nothing written yet' })
  const changedFiles = ['menu.html']
  expect(soFarOf(job, given, task('t', 'failed', { changedFiles }))).toEqual({ text: 'The work is started' })
  expect(soFarOf(job, given, task('t', 'done', { changedFiles }))).toEqual({ text: 'The work is done' })
  expect(resultOf(job, work.tasks, [], true)).toEqual({ sentence: 'Done', preview: true })

  // Two documents now name the card in `cardIds`. The one updated at 30 wins over the one at 20,
  // and the scribbles at 99 still don't count.
  const notes = [
    ...given,
    note('First', { cardIds: ['Post'] }),
    note('Last', { cardIds: ['Post'], updatedAt: 30 }),
  ]
  expect(cardPreview({ ...work, notes }, 'Post')).toEqual({ text: 'Last', docId: 'Last', docTitle: 'Last' })
})

test("a job's result and brief name files in plain words on the board", () => {
  const result = '**Ready:** I wrote `menu.md` and [the prices](prices.md).'
  const tasks = [task('t', 'done', { result })]
  // Underscores in file names must survive the removal of marks. `briefRows` joins `files` without
  // passing them through `withoutMarks`, which could take the underscores of `__init__.py` for
  // bold. Parts with no text give no row, so two remain.
  const job = card('Post', { taskId: 't', solution: 'Write `menu_new.md`:\n- soup', files: ['__init__.py'] })
  expect(resultOf(job, tasks, [], false).sentence).toBe('Ready: I wrote menu.md and the prices.')
  expect(briefRows(job).map(({ text }) => text)).toEqual(['Write menu_new.md:\nsoup', '__init__.py'])
})

// A draft section is preferred to the remarks before it, and its "To:" line is skipped. Table
// cells are joined with a dot and rows with a semicolon, but a line that ends in "!" takes just a
// space. A lone star, as in "12 * 30", is no mark and stays. Of 40 words 32 fit, 159 characters
// before the ellipsis.
test.each([
  [
    '# Weekly\nRemarks\n## Notes on the post\nMore\n## Draft of the post\n**To:** all\n- [Buns](x) are *back*\n---',
    'Buns are back',
  ],
  ['POST!\n| a | b |\n|---|---|\n| 1 | 2 |\n\nIn all: 3', 'a · b; 1 · 2; In all: 3'],
  [
    '1. Roses are dearer\n2. No tulips on Friday!\n- Order today',
    'Roses are dearer; No tulips on Friday! Order today',
  ],
  ['12 * 30 = 360 €, see *price_list_2026.md*', '12 * 30 = 360 €, see price_list_2026.md'],
  ['新しいパン\nあります', '新しいパン あります'],
  ['buns '.repeat(40), `${'buns '.repeat(31)}buns…`],
])('the preview of %j', (body, text) => {
  // The title differs from the card's, and there is no task, so the text can only come from the
  // note's body.
  const notes = [note('お知らせ', { body, cardIds: ['Post'] })]
  expect(cardPreview({ board: [card('Post')], tasks: [], notes }, 'Post').text).toBe(text)
})

test('Approve says so when it sends the work on', () => {
  // Without a branch there is nothing to send. With one, the words must mention the online copy.
  expect(approveDoes({ sensitive: true })).toContain('Nothing is sent.')
  expect(approveDoes({ sensitive: true, branch: 'menu' })).toContain('its online copy')
})

const step = { agentId: 'ada', toolName: 'Bash', input: { command: 'ls' } }
/**
 * A card may have no `pending` step left. The tool then has to be read out of this sentence, where
 * `board_list` becomes the team's list of jobs.
 */
const question = 'Wanted to use MCP Tool board_list, and nobody answered for 10 minutes.'

// A step that is still pending can be allowed, but once it is gone the agent can only be told to
// carry on. A step that would install something gets no ready answer, although its command is the
// same. For a branch, the answer is a fixed phrase and not the text of the option.
test.each<[Partial<BoardCard>, stopped: string, answer: string | undefined]>([
  [parked('permission', { pending: step }), "Ada wanted to look through the business's files,", 'Allow'],
  [
    parked('permission', { pending: { ...step, risk: 'install' } }),
    'Ada wanted to install a tool,',
    undefined,
  ],
  [parked('permission', { question }), "Ada wanted to look at the team's list of jobs,", 'Carry on'],
  [parked('permission'), 'Ada needed your OK,', 'Carry on'],
  [
    parked('branch', { options: ['Commit them and switch to dev'] }),
    'Your own changes',
    'Save my changes and start',
  ],
])('the story of %o', (fields, stopped, answer) => {
  const story = stuckStory(card('c', { taskId: 't', ...fields }), task('t', 'input'), 'Ada')
  expect(story.stopped).toContain(stopped)
  // A row without an answer makes the right side `undefined`, so it passes only if the story
  // offers no main action.
  expect(story.primary?.action).toEqual(answer && { type: 'card_answer', id: 'c', answer })
})

test('work whose landing clashed on another computer can be answered here, where it has no task', () => {
  // Neither a task nor a name is passed, so the answer has to come from the card alone.
  const { primary } = stuckStory(card('c', { taskId: 't', ...parked('conflict') }), undefined)
  expect(primary?.action).toEqual({ type: 'card_answer', id: 'c', answer: 'Carry on' })
})
