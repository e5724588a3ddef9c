/** Two people share a business, and each has hired a Mia. */
import { expect, test } from 'vitest'
import { fromCardRow, toCardRow } from '../../../src/main/server/syncRows'
import type { BoardCard } from '../../../src/shared/board/board'
import { card } from '../../kit/card'
import { holdTurns, limitUsage, planOf, THREE_HIRES } from '../../kit/heldTurns'
import { scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/**
 * Both ids carry the same name and differ only in what follows it, so code that went by the name
 * alone would take one hire for the other.
 */
const [HERS, HIS] = ['mia-7f3a', 'mia-c02e']
const BRIEF = '## Problem\n\nNo bread.\n\n## Solution\n\nBake it.\n\n## Done when\n\nThere is bread.'

/** His computer. What she changes comes in as her computer wrote it. */
const openHis = async () => {
  await scriptedModel()
  limitUsage()
  // Only his own Mia gets a file in this project. Of hers, this office knows nothing but the id on
  // a card.
  const files = { ...THREE_HIRES, [`.halvo/agents/${HIS}.md`]: '---\nname: Mia\nrole: Baker\n---\n' }
  const { folder } = await temporaryProject({ files, git: false })
  const team = holdTurns(await openOffice({ folder }, { isShared: () => true }))
  team.set({ isolation: 'shared', parallel: 'manual', maxParallel: 4 })
  const { office } = team
  const receive = async (id: string, fields: Partial<BoardCard>): Promise<void> => {
    // The stamp comes last, so no field can replace it, and one millisecond ahead makes the card
    // newer than a copy saved at this very moment.
    const written = { ...card(id, { description: BRIEF }), ...fields, updatedAt: Date.now() + 1 }
    // The card goes through its row, written as ana and read as ben, so an assignee such as 'me'
    // is converted between two people and doesn't arrive raw.
    const read = fromCardRow(toCardRow('bakery', written, 'ana'), 'ben')
    office.applyRemote({ cards: read ? [read] : [] })
    await team.settle()
  }
  return { ...team, receive }
}

test("a card for a teammate's hire isn't for one's own of that name", async () => {
  const { office, receive, cardOf, act, working } = await openHis()
  await receive('bread', { assignee: HERS })
  await act({ type: 'card_save', card: { id: 'cake', title: 'Cake', assignee: HIS } })
  expect(office.nameOf(cardOf('bread').assignee ?? '')).toBe('mia')
  await act(
    { type: 'card_move', id: 'bread', column: 'doing' },
    { type: 'card_move', id: 'cake', column: 'doing' },
  )
  // Both cards were moved to the same column and up to four may run, so bread isn't left out for
  // want of room.
  expect(working()).toEqual(['cake'])
})

test('Autopilot takes no card that a teammate does, or has given to a hire of theirs', async () => {
  const { office, receive, act, add, settle, entryOf, working } = await openHis()
  add({ own: {}, free: {} })
  await receive('hers', { assignee: HERS })
  await receive('herself', { assignee: 'me' })
  await act({ type: 'autopilot_start' })
  // Neither the card of her hire nor the one she does herself is handed to the planner.
  expect(office.planner?.cardIds).toEqual(['own', 'free'])
  office.takePlan(office.planner, planOf([{ own: {}, free: { agent: 'ben' } }]))
  await settle()
  await receive('later', { assignee: HERS })
  await receive('anyone', {})
  // Of the two cards that came after the plan, only the one that nobody has is noted as new.
  expect(office.state.autopilot.newCards).toEqual(['anyone'])

  // She takes one over before it starts, and another one once the run is on.
  await receive('free', { assignee: HERS })
  expect(entryOf('free')).toBeUndefined()
  await act({ type: 'autopilot_update' })
  office.takePlan(office.planner, planOf([{ anyone: { after: ['own'] } }]))
  await act({ type: 'autopilot_run' })
  await receive('anyone', { assignee: HERS })
  // Once the run is on, the entry stays and gives a reason, while the entry of 'free' was dropped
  // before the start.
  expect(entryOf('anyone')).toMatchObject({ skipped: 'A teammate does it.' })
  expect(working()).toEqual(['own'])
  // Given to somebody this office has, the same entry loses its reason and is up for Autopilot
  // again.
  await receive('anyone', { assignee: 'cy' })
  expect(entryOf('anyone')).toMatchObject({ agentId: 'cy', tag: 'auto' })
  expect(entryOf('anyone')?.skipped).toBeUndefined()
})
