/*
 * Measures how opening, snapshots, card changes and messages slow down as a project grows, and
 * what a snapshot of ten open projects costs. Both tests fill real project folders through the
 * test kit, reopen the office so that it starts from the written board, and print their figures.
 * Nothing is asserted, so only an error or the time limit fails them.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'vitest'
import { writeBoard } from '/work/main/src/main/boardFile'
import { MessageLog } from '/work/main/src/main/messageLog'
import { offices } from '/work/main/src/main/state'
import { openOffice } from '/work/main/test/kit/office'
import { temporaryProject } from '/work/main/test/kit/project'
import { handlers } from '/work/main/src/main/ipc/channels'
import { registerApp } from '/work/main/src/main/ipc/app'
import { encode } from '/work/main/src/shared/wire'

const text = 'Lorem ipsum dolor sit amet, consectetur adipiscing elit. '.repeat(12)
const card = (i: number) => ({ id: `c${i}`, title: `Card ${i}`, description: text, column: 'todo' as const, order: i, noteIds: [], createdAt: 1, updatedAt: 1, taskId: `t${i}` })
/**
 * Fits synchronous work only: of a promise it would time no more than the making. The plus turns
 * the rounded text back into a number.
 */
const ms = (f: () => unknown) => { const t = performance.now(); f(); return +(performance.now() - t).toFixed(2) }

const times = async (cards: number, messages: number) => {
  const project = await temporaryProject()
  const opened = await openOffice(project)
  writeBoard(project.folder, Array.from({ length: cards }, (_, i) => card(i)))
  const log = new MessageLog(join(opened.userData, 'messages'), () => {})
  log.write('lead', Array.from({ length: messages }, (_, i) => ({ id: `m${i}`, at: i, kind: 'assistant', text })))
  const opens = []
  let office = opened.office
  for (let i = 0; i < 5; i++) {
    const t = performance.now()
    const again = await opened.reopen()
    opens.push(+(performance.now() - t).toFixed(1))
    // The later measurements use the office that was opened last.
    office = again.office
  }
  // Nothing changes between the two calls, so the second shows what a repeated snapshot costs.
  const snap = [ms(() => office.snapshotJson()), ms(() => office.snapshotJson())]
  const put = []
  // Each round gives c3 a new title, so that there is a change to take and emit. The board needs
  // at least four cards for c3 to exist.
  for (let i = 0; i < 5; i++) put.push(ms(() => { office.board.put({ ...office.board.get('c3')!, title: `x${i}` }); const { cards } = office.board.takeChanges(); office.emit({ type: 'cards', cards }) }))
  const msg = []
  for (let i = 0; i < 5; i++) msg.push(ms(() => office.addMessage('lead', { kind: 'note', text: 'hi' })))
  console.log({ cards, messages, opens, snap, put, msg })
}

test('ratio', async () => {
  // The small size runs twice, as the first run also pays for warming up. The last has 100 times
  // the cards and 200 times the messages.
  await times(50, 500)
  await times(50, 500)
  await times(5000, 100_000)
}, 100_000)

test('ten projects', async () => {
  registerApp()
  for (let p = 0; p < 10; p++) {
    const project = await temporaryProject()
    const opened = await openOffice(project)
    writeBoard(project.folder, Array.from({ length: 500 }, (_, i) => card(i)))
    const { office } = await opened.reopen()
    for (let i = 0; i < 500; i++) office.addMessage('lead', { kind: 'note', text })
    offices.set(`p${p}`, office)
  }
  // Holds time and size by turns, eight numbers for four rounds.
  const all = []
  for (let i = 0; i < 4; i++) {
    let size = 0
    all.push(ms(() => { const m = encode([1, true, handlers.request('app:snapshot', [])]); size = m.length }))
    // Only the fourth round follows a change, in one project of ten; the second and third repeat
    // an unchanged snapshot.
    if (i === 2) offices.get('p3')!.addMessage('lead', { kind: 'note', text: 'x' })
    all.push(size)
  }
  console.log(all)
  // The yardstick: all ten snapshots built and turned into JSON without `encode`.
  console.log('plain', ms(() => JSON.stringify([...offices.values()].map(o => o.snapshot()))))
}, 100_000)
