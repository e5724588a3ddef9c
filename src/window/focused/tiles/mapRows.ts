/** How the teams' tiles lie in rows under the manager, and where the line ends that each row hangs from. */
import type { CSSProperties } from 'react'

/** All in pixels. `TeamMap.css` draws with the same. */
const MAP_GAP = 16
/** Several rows move right by this much, and the trunk that joins them runs this far to their left. */
const TRUNK_PAD = 20
const TRUNK_OFFSET = 12
/** From the left edge of a folded tile to where it hangs. */
const FOLDED_HOOK = 24
const NARROWEST_FULL = 210
const NARROWEST_FOLDED = 180

const MOST_COLUMNS = 4

type MapRow<Entry> = {
  readonly key: string
  readonly compact: boolean
  /** The last row may have more columns than entries. */
  readonly cols: number
  readonly items: readonly Entry[]
  /** The columns again, and how far the row's line is from its left and its right edge. */
  readonly style: CSSProperties & Readonly<Record<'--cols' | '--from' | '--to', string>>
}

const fitCols = (width: number, narrowest: number): number =>
  Math.max(1, Math.min(MOST_COLUMNS, Math.floor((width + MAP_GAP) / (narrowest + MAP_GAP))))

/** Five tiles make rows of three and two, not of four and one. */
const evenCols = (count: number, most: number): number =>
  count <= most ? count : Math.ceil(count / Math.ceil(count / most))

/** The middle of a column, counted from 0, as a length in CSS. */
const colCenter = (column: number, cols: number): string => across(column, cols, 0.5)

/** The rows of the tiles that show in full, then those of the folded ones. */
export const mapRows = <Entry>(
  full: readonly Entry[],
  small: readonly Entry[],
  width: number,
): readonly MapRow<Entry>[] => {
  const layOut = (room: number) => {
    const most = fitCols(room, NARROWEST_FULL)
    // Above folded tiles, a few full ones don't take the whole width.
    const cols = Math.max(evenCols(full.length, most), small.length ? Math.min(3, most) : 1)
    return [
      ...cut(full, cols, false),
      ...cut(small, evenCols(small.length, fitCols(room, NARROWEST_FOLDED)), true),
    ]
  }
  const hasTrunk = layOut(width).length > 1
  return layOut(hasTrunk ? width - TRUNK_PAD : width).map((row, place) => {
    const { cols, items, compact } = row
    const last = items.length - 1
    const hook = compact ? `${across(last, cols, 0)} - ${FOLDED_HOOK}px` : colCenter(last, cols)
    const to = `calc(100% - ${hook})`
    const style = {
      '--cols': String(cols),
      '--from': hasTrunk ? `-${TRUNK_OFFSET}px` : colCenter(0, cols),
      // The first line has to meet the manager's stem.
      '--to': hasTrunk && place === 0 ? `min(${to}, 50% + ${TRUNK_PAD / 2}px)` : to,
    }
    return { ...row, style }
  })
}

const cut = <Entry>(entries: readonly Entry[], cols: number, compact: boolean) =>
  entries.flatMap((_, at) =>
    at % cols
      ? []
      : { key: `${compact ? 's' : 'f'}${at}`, compact, cols, items: entries.slice(at, at + cols) },
  )

/** From a row's left edge to a point in a column: 0 for the column's left edge, 1 for its right. */
const across = (column: number, cols: number, share: number): string =>
  `calc((100% - ${(cols - 1) * MAP_GAP}px) / ${cols} * ${column + share} + ${column * MAP_GAP}px)`
