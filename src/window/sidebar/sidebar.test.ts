/*
 * Checks the plain functions behind the sidebar's rows without drawing anything: the order of
 * rows, the line under a name, the Autopilot mark, and how many things an agent asks for. The
 * cases share one small team, one short chat and two cards. Ids are mostly single letters, so that
 * an order or a group can be written as a word and split.
 */
import { expect, test } from 'vitest'
import type { AgentInfo } from '../../shared/agents/agents'
import type { BoardCard } from '../../shared/board/board'
import type { ChatMessage } from '../../shared/chat/chat'
import type { AutopilotRun } from '../../shared/planning/autopilot'
import { emptyOffice } from '../app/state/officeState'
import { asksFor } from '../agents/asksFor'
import { autopilotMark } from './autopilotMark'
import { orderAfterDrop, reportsOf } from './rowOrder'
import { subtitle } from '../agents/subtitle'

/**
 * Leaving out reportsTo makes the agent an orchestrator, which reportsOf never lists.
 */
const agent = (id: string, reportsTo?: string): AgentInfo => ({
  id,
  name: id,
  role: `${id}'s role`,
  color: '',
  orchestrator: reportsTo === undefined,
  lead: false,
  reportsTo,
  status: 'idle',
  costUsd: 0,
  defaultPermissionMode: 'default',
})

/**
 * Three agents report to lead, and x reports to a, so a group can be told from the whole team.
 */
const TEAM = [agent('lead'), agent('a', 'lead'), agent('b', 'lead'), agent('x', 'a'), agent('c', 'lead')]

// An empty order ranks everyone alike, and the stable sort keeps the team's own order. In cgoneb
// the letters g, o, n and e match nobody: c ranks 0, b ranks 5, and a, which is missing, ranks 6,
// hence cba.
test.each([
  ['', 'lead', 'abc'],
  ['cgoneb', 'lead', 'cba'],
  ['cb', 'a', 'x'],
])('with the order "%s" those who report to %s are %s', (order, lead, rows) => {
  expect(
    reportsOf(TEAM, lead, order.split(''))
      .map(({ id }) => id)
      .join(''),
  ).toBe(rows)
})

// In the first case a is taken out, c then stands at 1 of b and c, and a goes in at 2: bca. In the
// third, x isn't in the group and is kept behind it. A drop on itself or on an unknown id returns
// the order untouched.
test.each([
  ['', 'abc', 'a', 'c', true, 'bca'],
  ['', 'abc', 'c', 'a', false, 'cab'],
  ['xa', 'abc', 'b', 'a', false, 'bacx'],
  ['x', 'abc', 'a', 'a', true, 'x'],
  ['x', 'abc', 'a', 'gone', true, 'x'],
])(
  'with the order "%s", among %s, %s dropped at %s (after: %s) gives %s',
  (order, group, id, at, after, result) => {
    const dropped = orderAfterDrop(order.split(''), group.split(''), id, { targetId: at, after })
    expect(dropped.join('')).toBe(result)
  },
)

/**
 * One message of each kind. The note comes last, to show that it isn't taken for the last message.
 */
const SAID: readonly ChatMessage[] = [
  { id: '1', at: 0, kind: 'user', text: 'Hi' },
  { id: '2', at: 0, kind: 'assistant', text: '# **Done**:\n\n- see [the `sales_report.md`](x)' },
  { id: '3', at: 0, kind: 'note', text: 'Stopped.', tone: 'info' },
]

test.each([
  ['role', SAID, "a's role"],
  ['status', SAID, 'Idle'],
  ['last', SAID, 'Done: see the sales_report.md'],
  ['last', SAID.slice(0, 1), 'You: Hi'],
  ['last', SAID.slice(2), 'No messages yet'],
  ['none', SAID, undefined],
] as const)('a row that shows "%s" reads so', (shows, messages, line) => {
  expect(subtitle(shows, agent('a', 'lead'), messages, false)).toBe(line)
})

/**
 * Cast because the cards carry just the fields that these tests need. Both wait for input, but the
 * second one because of a usage limit.
 */
const CARDS = [
  { id: 'c', needsInput: { since: 0 } },
  { id: 'limited', needsInput: { reason: 'usage-limit' } },
] as unknown as readonly BoardCard[]

// A planned card that needs input turns a running mark to wait, but one held by a usage limit
// doesn't. In the paused case the planned id isn't on the board, and card c, which does need
// input, isn't planned, so the mark stays live.
test.each([
  ['idle', ['c'], undefined],
  ['planning', ['c'], undefined],
  ['awaiting', [], undefined],
  ['awaiting', ['c'], 'wait'],
  ['running', [], 'live'],
  ['running', ['c'], 'wait'],
  ['running', ['limited'], 'live'],
  ['paused', ['other'], 'live'],
  ['waiting', [], 'wait'],
  ['checkpoint', [], 'wait'],
] as const)('a run that is %s with the cards %o planned has the mark "%s"', (status, cards, mark) => {
  const run: AutopilotRun = { status, plan: cards.map(cardId => ({ cardId, sprintId: '', tag: 'auto' })) }
  expect(autopilotMark({ ...emptyOffice, autopilot: run, board: CARDS })).toBe(mark)
})

test('an agent asks for steps, for tasks that it proposed and for what is left of the lead', () => {
  // Has no fromId, so nobody in the team is named as its proposer.
  const task = {
    id: 't',
    agentId: 'a',
    title: '',
    brief: '',
    status: 'proposed',
    createdAt: 0,
    updatedAt: 0,
  } as const
  const office = {
    ...emptyOffice,
    agents: TEAM,
    tasks: [
      task,
      { ...task, id: 'u', fromId: 'a' },
      { ...task, id: 'v', status: 'running' as const, fromId: 'a' },
    ],
    permissions: [{ id: 'p', agentId: 'a', toolName: 'Bash', input: {}, at: 0 }],
  }
  // The lead has the proposed task without a proposer. Agent a has its permission request and the
  // task u that it proposed; v is already running and doesn't count.
  expect(['lead', 'a', 'b'].map(id => asksFor(office, id))).toEqual([1, 2, 0])
  const checkout = {
    path: '',
    branch: '',
    base: '',
    sessions: {},
    setup: '',
    pr: { waitsFor: 'push' },
  } as const
  // Adds the board and a checkout whose pull request waits for a push. That raises the lead's
  // number from 1 to 2 and leaves the others as they were.
  const waiting = { ...office, board: CARDS, worktrees: { [CARDS[0]?.id ?? '']: checkout } }
  expect(['lead', 'a', 'b'].map(id => asksFor(waiting, id))).toEqual([2, 2, 0])
})
