/** What a day costs in a project of 5,000 cards and 100,000 messages, against one of 50 and 1,000. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { writeBoard } from '../src/main/files/project/boardFile'
import { MessageLog } from '../src/main/files/project/messageLog'
import { flushSaves } from '../src/main/files/store'
import type { Office } from '../src/main/office/office'
import type { BoardCard } from '../src/shared/board/board'
import { encode } from '../src/shared/channels/wire'
import { openOffice } from './office'
import { print, ratio } from './ratio'

/**
 * The opening loop counts from 0 to 9, so ten offices are opened and nine of them are timed.
 */
const OPENINGS = 9
const SAVES = 500

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const TEXT = 'What is to be done is told here, at some length, as people and agents do. '.repeat(8)

type Measured = { readonly openings: number[]; readonly saves: number[] }

/**
 * The small project is measured to its end before the large one begins, so that neither runs
 * during the other's timings.
 */
const both = async (): Promise<readonly Measured[]> => [await measure(50, 1000), await measure(5000, 100_000)]
await both() // Code that has run for a while is faster.
const [small, large] = await both()
if (!small || !large) throw new Error('Nothing was measured.')
print('Opening a large project, against a small one', ratio(large.openings, small.openings), 'at most 3')
print('Saving a card and telling the window', ratio(large.saves, small.saves), 'at most 1.5')
rmSync(root, { recursive: true, force: true, maxRetries: 10 })

async function measure(cards: number, messages: number): Promise<Measured> {
  const folder = mkdtempSync(join(root, 'project-'))
  const userData = mkdtempSync(join(root, 'data-'))
  writeBoard(
    folder,
    Array.from({ length: cards }, (_, at) => card(at)),
  )
  // The log lies in the user data folder and the board in the project's, so both must be written
  // before the first office opens on the two.
  new MessageLog(join(userData, 'messages'), () => undefined).write(
    'lead',
    Array.from({ length: messages }, (_, at) => ({ id: `m${at}`, at, kind: 'assistant', text: TEXT })),
  )

  const measured: Measured = { openings: [], saves: [] }
  // The callback encodes each event it is given, so that this work is part of what a save costs
  // when the event comes while the save runs.
  const open = (): Office =>
    openOffice(folder, userData, event => encode([0, 'office:event', 'bench', event]))
  for (let opening = 0; opening <= OPENINGS; opening++) {
    const started = performance.now()
    const office = open()
    // The first opening writes what later ones find.
    if (opening) measured.openings.push(performance.now() - started)
    // Closing, flushing and the pause come after the time is taken, and before the next opening,
    // so that leftover work does not run into its timing.
    office.dispose()
    flushSaves()
    await wait(100)
  }
  const office = open()
  office.saveBoard()
  for (let save = 0; save < SAVES; save++) {
    const started = performance.now()
    // With 50 cards, save 50 comes back to `c0`, so each card is saved ten times. With 5,000, the
    // saves reach `c0` to `c499` once each. The title is new each time, so no save repeats the one
    // before.
    office.saveCard({ id: `c${save % cards}`, title: `Title ${save}` })
    measured.saves.push(performance.now() - started)
    // The saves run without a break otherwise. This lets timers and file work have their turn,
    // outside the timed span.
    if (save % 50 === 0) await wait(10)
  }
  office.dispose()
  return measured
}

function card(at: number): BoardCard {
  const column = (['done', 'backlog', 'todo', 'review', 'doing'] as const)[at % 5] ?? 'done'
  return {
    id: `c${at}`,
    title: `Card ${at}`,
    description: TEXT,
    column,
    order: Math.floor(at / 5),
    noteIds: [],
    createdAt: 1,
    updatedAt: 1,
  }
}
