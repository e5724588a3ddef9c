/** Whatever stops a job, the owner reads one true sentence, and each of its buttons works. */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import { DAY } from '../../../src/shared/basics/durations'
import { sum } from '../../../src/shared/basics/lists'
import { plainProblem } from '../../../src/shared/focused/focusedChat'
import { agentNow } from '../../../src/shared/focused/jobs/atWork'
import { cardAnswer } from '../../../src/shared/focused/jobs/stuckStory'
import { withAmount } from '../../../src/shared/focused/needs/blockers'
import type { NeedButton, NeedsYouItem } from '../../../src/shared/focused/needs/items'
import { needsYouItems } from '../../../src/shared/focused/needs/list'
import { goActions } from '../../../src/shared/focused/plan'
import { raisedCap } from '../../../src/shared/planning/runLines'
import { writeHook } from '../../kit/branches'
import { atEnd } from '../../kit/cleanup'
import { planOf } from '../../kit/heldTurns'
import { onPlan, scriptedModel, usedUp } from '../../kit/model'
import { openTeam } from '../../kit/team'
import { openScene, type Scene, type Stop, STOPS } from './stops'

/** The sentence that says what is the matter. */
const reads = ({ story, question, sentence }: NeedsYouItem): string => story?.stopped ?? question ?? sentence

/** The buttons that send something, as a row draws them. */
const buttonsOf = ({ story, buttons }: NeedsYouItem): readonly NeedButton[] =>
  (story
    ? [
        story.primary ?? { label: '' },
        { label: 'Tell', action: story.tell ? cardAnswer('Menu', 'Keep it short') : undefined },
        ...buttons.filter(({ label }) => label === 'Dismiss'),
        { label: 'Cancel', action: story.cancel },
      ]
    : buttons
  ).filter(button => 'action' in button && button.action)

/**
 * Looks the button up afresh in what the scene needs now, so a label that isn't offered fails the
 * test by name instead of doing nothing. The first button with that label wins when several items
 * share it.
 */
const press = async (scene: Scene, label: string): Promise<void> => {
  const { action } =
    scene
      .needs()
      .items.flatMap(buttonsOf)
      .find(button => button.label === label) ?? {}
  const { autopilot, board } = scene.shown()
  // The raised cap is worked out from the current autopilot and board at the moment of the press,
  // because `withAmount` needs a sum for a button that lets a job spend more.
  const usd = raisedCap(autopilot, board)
  await scene.act(withAmount(action ?? expect.unreachable(`No button ${label}`), usd))
}

/** What the item reads, and for each of its buttons where the job is afterwards: in a turn, or in a column. */
type Item = readonly [reads: string, after: Readonly<Record<string, string>>]

/**
 * What a stopped job reads by itself. The order of the keys matters: the test compares them with
 * the labels from `buttonsOf`, which puts the primary button first, then Tell, then Cancel. Tell
 * and the primary one both lead to a turn, Cancel to done.
 */
const story = (stopped: string, primary: string): Item => [
  stopped,
  { [primary]: 'turn', Tell: 'turn', Cancel: 'done' },
]
/**
 * What the same kind of stop reads in a run, where the owner may also skip the job, which puts it
 * in the backlog. The first button leads to a turn unless `then` names a column, as for a failed
 * landing, where keeping the changes finishes the job.
 */
const blocker = (sentence: string, first: string, then = 'turn'): Item => [
  sentence,
  { [first]: then, 'Skip it': 'backlog' },
]
/**
 * Shared by several stops, because a run words going in circles, failed checks and a failed task
 * alike. A later test reads its sentence through `PROBLEM[0]`.
 */
const PROBLEM = blocker('It ran into a problem', 'Try again')
const IN_THE_WAY = 'From Ada · Finished, but your own changes to the same files are in the way'
const IN_VAIN = "It's waiting on other work that can't finish first"
const retried = (stopped: string): Item => [stopped, { 'Have Ada try again': 'turn', Dismiss: 'todo' }]

/**
 * The key type ties this table to STOPS: a stop added there without an entry here doesn't compile.
 * The usage limit is left out because it asks nothing of a job and has a test of its own. Where
 * the second item is missing, a run is expected to read the same as a job by itself.
 */
const ITEMS: Readonly<
  Record<Exclude<keyof typeof STOPS, 'usage-limit'>, readonly [alone: Item, inRun?: Item]>
> = {
  asked: [['Which soup?', { Pea: 'turn' }]],
  unfinished: [['Shall I go on?', { Yes: 'turn' }]],
  turns: [
    story('Ada took longer than expected and paused.', 'Let Ada carry on'),
    blocker('It took longer than expected', 'Keep going'),
  ],
  loop: [story('It kept going in circles.', 'Have Ada try again'), PROBLEM],
  checks: [story("Its checks didn't pass.", 'Have Ada try again'), PROBLEM],
  budget: [
    story('It reached its spending limit.', 'Let Ada carry on'),
    blocker('From Ada · Reached its spending limit and stopped', 'Let it spend more'),
  ],
  'permission for a risky step': [
    ['For “Menu” · Stopped until you answer', { Allow: 'turn', "Don't allow": 'turn' }],
  ],
  'permission for a harmless step': [
    story('Ada wanted to use a tool on this computer, and nobody answered in time.', 'Let Ada carry on'),
  ],
  'permission for a question': [['Which soup?', { Pea: 'turn' }]],
  destructive: [
    [
      'Wants to write outside.',
      { 'Allow once': 'turn', 'Back to Planned': 'todo', 'Stop, unfinished': 'done' },
    ],
  ],
  review: [
    ["Your checker and manager couldn't get this ready", { 'Use it anyway': 'done', 'Try again': 'turn' }],
  ],
  conflict: [
    ['It clashed with other work.', { 'Let Ada carry on': 'turn', Cancel: 'done' }],
    blocker('It clashed with other finished work', 'Try again'),
  ],
  branch: [["Your own changes to the files aren't saved yet.", { 'Save my changes and start': 'turn' }]],
  'a failed task': [retried("Something went wrong and the job couldn't be finished."), PROBLEM],
  'a sign-out': [
    retried('Your AI plan signed you out. Sign in again and the team can carry on.'),
    ["You're signed out of your AI plan, so nothing can start", {}],
  ],
  'a failed landing': [
    [IN_THE_WAY, { 'Keep my changes and add this': 'done' }],
    blocker(IN_THE_WAY, 'Keep my changes and add this', 'done'),
  ],
  'a blocked wait': [[IN_VAIN, { 'Keep going': 'turn' }]],
}

/**
 * Brings a new scene to the given stop and lets it settle, so that the caller sees the final state
 * and not one on the way there. Each button gets its own scene, since a press changes the job for
 * good.
 */
const stopped = async (stop: Stop, inRun: boolean): Promise<Scene> => {
  const scene = await openScene(inRun, stop.settings)
  await stop.bring(scene)
  await scene.settle()
  return scene
}

/**
 * Each stop gives two cases. 'turns' has two items, so its cases differ; 'asked' has one, so the
 * default puts that same item in both.
 */
const CASES = Object.entries(ITEMS).flatMap(([name, [alone, inRun = alone]]) => [
  [name, 'by itself', alone] as const,
  [name, 'in a run', inRun] as const,
])

// For one stop, checks the sentence and the row of buttons, then presses each button in a fresh
// scene and waits for the place that the table names.
test.each(CASES)('%s, %s', async (name, where, [sentence, after]) => {
  const labels = Object.keys(after)
  // An item without buttons, such as the sign-out in a run, would skip the loop and check nothing.
  // The empty label gives it one round, which ends before the press.
  for (const label of labels.length ? labels : ['']) {
    const scene = await stopped(STOPS[name as keyof typeof STOPS], where === 'in a run')
    const { items, by } = scene.needs()
    // Comparing whole lists also proves that the stop shows up once: a second item about the same
    // job would fail here.
    expect(items.map(reads)).toEqual([sentence])
    expect(items.flatMap(buttonsOf).map(button => button.label)).toEqual(labels)
    // The counts in `by` must add up to one as well, so that they agree with the single item in
    // the list.
    expect(sum([...by.values()])).toBe(1)
    if (!label) return
    await press(scene, label)
    // A function and not a value, because the job moves on after the press and each try of
    // `waitFor` has to look again. A job in a turn counts as 'turn' whatever its column says.
    const whereNow = () => (scene.working().includes('Menu') ? 'turn' : scene.cardOf('Menu').column)
    // A run keeps a job that the owner took back, until they try it again or skip it.
    const left = label === 'Back to Planned' && scene.inRun ? ['You stopped it'] : []
    // The label is on both sides only so that a failure tells which button went wrong. The needs
    // are compared in the same step, since the old item has to be gone once the job has arrived.
    await vi.waitFor(() =>
      expect([label, whereNow(), scene.needs().items.map(reads)]).toEqual([label, after[label], left]),
    )
    // A job that works again may not keep the mark of what blocked it.
    if (after[label] === 'turn') expect(scene.cardOf('Menu').blocked).toBeUndefined()
  }
})

// Cancel puts the job in done with a note, so a retry has to undo both: the card is back in doing
// and the note is gone.
test('a job that the owner has cancelled starts again when they change their mind', async () => {
  const scene = await stopped(STOPS.loop, false)
  await press(scene, 'Cancel')
  await scene.act({ type: 'task_retry', taskId: scene.taskOf('Menu').id })
  expect([scene.working(), scene.cardOf('Menu')]).toMatchObject([
    ['Menu'],
    { column: 'doing', doneNote: undefined },
  ])
  await scene.end('Menu')
  await scene.settle()
  // After the second turn the job asks for a look like any other finished one. Nothing of the
  // earlier loop or of the cancelling is left in the list.
  expect(scene.needs().items.map(reads)).toEqual(['From Ada · New hire'])
})

// The check is on `cardIds`, because the claim is about jobs: no card may be marked as needing the
// owner while the limit holds.
test.each([false, true])('a usage limit asks nothing of a job, in a run: %s', async inRun => {
  const scene = await stopped(STOPS['usage-limit'], inRun)
  expect(scene.needs().cardIds).toEqual(new Set())
})

// Runs on a whole team with a scripted model instead of a scene, so that the limit comes in as the
// model's answer and takes the same way as a real one.
test('a job that finds the plan used up says that it goes on by itself', async () => {
  const model = await scriptedModel()
  onPlan()
  // The pattern matches any text, so whichever request comes first meets the limit. Its end lies
  // three days ahead, which keeps it in force for the whole test.
  model.on(/./, usedUp('seven_day', Date.now() + 3 * DAY))
  const team = await openTeam()
  team.start('Menu')
  // The task does stand at 'input', the state of one that waits for somebody. The checks below
  // show that this state alone doesn't put an item before the owner.
  await team.taskIs('Menu', 'input')
  await team.idle()
  const office = team.office.snapshot()
  expect(needsYouItems(office)).toEqual([])
  expect(agentNow('ada', office).line).toBe('Paused for a while, picks up by itself')
})

// Six failures in a row, each followed by the same button. If the retries ran out, the button
// would be missing in a later round and `press` would fail.
test('Try again starts a job however often it has failed', async () => {
  const scene = await stopped(STOPS['a failed task'], false)
  for (let round = 0; round < 6; round++) {
    await press(scene, 'Have Ada try again')
    // The item has to go as soon as the job works, or the owner would be asked about something
    // already under way.
    expect([scene.working(), scene.needs().items]).toEqual([['Menu'], []])
    await scene.end('Menu', 'Error: no disk', false)
  }
})

// 'Prices' occupies the hire, so the retried job can't start at once. The time in between is what
// counts here: the job has failed and doesn't work yet, but the run has it in hand and the owner
// has nothing to do.
test('a failure that the run will try again asks nothing while its hire is busy', async () => {
  const scene = await stopped(STOPS['a failed task'], true)
  scene.start('Prices')
  await scene.settle()
  await press(scene, 'Try again')
  expect(scene.needs().items).toEqual([])
  await scene.end('Prices')
  // Nobody presses anything again: the end of 'Prices' is enough for the run to start the job.
  await vi.waitFor(() => expect(scene.working()).toEqual(['Menu']))
})

// Follows a job from the owner's start through two failures: the run deals with the first by
// itself, and the second comes back to the owner.
test('a job that the run leaves to the owner is listed, starts, and can be tried again', async () => {
  const scene = await openScene(true)
  await scene.run([
    { Menu: { tag: 'needs-you' }, Flyer: { tag: 'needs-you', assignee: 'ben', after: ['Menu'] } },
  ])
  const asked = 'Needs you before it can start'
  // Both jobs are listed although 'Flyer' comes after 'Menu', because the run can start neither
  // without the owner.
  expect([scene.status(), scene.needs().items.map(reads)]).toEqual(['waiting', [asked, asked]])
  // Both items offer this button, and `press` takes the first, which is the one for 'Menu'. Once
  // that works, 'Flyer' isn't asked about either.
  await press(scene, 'Start it')
  expect([scene.working(), scene.needs().items]).toEqual([['Menu'], []])
  // From then on the run goes on with it by itself, and asks once that has failed, too.
  await scene.end('Menu', 'Error: no disk', false)
  // Sets the time of the failure far back and then has the run look again, so that it retries now
  // and the test needn't sit out a pause.
  scene.office.changeEntry('Menu', { failedAt: 1 })
  scene.office.pumpAutopilot()
  await vi.waitFor(() => expect(scene.working()).toEqual(['Menu']))
  await scene.end('Menu', 'Error: no disk', false)
  await vi.waitFor(() => expect(scene.status()).toBe('waiting'))
  // Dismissing clears what can be put aside. A job that the run is waiting for has to stay listed,
  // or the run would stand still with nothing to show for it.
  await scene.act({ type: 'inbox_dismiss' })
  expect(scene.needs().items.map(({ cardId }) => cardId)).toContain('Menu')
})

// The plan has the hire's job and the owner's in one step, so both are open at the same time. The
// run may finish only when the second one is done too.
test('a run that waits for a job of the owner lists it, and ends when they have done it', async () => {
  const scene = await openScene(true)
  const { office } = scene
  scene.add({ Menu: { assignee: 'me' }, Flyer: { assignee: 'ben', stakes: 'low' } })
  await scene.act({ type: 'autopilot_start', run: true })
  // Hands in the plan in place of a planner's turn. The start above has to come first, because it
  // sets up the `office.planner` that the plan is taken from.
  office.takePlan(office.planner, planOf([{ Flyer: { agent: 'ben' }, Menu: {} }]))
  await scene.settle()
  expect([scene.working(), scene.needs().items.map(reads)]).toEqual([['Flyer'], ['You do it']])
  await scene.end('Flyer')
  await scene.act({ type: 'card_move', id: 'Flyer', column: 'done' })
  // With the hire's job done, nothing is left that the run can move by itself, so it waits instead
  // of finishing.
  await vi.waitFor(() => expect(scene.status()).toBe('waiting'))
  await press(scene, "It's done")
  await vi.waitFor(() => expect(scene.status()).toBe('finished'))
  expect(scene.needs().items).toEqual([])
})

// Taking over has to end the hire's turn in both set-ups, whether it works in the shared folder or
// in a worktree.
test.each([
  ['in its folder', {}],
  ['on a branch of its own', { isolation: 'worktree', workBranch: 'dev' }],
] as const)('a job that the owner takes over from a hire at work %s is theirs alone', async (_, settings) => {
  const scene = await openScene(true, settings)
  // The second set-up names 'dev' as its work branch, so the branch has to exist before the run
  // starts its first job.
  if ('workBranch' in settings) await scene.git('switch', '-qc', 'dev')
  await scene.run([{ Menu: {}, Flyer: { agent: 'ben', after: ['Menu'] } }])
  expect(scene.working()).toEqual(['Menu'])
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
  await scene.settle()
  // The hire's turn is gone and the job is listed for the owner, while 'Flyer' still holds back
  // because the job before it isn't done.
  expect([scene.working(), scene.needs().items.map(reads)]).toEqual([[], ['You do it']])
  await press(scene, "It's done")
  await vi.waitFor(() => expect(scene.working()).toEqual(['Flyer']))
  expect([scene.cardOf('Menu').column, scene.needs().items]).toEqual(['done', []])
})

// The check is still running when the owner takes the job over. Its verdict could otherwise send
// the work back to a hire that no longer has it.
test('a finished job that the owner takes over waits for their look, and no check sends it back to its hire', async () => {
  const scene = await openScene(false)
  await scene.begin()
  await scene.end('Menu')
  // Written straight onto the card, so the check stays at 'running' and can't come to a verdict
  // during the test.
  const review = { verdict: 'running', notes: '', by: 'reviewer', at: Date.now() } as const
  scene.office.saveCard({ id: 'Menu', review })
  scene.start('Flyer', { assignee: 'ben', blockedBy: ['Menu'] })
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
  await scene.settle()
  expect(scene.cardOf('Menu').review).toBeUndefined()
  // The item is a review and not a request to do the job, since the work itself is finished.
  expect(scene.needs().items.map(({ kind }) => kind)).toEqual(['review'])
})

// One turn of the hire covers 'Menu' and 'Soup' together. Taking 'Soup' out of it may not stop the
// turn, and the end of the turn may not finish 'Soup'.
test('a job that a hire was to do along with another one is the owner’s once they take it over', async () => {
  const scene = await openScene(false)
  scene.add({ Soup: { assignee: 'ada' }, Flyer: { assignee: 'ben', blockedBy: ['Soup'] } })
  scene.start('Menu', { runsWith: ['Soup'] })
  // 'Flyer' waits for 'Soup', so there is started work that depends on it when the owner takes it
  // over.
  scene.office.delegateCard('Flyer', 'ben')
  await scene.settle()
  await scene.act({ type: 'card_save', card: { id: 'Soup', assignee: 'me' } })
  await scene.settle()
  expect([scene.working(), scene.needs().items.map(reads)]).toEqual([['Menu'], ['You do it']])
  await scene.end('Menu')
  // The turn that was to do both has ended, and the owner's job is still open and still theirs.
  expect(scene.cardOf('Soup')).toMatchObject({ column: 'doing', assignee: 'me' })
})

// An own job outside a run is listed once something that was started depends on it. Before that it
// just lies on the board.
test('what the owner does themselves is listed while a job that was started waits for it, and can be done', async () => {
  const scene = await openScene(false)
  scene.add({
    Photos: { assignee: 'me' },
    Menu: { assignee: 'ada', blockedBy: ['Photos'] },
  })
  expect(scene.needs().items).toEqual([])
  // Starting 'Menu' is what changes the list: it can't begin before 'Photos', so now the owner
  // holds it up.
  scene.office.delegateCard('Menu', 'ada')
  await scene.settle()
  expect(scene.needs().items.map(({ title }) => title)).toEqual(['Photos'])
  await press(scene, "It's done")
  await vi.waitFor(() => expect([scene.working(), scene.needs().items]).toEqual([['Menu'], []]))
})

// Until Go, the goal is one item that counts its steps. After it, the owner's job stands for
// itself and the hire's job follows it.
test('the owner hears of their own job in a goal that was started on the board', async () => {
  const scene = await openScene(false)
  const { sprint } = scene.office.createSprintPlan('lead', { goal: 'Open', cards: [] })
  scene.add({
    Photos: { assignee: 'me', sprintId: sprint.id },
    Menu: { assignee: 'ada', sprintId: sprint.id, blockedBy: ['Photos'] },
  })
  await scene.act({ type: 'sprint_start', id: sprint.id })
  expect(scene.needs().items.map(({ sentence }) => sentence)).toEqual(['2 steps · Starts when you say go'])
  for (const action of goActions(scene.shown())) await scene.act(action)
  // The plan puts both jobs side by side without an order between them. The link on the board
  // still counts, which is why 'Menu' doesn't work yet.
  scene.office.takePlan(scene.office.planner, planOf([{ Photos: {}, Menu: {} }]))
  await scene.settle()
  expect([scene.working(), scene.needs().items.map(({ title }) => title)]).toEqual([[], ['Photos']])
  await press(scene, "It's done")
  await vi.waitFor(() => expect([scene.working(), scene.needs().items]).toEqual([['Menu'], []]))
})

// Go brings up a planner, and here the planner ends without a plan. The goal must offer its Go
// again, with the same sentence as before.
test('a goal that its Go could not start waits for another', async () => {
  const scene = await openScene(false)
  const { sprint } = scene.office.createSprintPlan('lead', { goal: 'Open', cards: [] })
  scene.add({ Menu: { assignee: 'ada', sprintId: sprint.id } })
  await scene.settle()
  const go = async (): Promise<void> => {
    for (const action of goActions(scene.shown())) await scene.act(action)
  }
  // The second round shows that another Go starts another planner, as the count goes from 1 to 2,
  // and that a second failure loses nothing either.
  for (const planned of [1, 2]) {
    expect(scene.needs().items.map(({ sentence }) => sentence)).toEqual(['1 step · Starts when you say go'])
    await go()
    expect([scene.planners.length, scene.needs().items]).toEqual([planned, []])
    scene.planners.at(-1)?.end()
    await scene.settle()
  }
})

/**
 * Removes the hire the way the office learns of it: the file goes first, then `takeInChoice` has
 * the office take the change in. The other way round, it would still find the hire.
 */
const letAdaGo = async (scene: Scene): Promise<void> => {
  rmSync(join(scene.folder, '.halvo/agents/ada.md'))
  scene.office.takeInChoice()
  await scene.settle()
}
const NOBODY = 'Your manager can do “Menu” now, or suggest a hire.'

// By itself the job turns straight into the question of who does it. In a run the failure stays
// until the owner tries again, and only then does it show that nobody is there. The list holds one
// item at each point.
test.each([false, true])('the failed job of a hire that was let go shows once, in a run: %s', async inRun => {
  const scene = await stopped(STOPS['a failed task'], inRun)
  await letAdaGo(scene)
  if (inRun) {
    expect(scene.needs().items.map(reads)).toEqual([PROBLEM[0]])
    await press(scene, 'Try again')
  }
  expect(scene.needs().items.map(reads)).toEqual([NOBODY])
})

// The job was finished before the hire left, so the gap shows only when it is sent back. The
// owner's note has to outlive that, as whoever takes the job needs it.
test('work that is sent back to a hire that was let go looks for somebody else', async () => {
  const scene = await openScene(false)
  await scene.begin()
  await scene.end('Menu')
  await scene.settle()
  await letAdaGo(scene)
  await scene.act({ type: 'card_review', id: 'Menu', decision: 'send_back', note: 'More soup' })
  expect(scene.needs().items.map(reads)).toEqual([NOBODY])
  expect(scene.cardOf('Menu').description).toContain('More soup')
  // The manager's last note goes through `plainProblem`, which leaves the sentence that the owner
  // can read.
  expect(plainProblem(scene.notesOf('lead').at(-1) ?? '')).toBe(
    'Nobody on the team can take on “Menu” now. Ask your manager to do it, or to hire someone for it.',
  )
})

// The task was made for the hire and had no Go yet when the hire left. Go then gives it to 'lead'
// instead of stopping at a missing agent.
test('the manager does what it had planned for a hire that was let go', async () => {
  const scene = await openScene(false)
  const work = { agentId: 'ada', title: 'Flyer', brief: 'Make a flyer.', stakes: 'low' } as const
  scene.office.createTask(work)
  await letAdaGo(scene)
  for (const action of goActions(scene.shown())) await scene.act(action)
  expect([scene.needs().items, scene.office.board.list]).toMatchObject([
    [],
    [{ title: 'Flyer', column: 'doing', assignee: 'lead' }],
  ])
})

// The manager has two things open: a question about 'Menu' and a job that nobody has. The press
// sends it a message about 'Flyer', and that message may not pass for the reply to the question.
test("what the manager is told to do isn't its answer to what another job asks", async () => {
  const scene = await openScene(false)
  scene.add({ Menu: { assignee: 'lead' }, Flyer: {} })
  scene.office.delegateCard('Menu', 'lead')
  await scene.settle()
  await scene.park('Menu', { reason: 'asked', question: 'Which soup?' })
  await press(scene, 'Let your manager do it')
  expect(scene.cardOf('Menu').needsInput?.question).toBe('Which soup?')
  expect(scene.office.chatOf('lead').list.at(-1)).toMatchObject({ text: expect.stringContaining('- Flyer') })
})

// A new `cause` tells this item from the one just answered. With the same cause, the failed
// attempt would look like the old item.
test("when the owner's changes can't be saved, the item is a new one to answer", async () => {
  const scene = await stopped(STOPS['a failed landing'], false)
  const before = scene.needs().items[0]?.cause
  // Git gives up a commit when this hook ends with an error, so saving the owner's changes fails
  // for certain.
  await writeHook(scene, 'pre-commit', 'exit 1')
  await press(scene, 'Keep my changes and add this')
  await vi.waitFor(() => expect(scene.needs().items[0]?.cause).not.toBe(before))
})

// The job is parked for the budget, but the list shows the team's limit instead of a story about
// the job, since raising or waiting out the limit is what helps.
test("the day's limit stands for the jobs that it stopped, and only while it stops them", async () => {
  const scene = await openScene(false, { budget: { perTaskUsd: 0, dailyUsd: 5 } })
  // Spending 5 of 5 dollars already counts as reached, so the job stops without a cent over the
  // limit.
  scene.office.countSpend(5)
  await scene.begin()
  expect(scene.cardOf('Menu').needsInput?.reason).toBe('budget')
  expect(scene.needs().items.map(reads)).toEqual(["The team reached today's limit ($5.00) · Back tomorrow"])
  // Lifts the limit before the office is told to resume. The other way round, the job would meet
  // the same limit again.
  setDevFlags({ unlimitedUsage: true })
  scene.office.emitSnapshot()
  scene.office.resumeAfterBudget()
  await scene.settle()
  expect([scene.working(), scene.needs().items]).toEqual([['Menu'], []])
})

// Here no job was started at all: the spending alone puts up the item, and the date alone has to
// take it away.
test("the day's limit is gone the next day, though nothing was spent since", async () => {
  const scene = await openScene(false, { budget: { perTaskUsd: 0, dailyUsd: 5 } })
  scene.office.countSpend(5)
  expect(scene.needs().items).toHaveLength(1)
  // Moves the date and leaves the timers real, so `settle` can still wait. The clean-up puts the
  // clock back for the tests after this one.
  vi.setSystemTime(Date.now() + 2 * DAY)
  atEnd(() => void vi.useRealTimers())
  scene.office.resumeAfterBudget()
  await scene.settle()
  expect(scene.needs().items).toEqual([])
})

// The same small job under two review modes. When the checker's yes is enough, it goes to done
// without a word; when the owner's is needed too, it stops in review.
test.each([
  ['agent', 'done', []],
  ['agent+human', 'review', ['From Ada · Ready to look at']],
] as const)(
  "with review mode %s, a trusted hire's small job ends in %s",
  async (reviewMode, column, items) => {
    const scene = await openScene(false, { reviewMode })
    await scene.act({ type: 'trust_set', agentId: 'ada', mode: 'trust' })
    await scene.begin()
    await scene.end('Menu')
    await scene.settle()
    expect([scene.cardOf('Menu').column, scene.needs().items.map(reads)]).toEqual([column, items])
    // One notice for each expected item, so the first mode must give none: a job that is already
    // done doesn't call for the owner.
    expect(scene.notices()).toEqual(items.map(() => 'Ready to look at: Menu'))
  },
)
