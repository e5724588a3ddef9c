/** Two people share a business, and each has hired a Mia. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { HireNames } from '../../../src/main/office/agents/theirHires'
import { fromCardRow, toCardRow } from '../../../src/main/server/syncRows'
import type { BoardCard } from '../../../src/shared/board/board'
import { card } from '../../kit/card'
import { holdTurns, limitUsage, planOf, THREE_HIRES } from '../../kit/heldTurns'
import { scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

const [HERS, HIS] = [1000, 2000]
const BRIEF = '## Problem\n\nNo bread.\n\n## Solution\n\nBake it.\n\n## Done when\n\nThere is bread.'
const miaOf = (hiredAt: number): string => `---\nname: Mia\nrole: Baker\nhiredAt: ${hiredAt}\n---\n`

/** His computer. What she changes comes in as her computer wrote it. */
const openHis = async () => {
  await scriptedModel()
  limitUsage()
  const files = { ...THREE_HIRES, '.halvo/agents/mia.md': miaOf(HIS) }
  const { folder } = await temporaryProject({ files, git: false })
  const team = holdTurns(await openOffice({ folder }, { isShared: () => true }))
  team.set({ isolation: 'shared', parallel: 'manual', maxParallel: 4 })
  const { office } = team
  const hers: Pick<HireNames, 'toTeam'> = { toTeam: id => ({ id, ...(id === 'mia' && { hiredAt: HERS }) }) }
  const receive = async (id: string, fields: Partial<BoardCard>): Promise<void> => {
    const written = { ...card(id, { description: BRIEF }), ...fields, updatedAt: Date.now() + 1 }
    const read = fromCardRow(toCardRow('bakery', written, 'ana', hers), 'ben', office.hireNames())
    office.applyRemote({ cards: read ? [read] : [] })
    await team.settle()
  }
  return { ...team, folder, receive }
}

test("a card for a teammate's hire isn't for one's own of that name, until git brings theirs", async () => {
  const { office, folder, receive, cardOf, act, working } = await openHis()
  await receive('bread', { assignee: 'mia' })
  await act({ type: 'card_save', card: { id: 'cake', title: 'Cake', assignee: 'mia' } })
  expect(office.nameOf(cardOf('bread').assignee ?? '')).toBe('mia')
  await act(
    { type: 'card_move', id: 'bread', column: 'doing' },
    { type: 'card_move', id: 'cake', column: 'doing' },
  )
  expect(working()).toEqual(['cake'])

  // For her it is still her Mia's, also on a computer with an older version.
  const sent = (id: string) => toCardRow('bakery', cardOf(id), 'ben', office.hireNames())
  expect(sent('bread')).toMatchObject({ assignee: 'mia', extra: { assigneeHiredAt: HERS } })
  expect(sent('cake')).toMatchObject({ assignee: 'mia', extra: { assigneeHiredAt: HIS } })

  writeFileSync(join(folder, '.halvo/agents/mia.md'), miaOf(HERS))
  office.takeInTeam()
  await expect.poll(() => cardOf('bread').assignee).toBe(`mia-${HERS}`)
  expect(cardOf('cake').assignee).toBe('mia')
  expect(sent('bread')).toMatchObject({ assignee: 'mia', extra: { assigneeHiredAt: HERS } })
})

test('Autopilot takes no card that a teammate does, or has given to a hire of theirs', async () => {
  const { office, receive, act, add, settle, entryOf, working } = await openHis()
  add({ own: {}, free: {} })
  await receive('hers', { assignee: 'mia' })
  await receive('herself', { assignee: 'me' })
  await act({ type: 'autopilot_start' })
  expect(office.planner?.cardIds).toEqual(['own', 'free'])
  office.takePlan(office.planner, planOf([{ own: {}, free: { agent: 'ben' } }]))
  await settle()
  await receive('later', { assignee: 'mia' })
  await receive('anyone', {})
  expect(office.state.autopilot.newCards).toEqual(['anyone'])

  // She takes one over before it starts, and another one once the run is on.
  await receive('free', { assignee: 'mia' })
  expect(entryOf('free')).toBeUndefined()
  await act({ type: 'autopilot_update' })
  office.takePlan(office.planner, planOf([{ anyone: { after: ['own'] } }]))
  await act({ type: 'autopilot_run' })
  await receive('anyone', { assignee: 'mia' })
  expect(entryOf('anyone')).toMatchObject({ skipped: 'A teammate does it.' })
  expect(working()).toEqual(['own'])
  await receive('anyone', { assignee: 'cy' })
  expect(entryOf('anyone')).toMatchObject({ agentId: 'cy', tag: 'auto' })
  expect(entryOf('anyone')?.skipped).toBeUndefined()
})
