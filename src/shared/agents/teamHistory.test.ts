/*
 * Checks teamHistory on a board of three cards, for an agent with cards and one without.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { teamHistory } from './teamHistory'

test("an agent's record counts its own cards, and has no figure where it has nothing to go by", () => {
  const board = [
    card('soup', { assignee: 'ada', column: 'done', sprintId: 'lunch', reviewPasses: 2, actual: { usd: 3 } }),
    card('fish', { assignee: 'ada', column: 'done', sprintId: 'lunch' }),
    card('cake', { assignee: 'ada', reviewFails: 1, actual: { usd: 9 } }),
  ]
  // Two passes and one fail make 2 / 3. The cake isn't done, so its 9 dollars stay out.
  expect(teamHistory('ada', board)).toEqual({ sprints: 1, cardsDone: 2, passRate: 2 / 3, avgCost: 3 })
  expect(teamHistory('ben', board)).toEqual({ sprints: 0, cardsDone: 0 })
})
