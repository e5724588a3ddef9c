/*
 * Checks whom teamInOrder lists, and in which order, for one mixed set of agents.
 */
import { expect, test } from 'vitest'
import { teamInOrder } from './teamOrder'

test('a team lists its lead first, then its hires as they came', () => {
  const hire = { area: 'shop', orchestrator: false }
  const agents = [
    { ...hire, id: 'late', hiredAt: 9 },
    { ...hire, id: 'manager', orchestrator: true },
    { ...hire, id: 'first' },
    { ...hire, id: 'checker', builtIn: true as const },
    { ...hire, id: 'other', area: 'books' },
    { ...hire, id: 'lead', hiredAt: 5 },
  ]
  const order = (area: string, leadId: string) =>
    teamInOrder(agents, { id: area, name: '', covers: '', leadId }).map(({ id }) => id)
  expect(order('shop', 'lead')).toEqual(['lead', 'first', 'late'])
  // The manager is no hire, so this leadId matches nobody and the earliest hire leads: a missing
  // time counts as 0, before 5 and 9.
  expect(order('shop', 'manager')).toEqual(['first', 'lead', 'late'])
  expect(order('garden', 'lead')).toEqual([])
})
