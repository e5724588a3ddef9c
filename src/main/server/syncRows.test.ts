/** Cards as the team server keeps them, read by each of two people. */
import { expect, test, vi } from 'vitest'
import { card } from '../../../test/kit/card'
import type { BoardCard } from '../../shared/board/board'
import { wasSkipped } from '../../shared/planning/run/skipped'
import { type CardRow, fromCardRow, toCardRow } from './syncRows'

vi.mock(import('./names'), async original => ({
  ...(await original()),
  // Answers for these two ids only. A writer with another id would be read as "Teammate".
  nameOnCards: (_, userId) => ({ ana: 'Ana', ben: 'Ben' })[userId],
}))

test('a skipped card names who skipped it to everybody else, whoever changes it later', () => {
  const skipped = card('a', { column: 'backlog', blocked: 'Skipped by you.' })
  const rowBy = (writer: string, written: BoardCard): CardRow => toCardRow('bakery', written, writer)
  const readBy = (reader: string, row: CardRow): BoardCard => fromCardRow(row, reader) ?? expect.unreachable()
  // Ben's row still says "you", and only its updated_by tells Ana that this means Ben.
  const anas = readBy('ana', rowBy('ben', skipped))
  expect([anas.blocked, wasSkipped(anas)]).toEqual(['Skipped by Ben.', true])
  // Ana is now the row's writer while its text names Ben, so Ben has to be recognised by his name.
  expect(readBy('ben', rowBy('ana', anas)).blocked).toBe('Skipped by you.')
  // A reason that isn't a skip reads the same for everybody.
  expect(readBy('ana', rowBy('ben', { ...skipped, blocked: 'No flour.' })).blocked).toBe('No flour.')
})
