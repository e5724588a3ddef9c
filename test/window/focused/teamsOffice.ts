/** A studio with a week to start, and teams in every state. */
import type { AgentInfo, StartItem } from '../../../src/shared/agents/agents'
import type { Snapshot } from '../../../src/shared/channels/officeEvents'
import type { Area, Routine, WeekPlan } from '../../../src/shared/focused/business'
import { card } from '../../kit/card'
import { task } from '../../kit/task'
import { agent, lead } from '../../kit/window'

/**
 * The id is the name in lower case, so `hire('Ines', …)` is the agent that a `hireId` of 'ines'
 * points to. `rest` is spread last and replaces whole fields: passing `trust: { clean: 2 }`
 * discards the default object.
 */
export const hire = (name: string, area: string | undefined, rest: Partial<AgentInfo> = {}): AgentInfo =>
  agent({ id: name.toLowerCase(), name, role: 'Emails and help pages', area, trust: { clean: 3 }, ...rest })

/**
 * The id follows the same lower-case rule as `hire`, and that is what joins the two:
 * `team('Website')` gets the id 'website', which hires carry as their `area`.
 */
export const team = (name: string, rest: Partial<Area> = {}): Area => ({
  id: name.toLowerCase(),
  name,
  covers: `All about ${name}.`,
  ...rest,
})

/**
 * The title doubles as the id, so two routines of one team need different titles. They fall to
 * 'mika' unless `rest` names another hire.
 */
const routine = (title: string, rest: Partial<Routine> = {}): Routine => ({
  id: title,
  title,
  brief: '',
  every: 'weekday',
  hireId: 'mika',
  nextAt: 1,
  ...rest,
})

/**
 * One row is answered and three still wait, so whoever gets these items has begun but not
 * finished.
 */
export const ROWS: readonly StartItem[] = [
  { id: 'who', kind: 'question', text: 'Who reads it?', state: 'done', answer: 'Members', byManager: true },
  { id: 'tone', kind: 'question', text: 'Which tone?', state: 'waiting' },
  { id: 'mail', kind: 'tool', text: 'Your mail', state: 'waiting' },
  { id: 'old', kind: 'read', text: 'Last letters', state: 'waiting' },
]

/**
 * The first choice belongs to 'r1' through `rowId`, and its recommended 'Weekly' is also the label
 * of the option with the rhythm that the row already has. The second row is given to 'gone', an id
 * that no agent in `TEAMS` has.
 */
export const WEEK: WeekPlan = {
  id: 'week',
  status: 'open',
  createdAt: 1,
  rows: [
    { id: 'r1', hireId: 'ines', title: 'Timetable', brief: '', rhythm: { every: 'week' } },
    { id: 'r2', hireId: 'gone', title: 'Retreat page', brief: '', quick: true },
  ],
  choices: [
    {
      id: 'c1',
      rowId: 'r1',
      text: 'How often?',
      recommended: 'Weekly',
      options: [
        { label: 'Weekly', rhythm: { every: 'week' } },
        { label: 'Daily', rhythm: { every: 'weekday' } },
      ],
    },
  ],
}

/**
 * The lists refer to each other by id, so rename in all of them at once: the card 'rooms' is named
 * by its task and by the changelog, and Ines's `packId` is the id of the note. Website has four
 * hires, Members two and Events none. The home test reads the hires' initials in this order, so
 * moving an agent changes what it expects.
 */
export const TEAMS = {
  agents: [
    lead,
    hire('Ada', 'members'),
    hire('Ines', 'members', { start: { createdAt: 1, items: ROWS, packId: 'pack' } }),
    hire('Mika', 'website', { trust: { clean: 2 } }),
    ...['Noor', 'Rowan', 'Theo'].map(name => hire(name, 'website')),
  ],
  areas: [
    team('Website', { routines: [routine('Check links'), routine('Backup (at night)', { paused: true })] }),
    team('Members'),
    team('Events', { items: ['Retreat', 'Open day'] }),
  ],
  board: [
    card('offer', { title: 'Spring offer', column: 'doing', taskId: 'offer' }),
    card('rooms', { column: 'done', taskId: 'rooms', doneNote: 'Done · not checked' }),
  ],
  tasks: [task('offer', 'running'), task('rooms', 'done', { agentId: 'mika', finishedAt: 5 })],
  changelog: [
    {
      id: 'e',
      at: 5,
      kind: 'finished',
      agentId: 'mika',
      cardId: 'rooms',
      cardTitle: 'Room list',
      summary: '',
    },
  ],
  notes: [
    { id: 'pack', title: 'Ines: getting started', body: 'Be kind.', cardIds: [], createdAt: 1, updatedAt: 1 },
  ],
} satisfies Partial<Snapshot>
