/**
 * The pictures of the README, drawn anew from a studio's office:
 *
 *     PICTURES=1 npm test -- test/window/pictures.test.ts
 */
import type { Page } from 'puppeteer-core'
import { test } from 'vitest'
import type { AgentInfo } from '../../src/shared/agents/agents'
import { DAY, MINUTE } from '../../src/shared/basics/durations'
import type { BoardCard } from '../../src/shared/board/board'
import type { Snapshot } from '../../src/shared/channels/officeEvents'
import type { FileChange, GitStatus } from '../../src/shared/channels/git'
import type { ChatMessage, NewMessage } from '../../src/shared/chat/chat'
import { card } from '../kit/card'
import { screenOf } from '../kit/screen'
import { task } from '../kit/task'
import { agent, lead, message, openWindow } from '../kit/window'

/**
 * Taken once, so that all times in the pictures are measured from the same moment and keep their
 * distances to each other.
 */
const now = Date.now()
const ago = (minutes: number): number => now - minutes * MINUTE

/**
 * Everyone reports to the lead unless `rest` says otherwise. The id is the name in lower case,
 * which is how cards and tasks refer to their agent.
 */
const hire = (name: string, role: string, color: string, rest: Partial<AgentInfo> = {}): AgentInfo =>
  agent({ id: name.toLowerCase(), name, role, color, reportsTo: 'lead', ...rest })

/**
 * These cards belong to the sprint 'full' by this id. Cards made with plain `card`, such as
 * 'import' and 'teachers', stay outside it.
 */
const job = (id: string, title: string, assignee: string, rest: Partial<BoardCard> = {}): BoardCard =>
  card(id, { title, assignee, sprintId: 'full', ...rest })

/**
 * The time is set after the spread, because it has to replace whatever `message` put there.
 */
const said = (minutes: number, what: NewMessage): ChatMessage => ({ ...message(what), at: ago(minutes) })

/**
 * The summary serves as the id of the tool call too, so two steps in one chat need different
 * summaries.
 */
const step = (name: string, summary: string): NewMessage => ({
  kind: 'tool',
  name,
  summary,
  toolUseId: summary,
  input: '',
  done: true,
})

/**
 * Both offices show this question on their refund card. `suggest` repeats one of the options word
 * for word, and `as const` keeps the reason a literal.
 */
const QUESTION = {
  reason: 'asked',
  question: 'How late can someone cancel and still get their money back?',
  options: ['The day before', 'Two hours before', 'Never'],
  suggest: 'Two hours before',
  since: ago(3),
} as const

const REMINDERS = 'Reminders now go out an hour before class, summer and winter.'

/**
 * The parts are tied by id: a card's `taskId` names its task, 'faster' is blocked by
 * 'full-classes', and the last message of the chat points to that same task. The amounts agree as
 * well: the cards have cost 0.84, 0.61 and 0.43, which makes the 1.88 given as spent today and in
 * all. Change one of them and the picture contradicts itself.
 */
const STUDIO: Partial<Snapshot> = {
  agents: [
    { ...lead, lastActiveAt: ago(4) },
    hire('Mika', 'Web pages and forms', '#3aa76d', {
      status: 'working',
      activity: { kind: 'thinking', label: 'Thinking', since: ago(1) },
    }),
    hire('Rowan', 'Database and payments', '#4f8cf0'),
    hire('Noor', 'Tests and reviews', '#d9528f'),
  ],
  sprints: [
    {
      id: 'full',
      goal: 'Nobody stands before a full class',
      status: 'active',
      createdAt: ago(60),
      startsAt: ago(60),
      endsAt: now + 5 * DAY,
      budgetUsd: 20,
      cardIds: [],
      burndown: [],
    },
  ],
  startedHere: ['full'],
  spendToday: 1.88,
  spendInAll: 1.88,
  board: [
    card('import', { title: 'Import old members', column: 'backlog' }),
    card('teachers', { title: 'A page for teachers', column: 'backlog', order: 1 }),
    job('vouchers', 'Gift vouchers', 'mika', { estimate: { usd: 2.5 } }),
    job('timetable', 'Printable timetable', 'noor', { order: 1 }),
    job('faster', 'Faster booking page', 'mika', { order: 2, blockedBy: ['full-classes'] }),
    job('full-classes', 'Waitlist for full classes', 'mika', {
      column: 'doing',
      taskId: 'full-classes',
      startedAt: ago(4),
      estimate: { usd: 1.2 },
    }),
    job('refund', 'Refund a cancelled class', 'rowan', {
      column: 'doing',
      order: 1,
      taskId: 'refund',
      needsInput: QUESTION,
    }),
    job('remind', 'Reminders in the studio’s own time', 'rowan', {
      column: 'review',
      taskId: 'remind',
      actual: { usd: 0.84 },
    }),
    job('size', 'Booking stops at the room’s real size', 'rowan', { column: 'done', actual: { usd: 0.61 } }),
    job('dark', 'Dark colours for the member area', 'mika', {
      column: 'done',
      order: 1,
      actual: { usd: 0.43 },
    }),
  ],
  tasks: [
    task('full-classes', 'running', { agentId: 'mika', title: 'Waitlist for full classes', updatedAt: now }),
    task('refund', 'input', { agentId: 'rowan', title: 'Refund a cancelled class', updatedAt: now }),
    task('remind', 'done', { agentId: 'rowan', title: 'Reminders', result: REMINDERS, updatedAt: now }),
  ],
  messages: {
    lead: [
      said(8, {
        kind: 'user',
        text: 'People keep booking classes that are already full. Can you find out why?',
      }),
      said(8, step('Read', 'Read src/booking/capacity.ts')),
      said(7, step('Edit', 'Edit src/booking/capacity.ts')),
      said(6, {
        kind: 'assistant',
        text: [
          'The booking page counted against a fixed limit of 20 instead of the room’s own size. **Booking now stops at the real number**, and a test covers the small room.',
          'People who find a class full still have nowhere to go. A waitlist would fix that. Shall I write it up as a card?',
        ].join('\n\n'),
      }),
      said(5, {
        kind: 'user',
        text: 'Yes please. And make sure reminders go out in the studio’s own time zone.',
      }),
      said(4, {
        kind: 'assistant',
        text: 'Mika has begun the waitlist in a branch of her own. Reminders used the server’s clock, which is why the 7:00 class gets its email at 5:00. Rowan fixes it in the one place that every email goes through.',
      }),
      said(4, { kind: 'task', taskId: 'full-classes' }),
    ],
  },
}

const change = (path: string, status: FileChange['status'], insertions: number, deletions: number) => ({
  path,
  status,
  insertions,
  deletions,
})

/**
 * One staged file and three others make four, the number that `dirty` has in `ANSWERS`. Keep the
 * two in step, along with the branch, which is 'main' in both.
 */
const STATUS: GitStatus = {
  repo: true,
  below: '',
  branch: 'main',
  upstream: 'origin/main',
  ahead: 2,
  behind: 0,
  hasCommits: true,
  staged: [change('src/booking/capacity.ts', 'M', 12, 4)],
  changes: [
    change('src/booking/waitlist.ts', 'U', 48, 0),
    change('src/email/reminder.ts', 'M', 9, 14),
    change('test/booking/capacity.test.ts', 'M', 31, 2),
  ],
}

/**
 * The window asks for git's state over these channels, and the answers are fixed, so the pictures
 * don't depend on any real repository.
 */
const ANSWERS = {
  'git:status': () => STATUS,
  'git:repoState': () => ({
    git: true,
    repo: 'stillpoint',
    current: 'main',
    branches: [],
    dirty: 4,
    hasCommits: true,
    canPr: false,
  }),
  'git:branchInfo': () => ({
    current: 'main',
    branches: ['main'],
    base: 'main',
    hasRemote: true,
    ghReady: true,
  }),
}

/**
 * Spread into the hires whose jobs are running. Rowan gets the trust without the status, since his
 * refund waits for an answer and his other job is done. The office below takes over `STUDIO` first
 * and then empties its sprints and messages, so the spread has to stay at the top there.
 */
const AT_WORK = { status: 'working', trust: { clean: 3 } } as const

/** The same studio as its owner has it. */
const BUSINESS: Partial<Snapshot> = {
  ...STUDIO,
  sprints: [],
  messages: {},
  firstJobSeen: true,
  areas: [
    { id: 'website', name: 'Website', covers: 'The pages that members book on.', leadId: 'mika' },
    { id: 'members', name: 'Members', covers: 'All that members hear from us.', leadId: 'noor' },
    { id: 'events', name: 'Events', covers: 'Retreats and open days.' },
  ],
  agents: [
    { ...lead, role: 'General manager' },
    hire('Mika', 'Booking pages', '#3aa76d', { area: 'website', lead: true, ...AT_WORK }),
    hire('Rowan', 'Payments', '#4f8cf0', { area: 'website', trust: { clean: 3 } }),
    hire('Noor', 'Keeps members coming back', '#3aa76d', {
      area: 'members',
      lead: true,
      ...AT_WORK,
    }),
    hire('Ines', 'Emails and help pages', '#d9a92f', { area: 'members', trust: { clean: 3 } }),
  ],
  board: [
    card('retreat', {
      title: 'A page for the retreat',
      column: 'doing',
      assignee: 'mika',
      taskId: 'retreat',
    }),
    card('offer', { title: 'Spring offer', column: 'doing', assignee: 'noor', taskId: 'offer' }),
    card('refund', {
      title: 'Refund a cancelled class',
      description: 'Write it so that every member understands it.',
      column: 'doing',
      assignee: 'rowan',
      taskId: 'refund',
      needsInput: QUESTION,
    }),
    card('remind', {
      title: 'Reminders in the studio’s own time',
      column: 'review',
      assignee: 'rowan',
      taskId: 'remind',
      forOwner: true,
    }),
  ],
  tasks: [
    task('retreat', 'running', { agentId: 'mika' }),
    task('offer', 'running', { agentId: 'noor' }),
    task('refund', 'input', { agentId: 'rowan' }),
    task('remind', 'done', { agentId: 'rowan', result: REMINDERS }),
  ],
}

/**
 * Both pictures and the pointer's resting place in `keep` use this size, so each test has to set
 * it on the page before it calls `keep`.
 */
const WINDOW = { width: 1400, height: 820 }

/**
 * Brings the page to rest and then saves it. The caller must already have waited for the content
 * it wants to show, because this waits only for the intro to go.
 */
const keep = async (page: Page, name: string): Promise<void> => {
  // The pointer goes to the last pixel inside the window, 1399 by 819, so that nothing is drawn as
  // hovered after the clicks before.
  await page.mouse.move(WINDOW.width - 1, WINDOW.height - 1)
  await page.waitForSelector('body:not(:has(#intro))')
  // What comes in takes a moment. What turns while somebody works never ends, and what follows a scroll has no time.
  await page.evaluate(() => {
    // `finish` throws on an animation without an end, so those are left out. `Number.isFinite`
    // also turns down an end that is missing or isn't a plain number, as with animations driven by
    // scrolling.
    for (const animation of document.getAnimations())
      if (Number.isFinite(animation.effect?.getComputedTiming().endTime)) animation.finish()
  })
  // The path is relative to where the tests are started, so run them from the root of the project.
  // An older picture of that name is overwritten.
  await page.screenshot({ path: `docs/${name}.png` })
}

/**
 * Without the variable these tests are skipped, so an ordinary run leaves the pictures alone. Any
 * text that isn't empty turns them on, even '0'.
 */
const drawn = test.runIf(process.env.PICTURES)

drawn('a chat with the lead, and the board', async () => {
  const { page } = await openWindow(STUDIO, { answers: ANSWERS })
  await page.setViewport(WINDOW)
  const { press, sees } = screenOf(page)
  // The overview makes room for the list of changes, which is what this picture shows beside the
  // chat.
  await press('Hide Overview')
  await press('Show Changes')
  // This name comes last in `STATUS`, and seeing it means that the answer from git has been drawn.
  await sees('capacity.test.ts')
  await keep(page, 'chat')
  await press('Hide Changes')
  await page.locator('nav ::-p-text(Board)').click()
  // This title is on a card and not in the chat, so it can only be found once the board itself is
  // there.
  await sees('Printable timetable')
  await keep(page, 'board')
})

drawn('the home of a business', async () => {
  const { page } = await openWindow(BUSINESS, { view: 'simple', home: true })
  await page.setViewport(WINDOW)
  // Events is the one team in `BUSINESS` without a `leadId`, which is where this offer fits.
  // Waiting for it means that the teams have been drawn.
  await screenOf(page).sees('Hire a lead')
  await keep(page, 'home')
})
