/** Every way in which a job stops, brought about in a real office of the Focused view, and what its owner then sees. */
import { expect, vi } from 'vitest'
import type { Park } from '../../../src/main/office/agents/liveAgent'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import { DESTRUCTIVE_OPTIONS } from '../../../src/shared/board/board'
import { REVIEW_GAVE_UP } from '../../../src/shared/board/doneNotes'
import type { WindowEvent } from '../../../src/shared/channels/officeEvents'
import { officeFrom, reduce } from '../../../src/window/app/state/officeState'
import { officeNeeds } from '../../../src/window/focused/needs/officeNeeds'
import { writeFiles } from '../../kit/branches'
import { holdTurns, limitUsage, THREE_HIRES } from '../../kit/heldTurns'
import { scriptedModel } from '../../kit/model'
import { openOffice, plansOf } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/** Enough lines that a change of the first and one of the last don't clash. */
const DISHES = 'Rice\nBeans\nSalad\nCheese\n'

export type Scene = Awaited<ReturnType<typeof openScene>>

/** With `inRun`, jobs start as part of an Autopilot run. With a work branch, the business has a repository. */
export async function openScene(inRun: boolean, settings: Partial<ProjectSettings> = {}) {
  // The model and the usage limit are set up before the office opens, so it has them from the
  // start.
  await scriptedModel()
  limitUsage()
  const files = { ...THREE_HIRES, 'Menu.md': `Bread\n${DISHES}` }
  // The mere presence of the key `workBranch` decides on a repository, whatever its value.
  const project = await temporaryProject({ files, git: 'workBranch' in settings })
  const opened = await openOffice(project, { plans: plansOf(() => []) })
  const { office, events } = opened
  // Kept from before `holdTurns` and put back after it, so that the office's own review runs in a
  // scene whatever `holdTurns` sets there.
  const reviewCard = office.reviewCard.bind(office)
  const team = holdTurns(opened)
  Object.assign(office, { reviewCard, spotCheck: () => 0.5 })
  office.state.firstJobSeen = true
  office.state.learning = { ...office.state.learning, since: 1 }
  team.set({
    isolation: 'shared',
    reviewMode: 'agent',
    autopilotCheckpoints: 'none',
    fillIdle: { autopilot: false },
    escalation: { enabled: false, top: 'opus-high' },
    ...settings,
  })
  // The snapshot and the count of events belong together. `shown` replays on it just what came
  // after, and an earlier event would otherwise be applied a second time.
  const first = officeFrom(office.snapshot())
  const seen = events.length
  // Landings and starts of reviews aren't turns, so they are waited for apart. The second settling
  // is for the turns that these may have set off.
  const settle = async (): Promise<void> => {
    await team.settle()
    await vi.waitFor(() => expect(office.landing.size + office.reviewStarts.size).toBe(0))
    await team.settle()
  }
  /** The office as the window has it, from the events alone. */
  const shown = () => events.slice(seen).reduce((state, event) => reduce(state, event as WindowEvent), first)

  // `settle` has to come after `...team`, since it replaces the shorter one that the team brings.
  return {
    ...project,
    ...team,
    inRun,
    settle,
    shown,
    needs: () => officeNeeds(shown()),
    /** Starts the job "Menu" for Ada. Nobody checks it. */
    begin: async (): Promise<void> => {
      const cards = { Menu: { stakes: 'low' } } as const
      // A run starts the card by itself. Outside one it is put on the board and handed to Ada, as
      // an owner would do it.
      if (inRun) await team.run([cards])
      else {
        team.add(cards)
        office.delegateCard('Menu', 'ada')
      }
      await settle()
    },
  }
}

/**
 * The settings have to go to `openScene`, because `bring` gets a scene that is already open.
 * `bring` also starts the job itself, so that it can prepare files or branches first.
 */
export type Stop = {
  readonly settings?: Partial<ProjectSettings>
  readonly bring: (scene: Scene) => Promise<void>
}

/** In a run, a job gets one more go before it counts as stopped. */
const parked = (park: Park): Stop => ({
  bring: async scene => {
    await scene.begin()
    // A loop instead of one call, because a job that gets another go is working again after the
    // first park. It ends once Menu is no longer among the working.
    while (scene.working().includes('Menu')) await scene.park('Menu', park)
  },
})

const failed = (error: string): Stop => ({
  bring: async scene => {
    await scene.begin()
    // Counts the one more go of a run as used, so this failure is the one that stops the job.
    if (scene.inRun) scene.office.changeEntry('Menu', { retries: 1 })
    await scene.end('Menu', error, false)
  },
})

/** The job is finished on its branch, the owner changes the same file, and then approves the job. */
const landed = (commit: boolean): Stop => ({
  settings: { isolation: 'worktree', workBranch: 'dev' },
  bring: async scene => {
    const { office } = scene
    // The work branch has to exist before the job starts, because its checkout comes from there.
    await scene.git('switch', '-qc', 'dev')
    await scene.begin()
    await writeFiles(office.taskFolder(scene.taskOf('Menu')), { 'Menu.md': `Soup\n${DISHES}` })
    await scene.end('Menu')
    await scene.settle()
    // The job has turned Bread into Soup. With a commit, the owner turns the same line into Fish,
    // so the two clash. Without one, Bread stays and Cake is added four lines further down. The
    // texts would then merge, but the owner's file has changes that aren't committed.
    await scene.write({ 'Menu.md': commit ? `Fish\n${DISHES}` : `Bread\n${DISHES}Cake\n` })
    if (commit) {
      await scene.git('commit', '-qm', 'Fish', 'Menu.md')
      // Records one try at landing, so that the approval isn't the first.
      office.saveCard({ id: 'Menu', landTries: 1 })
    }
    await scene.act({ type: 'card_review', id: 'Menu', decision: 'approve' })
  },
})

/**
 * The risky and the harmless stop share this command. Just the field `risk` tells them apart, so
 * the command's text plays no part in the difference.
 */
const step = { agentId: 'ada', toolName: 'Bash', input: { command: 'brew install jq' } }
const unanswered = (pending: Park['pending']): Stop =>
  parked({
    reason: 'permission',
    question: 'Wanted to use Bash, and nobody answered for 10 minutes.',
    pending,
  })

/**
 * `satisfies` checks the entries against `Stop` and still keeps their exact names in the type, so
 * a test can look one up by name.
 */
export const STOPS = {
  asked: parked({ reason: 'asked', question: 'Which soup?', options: ['Pea'], manager: 'passed' }),
  unfinished: parked({
    reason: 'unfinished',
    question: 'Shall I go on?',
    options: ['Yes'],
    manager: 'passed',
  }),
  'usage-limit': parked({ reason: 'usage-limit', question: 'Paused until later' }),
  turns: {
    bring: async scene => {
      await scene.begin()
      // The question is put on the card while the turn is still held, and the turn then ends
      // without an error. The parked stops go through `scene.park` instead.
      scene.office.askOnCard(
        scene.cardOf('Menu'),
        scene.taskOf('Menu'),
        { reason: 'turns', question: 'Used all' },
        { quiet: false },
      )
      await scene.end('Menu')
    },
  },
  loop: parked({ reason: 'loop', question: 'It goes in circles.' }),
  checks: parked({ reason: 'checks', question: 'The checks still fail.' }),
  budget: parked({ reason: 'budget', question: 'It passed its budget.' }),
  'permission for a risky step': unanswered({ ...step, risk: 'install' }),
  'permission for a harmless step': unanswered(step),
  'permission for a question': unanswered({
    ...step,
    toolName: 'AskUserQuestion',
    input: { questions: [{ question: 'Which soup?', options: [{ label: 'Pea' }] }] },
  }),
  destructive: parked({
    reason: 'destructive',
    question: 'Wants to write outside.',
    options: DESTRUCTIVE_OPTIONS,
  }),
  review: parked({ reason: 'review', question: REVIEW_GAVE_UP }),
  conflict: landed(true),
  branch: {
    settings: { workBranch: 'dev' },
    // Nothing here creates dev, unlike in `landed`, and the owner's change to Menu.md isn't
    // committed. The job is stopped at its start, so no turn has to be ended.
    bring: async scene => {
      await scene.write({ 'Menu.md': 'Mine\n' })
      await scene.begin()
    },
  },
  'a failed task': failed('Error: no disk'),
  'a sign-out': failed('OAuth token has expired'),
  'a failed landing': landed(false),
  'a blocked wait': {
    bring: async scene => {
      const { office } = scene
      await scene.begin()
      scene.start('Prices', { assignee: 'ben' })
      await scene.settle()
      // Ada has to be waiting before her turn ends, or Menu would simply finish. Prices then
      // fails, and what she waits for doesn't come.
      office.waitFor(office.mustGet('ada'), ['Prices'], 'It needs them.')
      await scene.end('Menu')
      await scene.end('Prices', 'Error: no disk', false)
      // Takes the first item out of the inbox, which leaves the wait itself as what the owner can
      // see.
      await scene.act({ type: 'inbox_dismiss', id: office.state.taskInbox[0]?.id })
    },
  },
} satisfies Record<string, Stop>
