/** What an owner does themselves has its place in the plan: it is asked for in its turn, and never lost. */
import { expect, test, vi } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import type { NeedsYouItem } from '../../../src/shared/focused/needs/items'
import { goActions, goalStatus, planSteps } from '../../../src/shared/focused/plan'
import { isHeldBack } from '../../../src/shared/planning/run/runRules'
import { countOfficeNeeds } from '../../../src/shared/standing/projectNeeds'
import { planOf, type Planned } from '../../kit/heldTurns'
import { openScene, type Scene } from './stops'

const OWN = { assignee: 'me' } as const
const ADAS = { assignee: 'ada', stakes: 'low' } as const
const BENS = { assignee: 'ben', stakes: 'low' } as const

type Jobs = Readonly<Record<string, Planned>>
type Settings = NonNullable<Parameters<typeof openScene>[1]>

/** A goal whose jobs come one after another, and wait for Go. */
const openGoal = async (jobs: Jobs, settings: Settings = {}) => {
  const scene = await openScene(true, settings)
  const { sprint } = scene.office.createSprintPlan('lead', { goal: 'Open', cards: [] })
  const titles = Object.keys(jobs)
  const inTurn = titles.map((title, at) => {
    const before = titles.slice(Math.max(0, at - 1), at)
    return [title, { ...jobs[title], sprintId: sprint.id, blockedBy: before }]
  })
  scene.add(Object.fromEntries(inTurn) as Jobs)
  await scene.settle()
  return scene
}

const steps = (scene: Scene): readonly string[] => planSteps(scene.shown()).steps.map(({ title }) => title)

/** How the plan stands in the manager's chat. */
const stands = (scene: Scene): string => {
  const { sprints, board } = scene.shown()
  return goalStatus(sprints[0] ?? expect.unreachable(), board, scene.shown())
}

const go = async (scene: Scene): Promise<void> => {
  for (const action of goActions(scene.shown())) await scene.act(action)
}

/** The manager plans what Go was said to, in the order of the board's links. */
const planned = async ({ office, settle }: Scene, without: readonly string[] = []): Promise<void> => {
  const cards = office.board.withIds(office.planner?.cardIds ?? []).filter(({ id }) => !without.includes(id))
  const entry = ({ id, assignee, blockedBy }: BoardCard) => [id, { agent: assignee, after: blockedBy }]
  office.takePlan(office.planner, planOf([Object.fromEntries(cards.map(entry)) as Jobs]))
  await settle()
}

const finish = async (scene: Scene, title: string): Promise<void> => {
  await scene.end(title)
  await scene.act({ type: 'card_move', id: title, column: 'done' })
}

const asked = (scene: Scene): readonly string[] =>
  scene.needs().items.flatMap(({ title, kind }) => (kind === 'checkin' ? title : []))

const press = async (scene: Scene, title: string, label: string): Promise<void> => {
  const item = scene.needs().items.find((each: NeedsYouItem) => each.title === title)
  const button = item?.buttons.find(each => each.label === label)
  await scene.act(button && 'action' in button && button.action ? button.action : expect.unreachable(label))
}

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
  expect([steps(scene), asked(scene)]).toEqual([['Menu', 'Photos'], []])
  await go(scene)
  await planned(scene)
  expect([scene.working(), asked(scene)]).toEqual([['Menu'], []])
  await finish(scene, 'Menu')
  expect(asked(scene)).toEqual(['Photos'])
  await press(scene, 'Photos', "It's done")
  await vi.waitFor(() => expect([scene.status(), scene.needs().items]).toEqual(['finished', []]))
})

test.each<[string, Jobs, (scene: Scene) => Promise<void>, object?]>([
  [
    'the app was closed while it was planned, and its sprint started the rest',
    { Menu: ADAS, Photos: OWN },
    async scene => {
      scene.office.failCutOffPlanning()
      await scene.settle()
      expect(asked(scene)).toEqual([])
      await finish(scene, 'Menu')
    },
    { autoApproveTasks: true },
  ],
  ['nothing but it was planned', { Photos: OWN }, scene => scene.act({ type: 'plan_stop' })],
  [
    'the manager left it out',
    { Menu: ADAS, Photos: OWN },
    async scene => {
      await planned(scene, ['Photos'])
      expect(asked(scene)).toEqual([])
      await finish(scene, 'Menu')
    },
  ],
  [
    'the run was stopped during the job before it',
    { Menu: ADAS, Photos: OWN },
    async scene => {
      await planned(scene)
      await scene.act({ type: 'autopilot_stop' })
      expect(asked(scene)).toEqual([])
      await finish(scene, 'Menu')
    },
  ],
])(
  'an own job that is all that is left of a goal is asked for, though %s',
  async (_, jobs, cut, settings) => {
    const scene = await openGoal(jobs, settings)
    await go(scene)
    expect(asked(scene)).toEqual([])
    await cut(scene)
    expect([steps(scene), asked(scene)]).toEqual([[], ['Photos']])
    await press(scene, 'Photos', "It's done")
    expect(scene.needs().items).toEqual([])
  },
)

test.each<[string, Settings, (scene: Scene) => Promise<void>]>([
  [
    'a run',
    {},
    async scene => {
      await go(scene)
      await planned(scene)
      expect(scene.status()).toBe('waiting')
    },
  ],
  [
    'a sprint that works by itself',
    { autoApproveTasks: true },
    scene => scene.act({ type: 'sprint_start', id: scene.cardOf('Cake').sprintId ?? '' }),
  ],
])(
  '%s asks only for own jobs that can be done now, and an early end of one starts nothing',
  async (_, settings, begin) => {
    const scene = await openGoal({ Cake: OWN, Recipe: ADAS, Bake: OWN, Sell: BENS }, settings)
    await begin(scene)
    expect(asked(scene)).toEqual(['Cake'])
    // On its own page, any job can be closed.
    await scene.act({ type: 'card_move', id: 'Bake', column: 'done' })
    expect([scene.working(), asked(scene)]).toEqual([[], ['Cake']])
    await press(scene, 'Cake', "It's done")
    expect(scene.working()).toEqual(['Recipe'])
    await finish(scene, 'Recipe')
    expect(scene.working()).toEqual(['Sell'])
  },
)

test('an own job is asked for out of its turn only where nothing else can go on', async () => {
  const scene = await openGoal({ Recipe: ADAS, Bake: OWN })
  await go(scene)
  await planned(scene)
  await scene.park('Recipe')
  expect([scene.status(), scene.needs().items.map(({ cardId }) => cardId)]).toEqual(['waiting', ['Recipe']])
  await scene.act({ type: 'card_move', id: 'Recipe', column: 'backlog' })
  expect(asked(scene)).toEqual(['Bake'])
})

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
  expect([scene.working(), stands(scene), steps(scene)]).toEqual([[], 'planning', ['Recipe', 'Bake', 'Sell']])
  await go(scene)
  await planned(scene)
  expect([scene.working(), steps(scene), asked(scene)]).toEqual([['Recipe'], [], []])
  await finish(scene, 'Recipe')
  expect(asked(scene)).toEqual(['Bake'])
  await press(scene, 'Bake', "It's done")
  await finish(scene, 'Sell')
  expect([stands(scene), scene.needs().items]).toEqual(['closed', []])
})

test('what the owner does themselves is never stopped, until they give it to an agent', async () => {
  const scene = await openGoal({ Recipe: ADAS, Bake: OWN }, { autoApproveTasks: true })
  await go(scene)
  await planned(scene)
  await scene.act({ type: 'autopilot_stop' })
  const isStopped = () => scene.office.isStopped(scene.cardOf('Bake'))
  const waitsForStart = () => isHeldBack(scene.cardOf('Bake'), scene.shown().autopilot)
  expect([isStopped(), waitsForStart()]).toEqual([false, false])
  await finish(scene, 'Recipe')
  expect(asked(scene)).toEqual(['Bake'])
  await scene.act({ type: 'card_save', card: { id: 'Bake', assignee: 'ben' } })
  expect([isStopped(), waitsForStart(), scene.working()]).toEqual([true, true, []])
})

test.each([
  ['a single job', false],
  ['a job of a run', true],
])('%s that the owner takes over goes on once an agent has it back', async (_, inRun) => {
  const scene = await openScene(inRun)
  const give = (assignee: string) => scene.act({ type: 'card_save', card: { id: 'Menu', assignee } })
  await scene.begin()
  await give('me')
  expect([scene.working(), asked(scene), countOfficeNeeds(scene.shown())]).toEqual([[], ['Menu'], 1])
  await give('ben')
  expect([scene.working(), asked(scene), scene.taskOf('Menu').agentId]).toEqual([['Menu'], [], 'ben'])
  await give('me')
  await scene.act({ type: 'card_move', id: 'Menu', column: 'done' })
  expect([scene.working(), scene.needs().items, scene.cardOf('Menu').column]).toEqual([[], [], 'done'])
})

test.each([
  ['board_update_card', 'a single job', false],
  ['board_update_card', 'a job of a run', true],
  ['assign_card', 'a single job', false],
  ['assign_card', 'a job of a run', true],
])('with %s, the manager has %s go on that the owner had taken over', async (tool, _, inRun) => {
  const scene = await openScene(inRun)
  await scene.begin()
  const lead = await scene.toolsOf('lead', tool === 'assign_card' ? 'office' : 'workspace')
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
  await scene.beginTurn('lead')
  const input = tool === 'assign_card' ? { cardId: 'Menu', agentId: 'ada' } : { id: 'Menu', assignee: 'ada' }
  expect(await lead.call(tool, input)).not.toContain('✗')
  await scene.settle()
  expect([scene.working(), asked(scene), scene.taskOf('Menu').agentId]).toEqual([['Menu'], [], 'ada'])
  expect(scene.office.assignCard('Menu', 'ada').text).toContain('already')
})

test.each([
  ['a single job', false],
  ['a job of a run', true],
])("%s that waits for the owner's yes is theirs once the manager notes that they do it", async (_, inRun) => {
  const scene = await openScene(inRun)
  await scene.begin()
  scene.office.reviewCard = async () => undefined
  await scene.end('Menu')
  await scene.act({ type: 'card_move', id: 'Menu', column: 'review' })
  expect(scene.needs().items).toMatchObject([{ kind: 'review' }])
  const lead = await scene.toolsOf('lead')
  await scene.beginTurn('lead')
  await lead.call('board_update_card', { id: 'Menu', assignee: 'me' })
  await scene.settle()
  expect([scene.needs().items.length, asked(scene)]).toEqual([1, ['Menu']])
  // Given back, it is neither lost nor done and paid once more.
  const { taskId } = scene.cardOf('Menu')
  await lead.call('board_update_card', { id: 'Menu', assignee: 'ada' })
  await scene.settle()
  expect(scene.needs().items).toMatchObject([{ kind: 'review' }])
  expect(scene.cardOf('Menu').taskId).toBe(taskId)
  await lead.call('board_update_card', { id: 'Menu', assignee: 'me' })
  await scene.settle()
  await press(scene, 'Menu', "It's done")
  expect([scene.cardOf('Menu').column, scene.needs().items]).toEqual(['done', []])
})

test.each<[string, (scene: Scene) => Promise<void>, string]>([
  [
    'only its owner had begun',
    async scene => {
      scene.add({ Menu: OWN })
      await scene.act({ type: 'card_move', id: 'Menu', column: 'doing' })
    },
    "hasn't started",
  ],
  [
    'had stopped to ask its owner before they took it over',
    async scene => {
      await scene.begin()
      await scene.park('Menu', { reason: 'asked', question: 'Soup?', manager: 'passed' })
      await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
    },
    'waits for the user',
  ],
])('the manager has no job go on that %s', async (_, bring, answer) => {
  const scene = await openScene(false)
  await bring(scene)
  expect(scene.cardOf('Menu').column).toBe('doing')
  expect(scene.office.assignCard('Menu', 'ada').text).toContain(answer)
  scene.office.saveCard({ id: 'Menu', assignee: 'ada' }, 'lead')
  await scene.settle()
  expect([scene.working(), scene.cardOf('Menu').column]).toEqual([[], 'todo'])
})

test('a job that the owner has taken over from a hire is theirs to do, but for one that they put off', async () => {
  const scene = await openScene(false)
  scene.add({ Photos: OWN, Flyer: ADAS })
  await scene.act({ type: 'card_save', card: { id: 'Flyer', assignee: 'me' } })
  await scene.begin()
  await scene.end('Menu')
  await scene.act({ type: 'card_move', id: 'Menu', column: 'todo' })
  expect(asked(scene)).toEqual([])
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'me' } })
  expect(scene.needs().items).toMatchObject([{ title: 'Menu', sentence: 'You do it' }])
  await scene.act({ type: 'card_move', id: 'Menu', column: 'backlog' })
  expect(asked(scene)).toEqual([])
  await scene.act({ type: 'card_move', id: 'Menu', column: 'doing' })
  await press(scene, 'Menu', "It's done")
  expect([scene.cardOf('Menu').column, scene.needs().items]).toEqual(['done', []])
})

test.each<[string, (scene: Scene) => Promise<void>, boolean?]>([
  ['has only begun themselves', async scene => scene.add({ Menu: OWN })],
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
  await scene.act({ type: 'card_move', id: 'Menu', column: 'doing' })
  await scene.act({ type: 'card_save', card: { id: 'Menu', assignee: 'ben' } })
  expect([scene.working(), scene.cardOf('Menu').column]).toEqual([[], 'todo'])
})
