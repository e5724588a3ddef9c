/** What an owner does themselves has its place in the plan: it is asked for in its turn, and never lost. */
import { expect, test, vi } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import type { NeedsYouItem } from '../../../src/shared/focused/needs/items'
import { goActions, goalStatus, planSteps } from '../../../src/shared/focused/plan'
import { isHeldBack } from '../../../src/shared/planning/run/runRules'
import { planOf, type Planned } from '../../kit/heldTurns'
import { openScene, type Scene } from './stops'

/**
 * 'me' as assignee stands for the owner. These jobs get no turn, so they go on only when the owner
 * says so.
 */
const OWN = { assignee: 'me' } as const
const ADAS = { assignee: 'ada', stakes: 'low' } as const
const BENS = { assignee: 'ben', stakes: 'low' } as const

type Jobs = Readonly<Record<string, Planned>>
/**
 * Taken from the second parameter of `openScene`, so it follows that function when its settings
 * change.
 */
type Settings = NonNullable<Parameters<typeof openScene>[1]>

/** A goal whose jobs come one after another, and wait for Go. */
const openGoal = async (jobs: Jobs, settings: Settings = {}) => {
  const scene = await openScene(true, settings)
  await addGoal(scene, jobs)
  return scene
}

/**
 * Makes a goal and chains its jobs in the order of their keys. It can be called again on the same
 * scene to put further goals beside the first.
 */
const addGoal = async (scene: Scene, jobs: Jobs): Promise<void> => {
  const { sprint } = scene.office.createSprintPlan('lead', { goal: 'Open', cards: [] })
  const titles = Object.keys(jobs)
  const inTurn = titles.map((title, at) => {
    // Each job waits for the one just before it. For Cake, Recipe and Bake, the first gets an
    // empty list, Recipe gets Cake, and Bake gets Recipe alone. Titles serve as ids here, which is
    // why they can be used as links.
    const before = titles.slice(Math.max(0, at - 1), at)
    return [title, { ...jobs[title], sprintId: sprint.id, blockedBy: before }]
  })
  scene.add(Object.fromEntries(inTurn) as Jobs)
  await scene.settle()
}

/**
 * The titles that the plan still holds before Go. A job that was started is no longer among them.
 */
const steps = (scene: Scene): readonly string[] => planSteps(scene.shown()).steps.map(({ title }) => title)

/** How the plan stands in the manager's chat. */
const stands = (scene: Scene): string | undefined => {
  // Looks at the first goal alone, so in a scene with several goals it says nothing of the others.
  const { sprints, board } = scene.shown()
  return goalStatus(sprints[0] ?? expect.unreachable(), board, scene.shown())
}

/**
 * Sends what Go would send at this moment. It works on the current state, so calling it again goes
 * on to the next goal that waits.
 */
const go = async (scene: Scene): Promise<void> => {
  for (const action of goActions(scene.shown())) await scene.act(action)
}

/** The manager plans what Go was said to, in the order of the board's links. */
const planned = async ({ office, settle }: Scene, without: readonly string[] = []): Promise<void> => {
  // Takes the cards that the planner was given, without those the test leaves out. With no planner
  // the list is empty and so is the plan.
  const cards = office.board.withIds(office.planner?.cardIds ?? []).filter(({ id }) => !without.includes(id))
  const entry = ({ id, assignee, blockedBy }: BoardCard) => [id, { agent: assignee, after: blockedBy }]
  // All jobs go into one step, and the order comes from `after` alone, which repeats the links on
  // the board.
  office.takePlan(office.planner, planOf([Object.fromEntries(cards.map(entry)) as Jobs]))
  await settle()
}

/**
 * Ending the turn may leave the card in review, so the move to done is a step of its own. Jobs
 * that come after it start from there.
 */
const finish = async (scene: Scene, title: string): Promise<void> => {
  await scene.end(title)
  await scene.act({ type: 'card_move', id: title, column: 'done' })
}

/**
 * Keeps the items that ask the owner to do something and drops the rest, such as reviews and goals
 * that wait for Go.
 */
const asked = (scene: Scene): readonly string[] =>
  scene.needs().items.flatMap(({ title, kind }) => (kind === 'checkin' ? title : []))

/**
 * Searches by title as well as by label, since several own jobs can be listed at once and each has
 * the same "It's done".
 */
const press = async (scene: Scene, title: string, label: string): Promise<void> => {
  const item = scene.needs().items.find((each: NeedsYouItem) => each.title === title)
  const button = item?.buttons.find(each => each.label === label)
  await scene.act(button && 'action' in button && button.action ? button.action : expect.unreachable(label))
}

// Cuts the planning off in two ways before any plan is there. Both must leave the jobs with the
// goal, so that a second Go plans all of them.
test.each<[string, (scene: Scene) => Promise<void>]>([
  ['was stopped', scene => scene.act({ type: 'plan_stop' })],
  [
    'ended with the app',
    async scene => {
      scene.office.failCutOffPlanning()
      await scene.settle()
    },
  ],
])('an own last job is in the plan that is made after one that %s', async (_, cut) => {
  const scene = await openGoal({ Menu: ADAS, Photos: OWN })
  await go(scene)
  await cut(scene)
  // Both steps are back in the plan, and the owner's job isn't asked for, as nothing has started
  // yet.
  expect([steps(scene), asked(scene)]).toEqual([['Menu', 'Photos'], []])
  await go(scene)
  await planned(scene)
  expect([scene.working(), asked(scene)]).toEqual([['Menu'], []])
  await finish(scene, 'Menu')
  // The owner is asked only now, since 'Photos' comes after 'Menu'.
  expect(asked(scene)).toEqual(['Photos'])
  await press(scene, 'Photos', "It's done")
  await vi.waitFor(() => expect([scene.status(), scene.needs().items]).toEqual(['finished', []]))
})

test('each plan that gets its Go while another one is being made joins the run', async () => {
  const scene = await openGoal({ Menu: ADAS })
  await addGoal(scene, { Flyer: BENS })
  await addGoal(scene, { Website: { assignee: 'cy' } })
  // The second and third Go come while the first plan is still in the making, so they have to be
  // kept for later.
  for (let goal = 0; goal < 3; goal++) await go(scene)
  await planned(scene)
  await planned(scene)
  // Three goals got their Go and two plans were handed in, yet the run has to hold three entries.
  // A Go that came in between and got lost would leave fewer.
  expect(scene.office.state.autopilot.plan).toHaveLength(3)
})

// The second goal mixes own jobs with those of a hire, so each own job has to wait for the one
// before it, also with no run to keep the order.
test('where jobs start by themselves, own ones are asked for in their turn without a run, until the owner stops the plan', async () => {
  const scene = await openGoal({ Menu: ADAS }, { autoApproveTasks: true })
  await go(scene)
  await planned(scene)
  await addGoal(scene, { Photos: OWN, Website: BENS, Captions: OWN, Flyer: BENS })
  await go(scene)
  // 'Captions' is an own job too, but 'Website' comes before it, so it isn't asked for yet.
  expect(asked(scene)).toEqual(['Photos'])
  await press(scene, 'Photos', "It's done")
  expect([scene.working(), asked(scene)]).toEqual([['Menu', 'Website'], []])
  await finish(scene, 'Menu')
  await finish(scene, 'Website')
  expect(asked(scene)).toEqual(['Captions'])
  // Stopping the plan takes back the request for 'Captions', although its turn had come.
  await scene.act({ type: 'plan_stop' })
  expect(asked(scene)).toEqual([])
})

// Three goals have their Go when the stop comes, and none may start or ask afterwards, even where
// jobs start by themselves.
test('who stops a plan while it is being made stops all that got its Go', async () => {
  const scene = await openGoal({ Menu: ADAS }, { autoApproveTasks: true })
  await addGoal(scene, { Flyer: BENS })
  await addGoal(scene, { Photos: OWN, Website: { assignee: 'cy' } })
  for (let goal = 0; goal < 3; goal++) await go(scene)
  await scene.act({ type: 'plan_stop' })
  expect([scene.working(), asked(scene)]).toEqual([[], []])
})

test('a run that waits for the owner lists all own jobs, and goes on by what they say is done', async () => {
  const scene = await openGoal({ Cake: OWN, Recipe: ADAS, Bake: OWN, Sell: BENS })
  await go(scene)
  await planned(scene)
  // 'Bake' is listed ahead of its turn because nothing moves until the owner acts, so they may as
  // well see all that is theirs.
  expect([scene.status(), asked(scene)]).toEqual(['waiting', ['Cake', 'Bake']])
  await press(scene, 'Cake', "It's done")
  // As soon as 'Recipe' works, 'Bake' leaves the list again and comes back when its turn is there.
  expect([scene.working(), asked(scene)]).toEqual([['Recipe'], []])
  await finish(scene, 'Recipe')
  expect(asked(scene)).toEqual(['Bake'])
  await press(scene, 'Bake', "It's done")
  expect(scene.working()).toEqual(['Sell'])
})

test('an own job is asked for before its turn once nothing in the run moves', async () => {
  const scene = await openGoal({ Recipe: ADAS, Bake: OWN })
  await go(scene)
  await planned(scene)
  expect(asked(scene)).toEqual([])
  // Taking 'Recipe' out leaves the run with nothing in motion, so it falls back to asking for what
  // is left to the owner.
  await scene.act({ type: 'card_move', id: 'Recipe', column: 'backlog' })
  expect([scene.status(), asked(scene)]).toEqual(['waiting', ['Bake']])
})

// Skipping the first of four chained jobs leaves out the three after it. They stay in the goal,
// and a second Go runs them without the skipped one.
test('who skips an own job reads what that drops, and Go takes up the rest without it', async () => {
  const scene = await openGoal({ Cake: OWN, Recipe: ADAS, Bake: OWN, Sell: BENS })
  await go(scene)
  await planned(scene)
  expect(stands(scene)).toBe('active')
  await press(scene, 'Cake', 'Skip it')
  await vi.waitFor(() => expect(scene.status()).toBe('finished'))
  expect(scene.notesOf('lead')).toContain(
    'Skipped “Cake”. “Recipe”, “Bake” and “Sell” come after it and are left out too. Once the rest of the plan is done, you can start those with Go.',
  )
  // The run is over, but the goal is back in planning with three steps, so the dropped jobs aren't
  // lost.
  expect([scene.working(), stands(scene), steps(scene)]).toEqual([[], 'planning', ['Recipe', 'Bake', 'Sell']])
  await go(scene)
  await planned(scene)
  // 'Recipe' starts at once, which shows that its link to the skipped 'Cake' no longer holds it.
  expect([scene.working(), steps(scene), asked(scene)]).toEqual([['Recipe'], [], []])
  await finish(scene, 'Recipe')
  expect(asked(scene)).toEqual(['Bake'])
  await press(scene, 'Bake', "It's done")
  await finish(scene, 'Sell')
  expect([stands(scene), scene.needs().items]).toEqual(['closed', []])
})

test.each([false, true])(
  'the manager and the owner read what waits for a job that was left out, also where jobs start by themselves: %s',
  async autoApproveTasks => {
    const scene = await openGoal({ Letter: ADAS, Website: BENS }, { autoApproveTasks })
    const lead = await scene.toolsOf('lead')
    await scene.beginTurn('lead')
    // The link stays when a job is put in the backlog, and the tool's answer says so, since the
    // manager has to decide whether 'Website' goes ahead.
    expect(await lead.call('board_update_card', { id: 'Letter', column: 'backlog' })).toBe(
      'Updated. Still blocked by it: card Website “Website”. Use unblock on what goes ahead without it.',
    )
    await go(scene)
    await planned(scene)
    expect(scene.working()).toEqual([])
    expect(scene.notesOf('lead')).toContain('“Website” starts by itself once “Letter” is done.')
    // Taking the link away is enough to start 'Website'; it needs no second Go.
    expect(await lead.call('board_update_card', { id: 'Website', unblock: ['Letter'] })).toBe('Updated.')
    await scene.settle()
    expect(scene.working()).toEqual(['Website'])
  },
)

// A stop holds back work for agents. The owner's job isn't affected by it, but it falls under the
// same stop once an agent gets it.
test('what the owner does themselves is never stopped, until they give it to an agent', async () => {
  const scene = await openGoal({ Recipe: ADAS, Bake: OWN }, { autoApproveTasks: true })
  await go(scene)
  await planned(scene)
  await scene.act({ type: 'autopilot_stop' })
  // Both are functions because the card and the autopilot change below, and the second check needs
  // their later state.
  const isStopped = () => scene.office.isStopped(scene.cardOf('Bake'))
  const waitsForStart = () => isHeldBack(scene.cardOf('Bake'), scene.shown().autopilot)
  expect([isStopped(), waitsForStart()]).toEqual([false, false])
  await finish(scene, 'Recipe')
  await scene.act({ type: 'card_save', card: { id: 'Bake', assignee: 'ben' } })
  // 'Recipe' is done, so nothing before 'Bake' is in the way. It is the earlier stop that keeps
  // 'ben' from starting.
  expect([isStopped(), waitsForStart(), scene.working()]).toEqual([true, true, []])
})

test.each([
  ['the owner', 'a single job', false],
  ['the owner', 'a job of a run', true],
  ['the manager', 'a single job', false],
  ['the manager', 'a job of a run', true],
])('once %s gives an agent back %s, only a run goes on with it by itself', async (who, _, inRun) => {
  const scene = await openScene(inRun)
  const lead = await scene.toolsOf('lead')
  // Hands the job over by the owner's own action or by the manager's tool. The rest of the test is
  // the same for both, so the two ways must lead to the same state.
  const give = async (assignee: string): Promise<void> => {
    if (who === 'the owner') return scene.act({ type: 'card_save', card: { id: 'Menu', assignee } })
    expect(await lead.call('board_update_card', { id: 'Menu', assignee })).toBe('Updated.')
    await scene.settle()
  }
  await scene.begin()
  await scene.beginTurn('lead')
  await give('me')
  expect([scene.working(), scene.cardOf('Menu').column]).toEqual([[], 'todo'])
  expect(asked(scene)).toEqual(inRun ? ['Menu'] : [])
  await give('ben')
  // A run starts the job for 'ben' without being asked. A single job stays where it is until
  // somebody starts it.
  expect([scene.working(), asked(scene)]).toEqual([inRun ? ['Menu'] : [], []])
  await give('me')
  await scene.act({ type: 'card_move', id: 'Menu', column: 'done' })
  expect([scene.working(), scene.needs().items, scene.cardOf('Menu').column]).toEqual([[], [], 'done'])
})

test("work that waits for the owner's yes leaves Review once the manager notes that they do it", async () => {
  const scene = await openScene(false)
  await scene.begin()
  // Replaces the check with one that does nothing, so the card can be put in review by hand and
  // stays there.
  scene.office.reviewCard = async () => undefined
  await scene.end('Menu')
  await scene.act({ type: 'card_move', id: 'Menu', column: 'review' })
  expect(scene.needs().items).toMatchObject([{ kind: 'review' }])
  const lead = await scene.toolsOf('lead')
  await scene.beginTurn('lead')
  await lead.call('board_update_card', { id: 'Menu', assignee: 'me' })
  await scene.settle()
  expect([scene.needs().items, scene.cardOf('Menu').column]).toEqual([[], 'todo'])
})

// Four ways for a job to be with the owner. Whatever happened before, giving it to an agent
// afterwards may not start it unasked.
test.each<[string, (scene: Scene) => Promise<void>, boolean?]>([
  ['has only begun themselves', async scene => scene.add({ Menu: OWN })],
  [
    'had taken over from an agent that had asked them something',
    async scene => {
      await scene.begin()
      await scene.park('Menu', { reason: 'asked', question: 'Soup?', manager: 'passed' })
      await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
    },
  ],
  [
    'had taken over in a run that they stopped since',
    async scene => {
      await scene.begin()
      await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
      await scene.act({ type: 'autopilot_stop' })
    },
    true,
  ],
  [
    'had stopped before they took it on',
    async scene => {
      await scene.begin()
      await scene.act({ type: 'card_move', id: 'Menu', column: 'backlog' })
      await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
    },
  ],
])('a job that the owner %s waits for its Start once an agent gets it', async (_, bring, inRun = false) => {
  const scene = await openScene(inRun)
  await bring(scene)
  // The owner has begun the job themselves. Being in doing must not be taken for an agent's work
  // when the assignee changes.
  await scene.act({ type: 'card_move', id: 'Menu', column: 'doing' })
  expect(scene.office.assignCard('Menu', 'ada').text).toContain("so you can't start it")
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'ben' } })
  expect([scene.working(), scene.cardOf('Menu').column]).toEqual([[], 'todo'])
})
