import { useState } from 'react'
import { sameValue } from '../../shared/basics/sameValue'

type SteadyRows<Row> = {
  readonly rows: readonly Row[]
  /** For the list's element. */
  readonly whileOver: { readonly onPointerEnter: () => void; readonly onPointerLeave: () => void }
}

/**
 * The rows in their order, except while the pointer is over their list: what comes in then comes last, so that it pushes
 * no button away from under a press.
 */
export const useSteadyRows = <Row>(rows: readonly Row[], keyOf: (row: Row) => string): SteadyRows<Row> => {
  const [held, setHeld] = useState<readonly string[]>()
  const places = new Map(held?.map((key, place) => [key, place]))
  const placeOf = (row: Row): number => places.get(keyOf(row)) ?? places.size
  const shown = held ? rows.toSorted((a, b) => placeOf(a) - placeOf(b)) : rows
  const keys = shown.map(keyOf)
  // An empty list may be gone from the page, and then hears nothing of the pointer.
  const next = keys.length ? keys : undefined
  if (held && !sameValue(next, held)) setHeld(next)
  return {
    rows: shown,
    whileOver: { onPointerEnter: () => setHeld(next), onPointerLeave: () => setHeld(undefined) },
  }
}
