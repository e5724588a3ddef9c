/*
 * Checks what stands at the start of a chat and which messages each view lets through. The start
 * cases form one table, where a row states only what differs from a lead with a built-in helper
 * and no messages. The message tests compare the ids that remain, in order. Many fixtures are
 * partial objects cast to the full types, so code that starts reading another field gets undefined
 * here without a type error.
 */
import { expect, test } from 'vitest'
import type { AgentInfo } from '../../shared/agents/agents'
import type { Proposal } from '../../shared/agents/proposals'
import type { View } from '../../shared/app/view'
import type { ChatMessage } from '../../shared/chat/chat'
import type { Task } from '../../shared/tasks/tasks'
import { chatStart, shownMessages } from './chatFacts'

const lead = { id: 'lead', orchestrator: true } as AgentInfo
/**
 * Reports to the lead but is built in, so it does not count as a team: with only these two, the
 * project is still new.
 */
const it = { id: 'it', reportsTo: 'lead', builtIn: true, orchestrator: false } as AgentInfo
const hire = { id: 'mika', reportsTo: 'lead', orchestrator: false } as AgentInfo
/**
 * The list is empty, so `preparing` alone has to make this hire count as getting started.
 */
const newHire = { ...hire, start: { items: [], createdAt: 0, preparing: true } } as AgentInfo
/**
 * Without `doneAt` the list is still open. With 1 it has ended, which hides it in the developer
 * view but not in the simple one.
 */
const withList = (doneAt?: number) =>
  ({ ...hire, start: { items: [{ id: 'q' }], createdAt: 0, doneAt } }) as unknown as AgentInfo

const user = { id: 'u', at: 1, kind: 'user', text: 'Hi' } as const
const kickoff = { id: 'k', at: 1, kind: 'proposal', proposalId: 'plan' } as const
const proposal = (status: Proposal['status']) =>
  ({ id: 'plan', fromId: 'lead', status, plan: { goal: 'Open', cards: [] } }) as unknown as Proposal

type Case = {
  readonly agent?: AgentInfo
  readonly agents?: readonly AgentInfo[]
  readonly proposals?: readonly Proposal[]
  readonly messages?: readonly ChatMessage[]
  readonly view?: View
}

test.each<[name: string, Case, expected: string]>([
  ['a project without a team', {}, 'new project'],
  ['the same with messages', { messages: [user] }, 'new project'],
  ['the same in the Focused view', { view: 'simple' }, 'new'],
  ['a project with a hire', { agents: [lead, it, hire] }, 'new'],
  ['a project with a proposed team', { proposals: [proposal('proposed')] }, 'new'],
  ['a hire’s empty chat', { agent: hire }, 'new'],
  ['a new hire', { agent: newHire, view: 'simple' }, 'getting started'],
  ['a new hire in the Advanced view', { agent: newHire }, 'getting started'],
  ['a hire whose list is open there', { agent: withList() }, 'getting started'],
  ['a hire that has started there', { agent: withList(1) }, 'new'],
  ['a hire that has started', { agent: withList(1), view: 'simple' }, 'getting started'],
  [
    'an approved kickoff',
    { agents: [lead, hire], proposals: [proposal('approved')], messages: [user, kickoff] },
    'kickoff',
  ],
  [
    'an approved kickoff that was answered',
    { agents: [lead, hire], proposals: [proposal('approved')], messages: [kickoff, user] },
    '',
  ],
])(
  '%s',
  (_, { agent = lead, agents = [lead, it], proposals = [], messages = [], view = 'developer' }, expected) => {
    const start = chatStart(agent, { agents, proposals }, messages, view, false)
    // Joins whatever is set, so two states at once give a text that no row expects, and none gives
    // the empty string.
    const shown = [start.newProject && 'new project', start.gettingStarted && 'getting started', start.screen]
    expect(shown.filter(Boolean).join(', ')).toBe(expected)
  },
)

test('the Focused view shows a job that ran again once, and a replaced one or a note on branches not at all', () => {
  const run = (id: string) => ({ id: `m${id}`, at: 1, kind: 'task', taskId: id }) as const
  const tasks = [
    { id: '1', title: 'Menu', status: 'failed' },
    { id: '2', title: 'Menu', status: 'done' },
    { id: '3', title: 'Old', status: 'superseded' },
  ] as Task[]
  const merged = { id: 'n', at: 1, kind: 'note', text: 'Merged into main', technical: true } as const
  // Tasks 1 and 2 share the title Menu, which is the key of a job, so only the later row m2 stays.
  // No task has the id `gone`: that id itself becomes the key, and the row is kept.
  const messages = [run('1'), run('3'), user, run('2'), run('gone'), merged]
  const ids = (view: View): string =>
    shownMessages('lead', messages, tasks, view)
      .map(({ id }) => id)
      .join(' ')
  expect(ids('simple')).toBe('u m2 mgone')
  expect(ids('developer')).toBe('m1 m3 u m2 mgone n')
})

test('the Focused view asks a job’s open question once, in its row, and keeps what was settled', () => {
  const row = { id: 'row', at: 1, kind: 'task', taskId: '1' } as const
  const asks = (id: string, taskId: string, outcome?: string) =>
    ({
      id,
      at: 2,
      kind: 'note',
      text: `Mika asks about “Menu”: ${id}?`,
      needs: { taskId, outcome },
    }) as ChatMessage
  // Only `open` drops out: it has no outcome, and its job 1 has a row in this list. `settled` has
  // an outcome, and job 2 of `elsewhere` has no row that could ask instead.
  const messages = [row, asks('settled', '1', 'Running again'), asks('open', '1'), asks('elsewhere', '2')]
  const tasks = [{ id: '1', title: 'Menu', status: 'input' }] as Task[]
  expect(shownMessages('mika', messages, tasks, 'simple').map(({ id }) => id)).toEqual([
    'row',
    'settled',
    'elsewhere',
  ])
})
