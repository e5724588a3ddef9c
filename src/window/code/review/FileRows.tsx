import type { Range } from '@tanstack/react-virtual'
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useEffect, useState } from 'react'
import { unique } from '../../../shared/basics/lists'
import { classes } from '../../ui/classes'
import { Path } from '../../ui/Path'
import { LineCounts, StatusLetter } from '../changes/FileMarks'
import type { ReviewedFile } from './useReviewFiles'

type FileRowsProps = {
  readonly files: readonly ReviewedFile[]
  /** The place of the file that is read. */
  readonly at: number
  readonly onOpen: (at: number) => void
}

/** In pixels. */
const ROW_HEIGHT = 28

/** The files of a review. Only the rows in sight are drawn, and the one that had the focus last. */
export const FileRows = ({ files, at, onOpen }: FileRowsProps) => {
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [focusedAt, setFocusedAt] = useState(0)
  // oxlint-disable-next-line react/incompatible-library -- nothing that it gives is kept from one draw to the next
  const rows = useVirtualizer({
    count: files.length,
    getScrollElement: () => scroller,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
    rangeExtractor: useCallback(
      (range: Range) => unique([...defaultRangeExtractor(range), focusedAt]).toSorted((a, b) => a - b),
      [focusedAt],
    ),
  })
  useEffect(() => rows.scrollToIndex(at), [rows, at])
  return (
    <div ref={setScroller} className="review-rows">
      <ul style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, key, start }) => {
          const file = files[index]
          return (
            file && (
              <li key={key} ref={rows.measureElement} data-index={index} style={{ top: start }}>
                <button
                  type="button"
                  className={classes('review-row', file.status === 'D' && 'review-row-deleted')}
                  aria-current={index === at || undefined}
                  onFocus={() => setFocusedAt(index)}
                  onClick={() => onOpen(index)}
                >
                  <StatusLetter status={file.status} />
                  <Path path={file.path} />
                  <LineCounts {...file} />
                </button>
              </li>
            )
          )
        })}
      </ul>
    </div>
  )
}
