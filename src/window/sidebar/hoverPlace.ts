/** Where a hover card stands in the window, in pixels. */

export const CARD_WIDTH = 300

/** What a card is tall enough for, so that one beside a row at the window's foot isn't cut. */
const CARD_HEIGHT = 260

const GAP = 8

type Box = Pick<DOMRect, 'left' | 'right' | 'top'>
type Size = { readonly width: number; readonly height: number }

/** Beside its row on the wanted side, or on the other one when there is no room. */
export const hoverPlace = (
  row: Box,
  side: 'left' | 'right',
  window: Size,
): { readonly left: number; readonly top: number } => {
  const toLeft = row.left - CARD_WIDTH - GAP
  const toRight = row.right + GAP
  let left = side === 'left' ? toLeft : toRight
  if (left < GAP) left = toRight
  if (left + CARD_WIDTH > window.width - GAP) left = Math.max(GAP, toLeft)
  return { left, top: Math.min(row.top, window.height - CARD_HEIGHT) }
}
