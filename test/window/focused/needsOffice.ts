/** A studio in which one thing of every kind needs the owner. */
import type { BoardCard, CardInput } from '../../../src/shared/board/board'
import { DESTRUCTIVE_OPTIONS } from '../../../src/shared/board/board'
import type { Snapshot } from '../../../src/shared/channels/officeEvents'
import { card } from '../../kit/card'
import { task } from '../../kit/task'
import { agent, lead, message } from '../../kit/window'

const BRIEF = 'Write what members read when a class is called off. Keep it kind.'

export const job = (id: string, title: string, fields: Partial<BoardCard>): BoardCard =>
  card(id, { title, taskId: id, assignee: 'ada', description: BRIEF, ...fields })

export const parked = (id: string, title: string, park: Omit<CardInput, 'since'>, since = 1): BoardCard =>
  job(id, title, { column: 'doing', needsInput: { ...park, since } })

const board = [
  parked('refund', 'Refund a cancelled class', {
    reason: 'asked',
    question: 'Which branch gives the gift tokens back?',
    options: ['The day before', 'Two hours before', 'Never'],
    suggest: 'Two hours before',
  }),
  parked('tidy', 'Tidy the photos', {
    reason: 'destructive',
    question: 'Wants to run `rm -rf photos`: it deletes a whole folder.',
    options: DESTRUCTIVE_OPTIONS,
  }),
  job('remind', "Reminders in the studio's own time", { column: 'review', firstJobs: true }),
  parked('retreat', 'A page for the retreat', { reason: 'turns', question: 'Used 40 turns.' }),
  job('prices', 'New prices', { column: 'review', landError: { reason: '', detail: '', tries: 1, at: 1 } }),
  job('letter', 'Member letter', { column: 'todo' }),
]

const EXPIRED = 'OAuth token has expired'

export const STUDIO: Partial<Snapshot> = {
  agents: [lead, agent({ id: 'ada', name: 'Ada', role: 'Writer' })],
  firstJobSeen: true,
  board,
  tasks: board.map(({ id, title, column }) =>
    task(id, column === 'doing' ? 'input' : column === 'review' ? 'done' : 'failed', {
      title,
      result: id === 'letter' ? EXPIRED : 'Reminders now go out an hour before class, summer and winter.',
    }),
  ),
  taskInbox: [
    {
      id: 'i',
      at: 1,
      taskId: 'letter',
      cardId: 'letter',
      title: '',
      agentId: 'ada',
      ok: false,
      summary: EXPIRED,
    },
  ],
  permissions: [
    {
      id: 'pandoc',
      at: 1,
      agentId: 'ada',
      job: 'Printable timetable',
      toolName: 'Bash',
      input: { command: 'brew install pandoc' },
      risk: 'install',
      target: 'pandoc',
    },
  ],
  suggestions: [{ id: 's', at: 1, title: 'Ask old members back', brief: 'A short letter.' }],
  messages: { lead: board.map(({ id }) => message({ kind: 'task', taskId: id })) },
}
