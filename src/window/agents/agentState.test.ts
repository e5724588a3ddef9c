/*
 * Pins three pure functions with tables of examples: how a standing turns into tone, label and
 * detail, which hue an id gets, and where a hover card opens beside its row. Nothing is rendered.
 */
import { expect, test } from 'vitest'
import type { Standing } from './agentState'
import { agentState } from './agentState'
import { avatarHue } from './avatarHue'
import { hoverPlace } from '../sidebar/hoverPlace'

/**
 * The label is the same for every kind, so a row that expects other words, such as "Writing a
 * reply", proves that agentState replaced it.
 */
const doing = (kind: 'writing' | 'thinking' | 'tool' | 'retrying') => ({ kind, label: 'Bash: ls', since: 0 })

// The rows also fix the precedence: an error beats typing and waiting cards, typing beats a retry,
// and typing means nothing while idle.
test.each<[agent: Standing, typing: boolean, state: string]>([
  [{ status: 'error', waiting: ['c1'] }, true, 'error Error'],
  [{ status: 'needs_you', activity: doing('tool'), waiting: ['c1'] }, true, 'needs Needs you: Bash: ls'],
  [{ status: 'working', activity: doing('retrying') }, true, 'typing Typing: Writing a reply'],
  [{ status: 'working', activity: doing('writing') }, false, 'typing Typing: Writing a reply'],
  [{ status: 'working', activity: doing('tool') }, false, 'busy Active: Bash: ls'],
  [{ status: 'working', activity: doing('retrying') }, false, 'needs Retrying: Bash: ls'],
  [{ status: 'working' }, false, 'busy Active: Thinking'],
  [{ status: 'idle', waiting: ['c1'] }, true, 'waiting Waiting: 1 card waiting on other work'],
  [{ status: 'idle', waiting: ['c1', 'c2'] }, false, 'waiting Waiting: 2 cards waiting on other work'],
  [{ status: 'idle', waiting: [] }, true, 'free Idle'],
])('%o with typing %s stands as "%s"', (agent, typing, state) => {
  const { tone, label, detail } = agentState(agent, typing)
  expect(`${tone} ${label}${detail ? `: ${detail}` : ''}`).toBe(state)
})

test('an id always has the same hue', () => {
  // Exact numbers, because another hash or number of hues would recolour existing agents.
  expect(['abc', 'lead', ''].map(avatarHue)).toEqual([1, 7, 1])
})

// The card with its gap takes 308 pixels: 400 - 308 = 92. At left 10 that would be negative, so it
// opens on the other side, at 200 + 8 = 208. A row at 700 has its card moved up to 540 to fit the
// height of 800.
test.each([
  ['left', { left: 400, right: 600, top: 50 }, { left: 92, top: 50 }],
  ['left', { left: 10, right: 200, top: 700 }, { left: 208, top: 540 }],
  ['right', { left: 0, right: 240, top: 0 }, { left: 248, top: 0 }],
  ['right', { left: 700, right: 950, top: 0 }, { left: 392, top: 0 }],
] as const)('a card to the %s of %o opens at %o', (side, row, place) => {
  expect(hoverPlace(row, side, { width: 1000, height: 800 })).toEqual(place)
})
