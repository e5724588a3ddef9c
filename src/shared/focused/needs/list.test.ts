/*
 * Builds small office states and checks what the owner is asked because of them, mostly as the
 * exact text of each item in its order. The fixtures each return part of a state, to be spread
 * into one object and completed by `office`; where two parts set the same key, the later one
 * replaces it whole. The big table goes through `read`, which shows only title, sentence and
 * button labels. The tests after it look at what that text leaves out: ids, exact commands,
 * amounts, stories and counts per agent. Those on goals call `planSteps`, `goActions` and
 * `goalStatus` on the same kind of state.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import type { AgentInfo } from '../../agents/agents'
import type { Proposal } from '../../agents/proposals'
import type { BoardCard, CardInput, CardWait } from '../../board/board'
import type { AutopilotRun, Blocker } from '../../planning/autopilot'
import { TRY } from '../../planning/autopilotFixes'
import type { Sprint } from '../../planning/sprints'
import type { InboxItem } from '../../tasks/tasks'
import { goActions, goalStatus, planSteps } from '../plan'
import { raisedCap } from '../../planning/runLines'
import { withAmount } from './blockers'
import { needCounts } from './counts'
import { type NeedsSource, needsYouItems } from './list'

/**
 * The id is the name in lower case, so "Ada" becomes "ada", which is what cards, steps and reviews
 * below refer to.
 */
const agent = (name: string, rest: Partial<AgentInfo> = {}): AgentInfo => ({
  id: name.toLowerCase(),
  name,
  role: '',
  color: '',
  orchestrator: false,
  lead: false,
  status: 'idle',
  costUsd: 0,
  defaultPermissionMode: 'default',
  ...rest,
})
/**
 * Avery has to stay first, since the test of the counts drops the manager with `slice(1)`. Quinn
 * is built in, and so stands for an agent that is no hire of the owner's.
 */
const agents = [agent('Avery', { orchestrator: true }), agent('Ada'), agent('Quinn', { builtIn: true })]

/**
 * On its own this state asks nothing of the owner, as the first row of the table checks, so
 * whatever is listed comes from `rest`. `firstJobSeen` is true here to keep finished work from
 * being shown as the first job. Rows about that job pass `undefined` explicitly, which the spread
 * copies over the true.
 */
const office = (rest: Partial<NeedsSource>): NeedsSource => ({
  agents,
  board: [],
  tasks: [],
  proposals: [],
  sprints: [],
  permissions: [],
  notes: [],
  autopilot: { status: 'idle', plan: [] },
  spendToday: 0,
  firstJobSeen: true,
  ...rest,
})
/** Each item as it reads: its title, its second line and its buttons. */
const read = (rest: Partial<NeedsSource>): string[] =>
  needsYouItems(office(rest)).map(({ title, sentence, buttons }) =>
    [title, sentence, buttons.map(({ label }) => label).join(', ')].join(' | '),
  )

/**
 * The card and its task share one id, so `task('Menu', …)` is the task that this card points to. A
 * row can break that link through `fields`: with `taskId: 'new'`, an inbox entry for the task
 * "Menu" no longer matches its card, and the failure isn't listed.
 */
const job = (fields: Partial<BoardCard>, id = 'Menu') => card(id, { taskId: id, assignee: 'ada', ...fields })
/**
 * The status "input" matters as much as `needsInput`: while a task has it, whoever asked is also
 * the one named to go on, whatever the card's assignee. The default question is there for every
 * reason, so a row that depends on the wording has to pass its own.
 */
const parked = (reason: CardInput['reason'], rest: Partial<CardInput> = {}, id = 'Menu') => ({
  board: [job({ column: 'doing', needsInput: { reason, question: 'Which branch?', since: 5, ...rest } }, id)],
  tasks: [task(id, 'input')],
})
/**
 * With a file, the work counts as being on Ana's computer and gets no "Look first". Called without
 * files, the same report reads as "Ready to look at" and has that button.
 */
const ofAnas = (...files: readonly string[]) => ({ text: 'Written.', files, at: 'person:Ana' })
/**
 * With `needsInput` among the fields, the card is still in Review but is taken for a parked one,
 * because a park is answered before finished work is. Its task stays "done", so the card's
 * assignee is the one to go on with it.
 */
const finished = (fields: Partial<BoardCard> = {}) => ({
  board: [job({ column: 'review', ...fields })],
  tasks: [task('Menu', 'done')],
})
/**
 * Returns nothing but `autopilot`, so that it can be spread over a parked, finished or failed job
 * to ask what the same job looks like within a run. `run` comes last and can replace the status,
 * as the rows with a paused run do.
 */
const blockedBy = (kind: Blocker['kind'], rest: Partial<Blocker> = {}, run: Partial<AutopilotRun> = {}) => {
  const base = { id: 'card:Menu', cardId: 'Menu', title: 'Menu', reason: '', primary: TRY, secondary: [] }
  // `unblocks` is 0 unless a row sets it. With 2, the sentence also says that 2 more pieces of
  // work can start after.
  const blockers = [{ ...base, kind, unblocks: 0, waiting: [], ...rest }]
  return { autopilot: { status: 'waiting', plan: [], blockers, ...run } } as const
}
/**
 * For the failure to be the owner's, the entry's `taskId` has to equal the card's and the card's
 * assignee has to be among the agents. The summary is given twice because the task keeps it as its
 * result and the inbox entry has its own.
 */
const failed = (summary: string, fields: Partial<BoardCard> = {}) => ({
  board: [job(fields)],
  tasks: [task('Menu', 'failed', { result: summary })],
  taskInbox: [
    { id: 'i', at: 1, taskId: 'Menu', cardId: 'Menu', title: 'Menu', agentId: 'ada', ok: false, summary },
  ] satisfies InboxItem[],
})
/**
 * Carries both a single hire and a list of members, so one fixture does for a roster, a team and a
 * setup. The roster row expects Omar in the title and only Lena as "1 more after this".
 */
const proposal = (kind: Proposal['kind'], rest: Partial<Proposal> = {}) => {
  const hire = { name: 'Omar', role: 'Order clerk', instructions: '' }
  const base = { id: 'p', kind, status: 'proposed', createdAt: 1, fromId: 'avery' } as const
  return { proposals: [{ ...base, agent: hire, members: [hire, { ...hire, name: 'Lena' }], ...rest }] }
}
/**
 * The explicit `undefined` overrides the "Menu" of the base blocker. Without a card, `blockerNeed`
 * takes the cause from the account's time or the run's budget instead of from the card.
 */
const ofTheRun = (id: string) => ({ id, cardId: undefined })
const pass = { verdict: 'pass', by: 'quinn', notes: '', at: 1 } as const
/**
 * Has no `id` or `at`, since a park stores none: `parkedAsk` derives them from the card and from
 * `since`. Where it serves as a live request, the test adds both itself.
 */
const step = {
  agentId: 'ada',
  toolName: 'Bash',
  input: { command: 'brew install jq' },
  risk: 'install',
} as const
/**
 * The rows with this text expect only an item of the run, never one for the parked job as well:
 * first the spending limit, and once the cap is raised, the paused plan.
 */
const CAP_USED = "The Autopilot run's $5.00 cap is used."
/**
 * Spending equal to the limit already counts as having reached it.
 */
const dayUsed = { dailyBudget: 10, spendToday: 10 }
/**
 * Shared by two rows on purpose: a run's own budget blocker must not add a second item once the
 * day's limit is used up.
 */
const DAILY = "Spending limit | The team reached today's limit ($10) · Back tomorrow | Change the limit"

// Each row has a name, a state and then the texts of all items in order; a row without texts
// claims that nothing is listed. So an additional item fails a row just as a missing one does. In
// the row "a question", six options become four buttons plus "Send answer", because
// `answerButtons` cuts the list at four. An empty sentence shows as two spaces between the bars.
test.each<[string, Partial<NeedsSource>, ...string[]]>([
  ['nothing', {}],
  [
    'a question',
    parked('asked', { options: 'a b c d e f'.split(' ') }),
    'Ada has a question | For “Menu” | a, b, c, d, Send answer',
  ],
  [
    'one for a standing job',
    { ...parked('asked'), tasks: [task('Menu', 'input', { routineId: 'r' })] },
    "Ada has a question | For “Menu” · Comes back once you've answered | Send answer",
  ],
  ['one that the manager has', { ...parked('asked', { manager: 'asking' }), ...blockedBy('question') }],
  ['a usage limit', parked('usage-limit')],
  [
    'a parked step in a run',
    { ...parked('permission', { pending: step }), ...blockedBy('question') },
    "Ada wants to install a tool | For “Menu” · Stopped until you answer | Allow, Don't allow",
  ],
  [
    'a blocker that is parked too',
    { ...parked('turns'), ...blockedBy('out-of-turns') },
    'Ada got stuck on “Menu” | It took longer than expected | Keep going, Skip it',
  ],
  [
    'work that others wait for',
    { ...finished(), ...blockedBy('review', { unblocks: 2 }), firstJobSeen: undefined },
    'Menu | From Ada · Ready to look at · 2 more pieces of work can start after | Approve, Look first, Ask for a change',
  ],
  [
    'work that goes out',
    finished({ sensitive: true, review: pass }),
    'Menu | From Ada · Checked by Quinn · Ready to send | Approve, Send back',
  ],
  [
    'what a standing job has finished on two days',
    {
      board: ['Monday', 'Tuesday'].map(id => job({ title: 'Inbox', column: 'review' }, id)),
      tasks: ['Monday', 'Tuesday'].map((id, index) =>
        task(id, 'done', { routineId: 'r', createdAt: new Date(`2026-06-0${index + 1}T09:00`).getTime() }),
      ),
    },
    'Inbox | From Ada · Jun 1 · Ready to look at | Approve, Look first, Ask for a change',
    'Inbox | From Ada · Jun 2 · Ready to look at | Approve, Look first, Ask for a change',
  ],
  [
    'work of a teammate that the owner is to review',
    {
      board: [
        job({ column: 'review', reviewer: 'person:Ben', taskId: 'theirs', report: ofAnas('menu.html') }),
        job({ column: 'review', reviewer: 'person:Ben', taskId: 'theirs', report: ofAnas() }, 'Plan'),
        job({ column: 'review' }, 'Sign'),
      ],
      myReviews: { userId: 'ben', people: [{ name: 'Ben', userId: 'ben' }] },
    },
    "Menu | From Ada · The work is on Ana's computer | Approve, Send back",
    'Plan | From Ada · Ready to look at | Approve, Send back, Look first',
  ],
  [
    'the same in a run',
    {
      board: [job({ column: 'review', reviewer: 'person:Ben', report: ofAnas('menu.html') })],
      myReviews: { userId: 'ben', people: [{ name: 'Ben', userId: 'ben' }] },
      ...blockedBy('review'),
    },
    "Menu | The work is on Ana's computer | Approve, Send back",
  ],
  ['work that is landing', finished({ merging: true })],
  ['work that went into another card', finished({ mergedInto: 'other' })],
  [
    'the first job, before even the account',
    {
      ...finished({ firstJobs: true }),
      ...blockedBy('account', ofTheRun('account')),
      firstJobSeen: undefined,
    },
    'Your first finished job | “Menu” · From Ada | Read it, Approve, Send back',
    "Sign in | You're signed out of your AI plan, so nothing can start | Sign in",
  ],
  [
    'a second job',
    { ...finished(), olderTasks: { old: ['ada', 'done'] }, firstJobSeen: undefined },
    'Menu | From Ada · Ready to look at | Approve, Look first, Ask for a change',
  ],
  ['a failure', failed('It broke'), "Ada got stuck on “Menu” | It couldn't be finished | Try again, Dismiss"],
  ['one that runs again', failed('It broke', { taskId: 'new' })],
  ['one whose card is gone', { ...failed('It broke'), board: [] }],
  ["the owner's own Stop", failed('Stopped.')],
  [
    'a sign-out',
    failed('OAuth token has expired'),
    'Ada got stuck on “Menu” | Your AI plan signed you out. Sign in again and the team can carry on | Try again, Sign in, Dismiss',
  ],
  [
    'the same in a run',
    { ...failed('OAuth token has expired'), ...blockedBy('account', ofTheRun('account')) },
    "Sign in | You're signed out of your AI plan, so nothing can start | Sign in",
  ],
  [
    "the day's limit and what it stopped",
    { ...parked('budget', { question: 'Paused: used' }), ...dayUsed },
    DAILY,
  ],
  [
    'the same in a run',
    { ...parked('budget', { question: 'Paused: used' }), ...blockedBy('budget'), ...dayUsed },
    DAILY,
  ],
  ['a limit that stops nothing', { ...dayUsed, unlimitedUsage: true }],
  [
    "the day's pause",
    { ...dayUsed, autoPaused: true, autoToday: 30, tasks: [task('t', 'running')] },
    "Paused for today | Your team has started 30 things on its own today. Ada's job keeps going; nothing new starts on its own until you say so. Keep going? | Keep going",
  ],
  [
    "the run's cap and what it stopped",
    {
      ...parked('budget', { question: CAP_USED }),
      ...blockedBy('budget', ofTheRun('budget'), { status: 'paused', pausedAtCap: true }),
    },
    'Spending limit | The team reached your spending limit and stopped | Raise the limit',
  ],
  [
    'the same once the cap is raised',
    { ...parked('budget', { question: CAP_USED }), autopilot: { status: 'paused', plan: [] } },
    'The plan is paused | Nothing new starts until you say so | Keep going',
  ],
  [
    'a run that the owner paused',
    { autopilot: { status: 'paused', plan: [] } },
    'The plan is paused | Nothing new starts until you say so | Keep going',
  ],
  [
    'jobs for nobody',
    { board: [card('B', { order: 1, assignee: 'gone' }), card('A'), card('Mine', { assignee: 'me' })] },
    '2 planned jobs have nobody to do them | Your manager can do “A” and 1 more now, or suggest a hire. | Let your manager do them, Suggest a hire',
  ],
  [
    'jobs that a teammate sees to',
    {
      board: [
        card('A', { assignee: 'theirs' }),
        card('B', { owner: 'person:Ben' }),
        card('C', { createdBy: 'lead', plannedBy: 'ben' }),
      ],
      myReviews: { userId: 'me', people: [] },
    },
  ],
  [
    'a job in a shared business whose hire was let go',
    {
      board: [card('A', { assignee: 'maya', taskId: 't' })],
      tasks: [task('t', 'failed', { result: 'Stopped.' })],
      former: [agent('Maya', { hasLeft: true })],
      myReviews: { userId: 'me', people: [] },
    },
    '1 planned job has nobody to do it | Your manager can do “A” now, or suggest a hire. | Let your manager do it, Suggest a hire',
  ],
  ['the same while something runs', { board: [card('A')], tasks: [task('t', 'queued')] }],
  [
    'the same while a run gives them out',
    { board: [card('A')], autopilot: { status: 'planning', plan: [] } },
  ],
  [
    'the same while that waits for the owner',
    {
      agents: [agent('Avery', { orchestrator: true }), agent('Ada', { status: 'needs_you' })],
      board: [card('A')],
      tasks: [task('t', 'running', { agentId: 'ada' })],
    },
    '1 planned job has nobody to do it | Your manager can do “A” now, or suggest a hire. | Let your manager do it, Suggest a hire',
  ],
  [
    'a draft',
    { board: [card('A', { taskId: 't' })], tasks: [task('t', 'proposed')] },
    "Avery's plan | 1 step · Starts when you say go | See the plan",
  ],
  ['a roster', proposal('roster'), 'Add Omar, Order clerk? | 1 more after this: Lena | Add, Not now'],
  ['a kickoff', proposal('roster', { plan: { goal: '', cards: [] } }), 'Avery suggests new people |  | Open'],
  ['a team with its lead', proposal('team'), 'Avery suggests new people |  | Open'],
  [
    'one more team',
    proposal('setup', {
      areas: [{ name: 'Events', covers: '' }],
      newTeam: { name: 'Events', covers: '', why: 'Many fairs' },
    }),
    'Avery suggests an Events team | Many fairs. | Set it up, Not now',
  ],
])('%s', (_, state, ...items) => expect(read(state)).toEqual(items))

test('a wait in vain is listed, unless what it waits for is, or goes on by itself', () => {
  const blocked = { cardId: 'Menu', reason: 'failed', at: 1 } as const
  // Flyer waits on Menu, and `blocked` records that Menu failed. Only the state given for Menu
  // changes between the expectations below.
  const waiting: CardWait = { on: ['Menu'], reason: '', label: '', kind: 'after', since: 1, blocked }
  // `board` and `tasks` are taken out of the rest so that they are added to Flyer's own instead of
  // replacing them.
  const ids = ({ board = [], tasks = [], ...rest }: Partial<NeedsSource>) =>
    needsYouItems(
      office({
        ...rest,
        board: [job({ waiting }, 'Flyer'), ...board],
        tasks: [task('Flyer', 'waiting'), ...tasks],
      }),
    ).map(({ cardId }) => cardId)
  // Flyer is left out because the owner already has Menu to answer, and that is what would free
  // it.
  expect(ids(failed('It broke'))).toEqual(['Menu'])
  // The failure is listed from the inbox, so without its entry nothing stands for Menu, and the
  // wait itself has to be shown or the owner would hear of neither.
  expect(ids({ ...failed('It broke'), taskInbox: [] })).toEqual(['Flyer'])
  expect(ids(parked('usage-limit'))).toEqual([])
  // While a running plan holds Menu, neither its failure nor the wait for it is put to the owner.
  const autopilot = { status: 'running', plan: [{ cardId: 'Menu', sprintId: 's', tag: 'auto' }] } as const
  expect(ids({ ...failed('It broke'), autopilot })).toEqual([])
})

test('a question stands as it was asked, and a step as long as it is', () => {
  expect(needsYouItems(office(parked('asked')))[0]?.question).toBe('Which branch?')
  // 3016 characters, far more than the command in `step`. The park has the short one and the
  // task's `blockedCall` the whole, so the expectations show which of them reaches the owner. It
  // matters because Allow lets all of the command run.
  const command = `brew install jq ${'x'.repeat(3000)}`
  const tasks = [task('Menu', 'input', { blockedCall: `Bash ${JSON.stringify({ command })}` })]
  const [allow] = needsYouItems(office({ ...parked('permission', { pending: step }), tasks }))
  expect(allow?.step?.input.command).toBe(command)
  expect(needsYouItems(office({ ...parked('destructive'), tasks }))[0]?.exact).toBe(command)
  // `riskyStep` gives no `exact` when the question is about the work itself, or when the question
  // already contains the whole step.
  const ended = [task('Menu', 'input', { blockedCall: 'Run {"file_path":"menu.txt"}', heldReport: 'Done.' })]
  expect(needsYouItems(office({ ...parked('destructive'), tasks: ended }))[0]?.exact).toBeUndefined()
})

// The columns are the cap, what was spent and the new cap. The figures fit one and a half times
// the larger of the first two, rounded up: 7 gives 10.5 and so 11, while 30 spent against a cap of
// 10 gives 45. Without a cap or spending it is 10.
test.each([
  [20, 0, 30],
  [7, 0, 11],
  [undefined, 0, 10],
  [10, 30, 45],
])('a cap of %s with %s spent is raised to %s', (budgetUsd, spent, usd) => {
  // The button's action comes from the list, and `withAmount` then puts the new cap into it, so
  // this checks that the two fit together.
  const action = needsYouItems(office(blockedBy('budget', ofTheRun('budget'))))[0]?.buttons[0]?.action
  // `startUsd` is 0, so the whole cost on the card below falls within this run.
  const plan = [{ cardId: 'a', sprintId: '', tag: 'auto', startUsd: 0 }] as const
  const board = [card('a', { actual: { usd: spent, minutes: 1 } })]
  expect(action && withAmount(action, raisedCap({ budgetUsd, plan }, board))).toMatchObject({
    fix: 'raise-budget',
    usd,
  })
})

// There are three items: Ada's parked question, a request from Quinn and the day's limit. Ada has
// the first; the other two go to Avery. With no manager among the agents, those two are counted
// under the empty string and not dropped.
test('what no hire owns counts for the manager', () => {
  const { board, tasks } = parked('asked')
  const permissions = [{ ...step, id: 'r', at: 1, agentId: 'quinn' }]
  const items = needsYouItems(office({ board, tasks, permissions, ...dayUsed }))
  expect(Object.fromEntries(needCounts(items, board, agents))).toEqual({ ada: 1, avery: 2 })
  expect(Object.fromEntries(needCounts(items, board, agents.slice(1)))).toEqual({ ada: 1, '': 2 })
})

/**
 * `cardIds` stays empty although the tests below expect the goal's cards to be found: they belong
 * to it through their own `sprintId`.
 */
const sprint: Sprint = {
  id: 's',
  goal: '',
  status: 'planning',
  cardIds: [],
  burndown: [],
  createdAt: 1,
  updatedAt: 1,
}

test('a planned run comes before drafts, and those before a goal', () => {
  // The first index is 0, so `at && …` spreads nothing and c0 has no cost. The other two cost 2
  // each, which makes the 4 expected below. The minutes expected are not a plain sum, which would
  // be 50.
  const board = [30, 0, 20].map((minutes, at) =>
    card(`c${at}`, { sprintId: 's', estimate: { minutes, ...(at && { usd: 2 }) } }),
  )
  const goal = office({ board, sprints: [sprint] })
  expect(planSteps(goal)).toMatchObject({ source: 'goal', usd: 4, minutes: 40, missing: 1 })
  const drafts = { ...goal, tasks: [task('t', 'proposed')] }
  // Each state keeps what the one before it had, so the goal and the draft are still there when
  // the run is added. Only then does the result show which of them goes first.
  const runOf = (cardId: string) =>
    ({
      ...drafts,
      autopilot: { status: 'awaiting', plan: [{ cardId, sprintId: 's', tag: 'auto' }] },
    }) as const
  // The last run plans a card that isn't on the board. It has nothing to start, so the draft gets
  // its turn again.
  const plans = [goal, drafts, runOf('c0'), runOf('deleted')]
  expect(plans.map(each => goActions(each).map(({ type }) => type))).toEqual([
    ['autopilot_start', 'autopilot_checkpoints', 'sprint_start'],
    ['task_decision'],
    ['autopilot_checkpoints', 'autopilot_run'],
    ['task_decision'],
  ])
})

test('a goal waits for Go with what is still planned, and without such a job not at all', () => {
  const planOf = (menu: BoardCard['column'], letter: BoardCard['column']) => {
    const board = [card('menu', { column: menu }), card('letter', { column: letter })]
    const goal = office({ board: board.map(job => ({ ...job, sprintId: 's' })), sprints: [sprint] })
    return [planSteps(goal).steps.map(({ id }) => id), goalStatus(sprint, goal.board, goal)]
  }
  expect(planOf('todo', 'backlog')).toEqual([['menu'], 'planning'])
  expect(planOf('backlog', 'done')).toEqual([[], undefined])
})

test.each([
  ['own manager', 'me', 1],
  ['manager in an earlier version', undefined, 1],
  ["teammate's manager", 'ben', 0],
])('of a goal by their %s, the owner is asked for their Go or not', (_, plannedBy, steps) => {
  const board = [card('a', { sprintId: 's', assignee: 'developer' })]
  // For the earlier version the key is absent altogether, not present as `undefined`. A goal
  // without it is treated as the owner's own.
  const sprints = [{ ...sprint, ...(plannedBy && { plannedBy }) }]
  const shared = { board, sprints, myReviews: { userId: 'me', people: [] } }
  expect(planSteps(office(shared)).steps).toHaveLength(steps)
  // "developer" is none of the agents, so this also checks that the job isn't listed a second time
  // as one that nobody can do.
  expect(needsYouItems(office(shared))).toHaveLength(steps)
})

/**
 * The card "failed" is in neither this list nor the empty one: a job that already had a task is
 * not offered for Go again.
 */
const LEFT = ['left', 'own']
// The optional last column changes the goal itself, the one before it the office around it. Most
// rows differ from the first in a field or two, so a row that breaks points to the condition
// behind it.
test.each<[string, readonly string[], Partial<NeedsSource>, Partial<Sprint>?]>([
  ['was never planned', LEFT, {}],
  ['starts by itself', [], { autoStart: true }],
  [
    'has a manager who asks nobody',
    [],
    { agents: agents.map(agent => ({ ...agent, permissionMode: 'bypassPermissions' })) },
  ],
  ['was stopped', LEFT, { autoStart: true, autopilot: { status: 'finished', plan: [], heldBack: ['left'] } }],
  ['has used its budget', LEFT, { autoStart: true }, { paused: true }],
  ['is under way', [], { autopilot: { status: 'running', plan: [] } }],
  [
    'is planned and about to start',
    [],
    {
      autopilot: {
        status: 'awaiting',
        plan: [{ cardId: 'left', sprintId: 's', tag: 'auto' }],
        runWhenPlanned: true,
      },
    },
  ],
  ['may run on the computer of a teammate', [], { myReviews: { userId: 'me', people: [] } }],
  [
    'is to run on this computer of a team',
    LEFT,
    { myReviews: { userId: 'me', people: [] }, startedHere: ['s'] },
  ],
])('of a started goal that %s, %j wait for Go', (_, steps, fields, patch) => {
  const board = [
    card('left', { sprintId: 's' }),
    card('failed', { sprintId: 's', taskId: 't' }),
    card('own', { sprintId: 's', assignee: 'me' }),
  ]
  const started = { ...sprint, status: 'active', ...patch } as const
  const offered = (cards: readonly BoardCard[]) =>
    planSteps(office({ board: cards, sprints: [started], ...fields })).steps.map(({ id }) => id)
  // The second expectation takes "left" away and keeps the other two. "own" is offered only beside
  // a job that an agent could start, and never as the sole reason to ask for Go.
  expect(offered(board)).toEqual(steps)
  // What the owner does themselves needs no Go.
  expect(offered(board.slice(1))).toEqual([])
})

// The title names whoever had the task, the button whoever has the card now. The clash uses
// finished work because with a task still in "input" the button would name Ada, who asked.
test('whoever has the job by now is named to go on with it', () => {
  const storyOf = (rest: Partial<NeedsSource>) => {
    const [item] = needsYouItems(office(rest))
    return [item?.title, item?.story?.primary?.label]
  }
  const needsInput = { reason: 'conflict', question: 'It conflicts.', since: 5 } as const
  expect([
    storyOf(failed('It broke', { assignee: 'quinn' })),
    storyOf(finished({ assignee: 'quinn', needsInput })),
  ]).toEqual([
    ['Ada got stuck on “Menu”', 'Have Quinn try again'],
    ['Ada got stuck on “Menu”', 'Let Quinn carry on'],
  ])
})

test('finished work that clashed goes back to the plan where no agent has the job any more', () => {
  const needsInput = { reason: 'conflict', question: 'It conflicts.', since: 5 } as const
  // The label and the answer differ on purpose: the owner reads "Planned", while the answer sent
  // is the option's own wording, "Back to To do". Changing one to match the other would alter what
  // is sent.
  const back = {
    label: 'Back to Planned',
    action: { type: 'card_answer', id: 'Menu', answer: 'Back to To do' },
  }
  const parkedOnIt = finished({ assignee: 'me', needsInput })
  const [item] = needsYouItems(office(parkedOnIt))
  expect([item?.story?.primary, item?.buttons[0]]).toEqual([back, back])
  // The blocker brings `TRY` as its main fix, but trying again needs an agent, and the job is now
  // the owner's. So the first button has to be the way back within a run too.
  const [inRun] = needsYouItems(office({ ...parkedOnIt, ...blockedBy('conflict') }))
  expect(inRun?.buttons[0]).toEqual(back)
})
