/** What it costs to have a sprint and a run start the cards: on a long board, and against starting them by hand. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Office } from '../src/main/office/office'
import type { BoardCard } from '../src/shared/board/board'
import { card } from '../test/kit/card'
import { startModel } from './model'
import { openOffice } from './office'
import { print, ratio } from './ratio'
import { makeProject, planAndFinish, planFor, workCards, workUnattended } from './runProject'

const IN_RUN = 40
const SAVES = 2000
const CARDS_TO_FINISH = 20
const RUNS = 3

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const stopModel = await startModel(root, planAndFinish)

const [short, long] = [await busyBoard(50), await busyBoard(5000)]
const onShort: number[] = []
const onLong: number[] = []
for (let save = 0; save < SAVES; save++) {
  onShort.push(saveAndPump(short, save))
  onLong.push(saveAndPump(long, save))
}
print('Saving a card and pumping, 5,000 cards against 50', ratio(onLong, onShort), '1.5')
for (const office of [short, long]) office.dispose()

const byRun: number[] = []
const byHand: number[] = []
for (let run = 0; run < RUNS; run++) {
  byRun.push(await finishAll(true))
  byHand.push(await finishAll(false))
}
print(`A run of ${CARDS_TO_FINISH} cards against starting them by hand`, ratio(byRun, byHand), '1.1')
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })

function open(cards: readonly BoardCard[]): Office {
  const folder = mkdtempSync(join(root, 'project-'))
  makeProject(folder, cards)
  const office = openOffice(folder, mkdtempSync(join(root, 'data-')))
  workUnattended(office)
  return office
}

/** Has the cards planned, without a model. */
async function plan(office: Office, cardIds: readonly string[]): Promise<void> {
  office.runPlanner = async planning => void office.takePlan(planning, planFor(cardIds))
  office.act({ type: 'autopilot_start' })
  while (office.state.autopilot.status !== 'awaiting') await wait(5)
}

/** A live run and an active sprint over the same cards. Of the others, one in ten is in the Backlog and one in To do. */
async function busyBoard(size: number): Promise<Office> {
  const work = workCards(IN_RUN, { sprintId: 'sprint' })
  const others = Array.from({ length: size - IN_RUN }, (_, order) =>
    card(`old${order}`, { order, column: order % 10 > 1 ? 'done' : 'backlog' }),
  )
  const office = open([...work, ...others])
  office.held = true
  const cardIds = work.map(({ id }) => id)
  await plan(office, cardIds)
  for (const other of others) if (other.order % 10 === 1) office.board.put({ ...other, column: 'todo' })
  office.act({ type: 'autopilot_run' })
  office.sprints = [{ id: 'sprint', goal: 'All', status: 'planning', createdAt: 1, cardIds, burndown: [] }]
  office.setSettings({ ...office.settings, autoApproveTasks: true })
  office.act({ type: 'sprint_start', id: 'sprint' })
  return office
}

function saveAndPump(office: Office, save: number): number {
  const start = performance.now()
  office.act({ type: 'card_save', card: { id: `work${save % IN_RUN}`, title: `Edit ${save}` } })
  return performance.now() - start
}

/** The time from the first start until all cards are done. By hand, an agent gets its next card as soon as it is free. */
async function finishAll(inRun: boolean): Promise<number> {
  const cards = workCards(CARDS_TO_FINISH)
  const office = open(cards)
  // The lead gets a turn for each card that was started by hand, which isn't the cards' own time.
  office.tellEnd = () => undefined
  if (inRun)
    await plan(
      office,
      cards.map(({ id }) => id),
    )
  const start = performance.now()
  office.act({ type: 'autopilot_run' })
  while (office.board.idsIn('done').length < CARDS_TO_FINISH) {
    for (const { id, assignee = '' } of inRun ? [] : office.board.inColumn('todo')) {
      if (!office.busyAgents().has(assignee)) office.act({ type: 'card_move', id, column: 'doing' })
    }
    await wait(2)
  }
  const took = performance.now() - start
  office.dispose()
  return took
}
