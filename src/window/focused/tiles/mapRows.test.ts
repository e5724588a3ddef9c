/*
 * Checks how `mapRows` splits full and folded tiles into rows at a given width.
 */
import { expect, test } from 'vitest'
import { mapRows } from './mapRows'

const rowsOf = (full: number, folded: number, width: number) =>
  mapRows(Array.from({ length: full }), Array.from({ length: folded }), width)

// In the last column, "3/3 2/3" means three tiles in three columns, then two in three.
test.each([
  [0, 0, 900, ''],
  [4, 0, 900, '4/4'],
  [5, 0, 900, '3/3 2/3'],
  [8, 0, 900, '3/3 3/3 2/3'],
  [8, 0, 920, '4/4 4/4'],
  [1, 7, 900, '1/3 4/4 3/4'],
  [0, 7, 420, '2/2 2/2 2/2 1/2'],
])('%i full and %i folded tiles on %i px', (full, folded, width, rows) =>
  expect(
    rowsOf(full, folded, width)
      .map(({ items, cols }) => `${items.length}/${cols}`)
      .join(' '),
  ).toBe(rows),
)
