/*
 * Shows the finished tasks of an office in a dialog, as a numbered list whose rows open to a
 * report. The changelog is loaded by the outermost component, narrowed to finished entries, and
 * handed down through the dialog to a virtual list. That list keeps which row is open and which
 * had the focus. An open row draws its report, which takes the review action from the context that
 * the dialog provides.
 */
import type { Range } from '@tanstack/react-virtual'
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useContext, useMemo, useState } from 'react'
import { dollars } from '../../../shared/basics/dollars'
import { unique } from '../../../shared/basics/lists'
import { dotted } from '../../../shared/basics/words'
import { cardsById } from '../../../shared/board/cardIndex'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { finishedTasks } from '../../../shared/tasks/inbox'
import type { OfficeState } from '../../app/state/officeState'
import { openCard } from '../../board/cardOpen'
import { useChangelog } from '../../board/changelog/useChangelog'
import { FileLinkContext } from '../../code/files/fileLinks'
import { useFileLinksOver } from '../../code/files/useFileLinksOver'
import { changesIn, commitOfRun } from '../../code/review/cardChanges'
import { Markdown } from '../../markdown/Markdown'
import { WrittenOnCard } from '../../markdown/Written'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Dialog } from '../../ui/overlays/Dialog'
import { when } from './when'

type Folder = {
  readonly nameOf: (agentId: string) => string
  readonly office: OfficeState
  readonly onClose: () => void
}

/** The whole changelog is held only while this is open. */
export const FinishedTasksFolder = (folder: Folder) => {
  const changelog = useChangelog(folder.office)
  // Keeps the same array until the changelog changes. The item keys in Rows are a callback that
  // depends on it, so a new array on each draw would renew that callback too.
  const entries = useMemo(() => finishedTasks(changelog), [changelog])
  return <FinishedTasks {...folder} entries={entries} />
}

type FinishedTasksProps = Folder & { readonly entries: readonly ChangelogEntry[] }

const FinishedTasks = (props: FinishedTasksProps) => {
  const { length } = props.entries
  // Rows doesn't pass this on: a report reads it from the context, so the provider must stay
  // around the list.
  const files = useFileLinksOver(props.onClose)
  return (
    <Dialog
      title="Finished tasks"
      text={length > 0 && `${length} in the order they finished`}
      width={680}
      className="finished-tasks"
      onClose={props.onClose}
    >
      {length ? (
        <FileLinkContext value={files}>
          <Rows {...props} />
        </FileLinkContext>
      ) : (
        <p className="muted">
          Nothing has finished yet. Every task that finishes, or can't, is listed here for good.
        </p>
      )}
    </Dialog>
  )
}

/** Of a closed row, in pixels. */
const ROW_HEIGHT = 35

/** Only the rows in view are drawn, and the one that had the focus last. */
const Rows = ({ entries, nameOf, office, onClose }: FinishedTasksProps) => {
  // Held as state and not as a ref, because the list needs another draw once the element exists.
  // Until then the virtualizer is given null.
  const [scroller, setScroller] = useState<HTMLDivElement | null>(null)
  // One id for the whole list, so opening a row closes the one that was open.
  const [openId, setOpenId] = useState<string>()
  // An index that is added to the drawn range, since a focused button that left the page would
  // lose the focus. With row 2 focused and rows 34 to 61 in range, the list draws 2 and then 34 to
  // 61. When the focused row is already in range, unique keeps it from being drawn twice under one
  // key. It starts at 0, which exists because the dialog draws this list only when there are
  // entries.
  const [focusedAt, setFocusedAt] = useState(0)
  // oxlint-disable-next-line react/incompatible-library -- nothing that it gives is kept from one draw to the next
  const rows = useVirtualizer({
    count: entries.length,
    getScrollElement: () => scroller,
    // Just a first guess for rows that haven't been measured. Each drawn row is measured through
    // its ref, so an opened report pushes the rows below it down.
    estimateSize: () => ROW_HEIGHT,
    getItemKey: useCallback((at: number) => entries[at]?.id ?? at, [entries]),
    overscan: 6,
    rangeExtractor: useCallback(
      (range: Range) => unique([...defaultRangeExtractor(range), focusedAt]).toSorted((a, b) => a - b),
      [focusedAt],
    ),
  })
  return (
    <div ref={setScroller} className="finished-rows">
      <ol style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, key, start }) => {
          // The lookup by index may give undefined, and such a row is skipped.
          const entry = entries[index]
          if (!entry) return null
          // The default title stands in for a missing one only; an empty title stays empty.
          const { id, kind, cardTitle = '(no card)', agentId, at, costUsd } = entry
          const isOpen = id === openId
          return (
            <li
              key={key}
              ref={rows.measureElement}
              data-index={index}
              aria-posinset={index + 1}
              aria-setsize={entries.length}
              style={{ top: start }}
            >
              <button
                type="button"
                className="finished-row"
                aria-expanded={isOpen}
                onFocus={() => setFocusedAt(index)}
                onClick={() => setOpenId(isOpen ? undefined : id)}
              >
                <span className="muted small num" style={{ minWidth: `${String(entries.length).length}ch` }}>
                  {index + 1}
                </span>
                <Chip tone={kind === 'failed' ? 'danger' : 'ok'}>
                  {kind === 'failed' ? "Couldn't finish" : 'Complete'}
                </Chip>
                <span className="clip" data-tip={visibleText(cardTitle)}>
                  {visibleText(cardTitle)}
                </span>
                <span className="phrase push muted small num">
                  <span className="clip">{nameOf(agentId)}</span>
                  {` · ${dotted(when(at), costUsd ? dollars(costUsd) : undefined)}`}
                </span>
              </button>
              {isOpen && <Report {...{ entry, office, onClose }} />}
            </li>
          )
        })}
      </ol>
    </div>
  )
}

/**
 * The body of an open row: the summary, or a line saying there is none, and up to two ways onward.
 * A summary of nothing but spaces counts as none.
 */
const Report = ({
  entry,
  office,
  onClose,
}: Pick<Folder, 'office' | 'onClose'> & { readonly entry: ChangelogEntry }) => {
  // May be undefined, and then there is no button to review changes, even if the run has a commit.
  const { review } = useContext(FileLinkContext)
  const { summary, cardId, cardTitle = '' } = entry
  // The commit that belongs to this run, looked up in the office. Without one there is nothing to
  // review and the button is left out.
  const commit = commitOfRun(entry, office)
  return (
    <div className="finished-report">
      <div className="read">
        {summary.trim() ? (
          <WrittenOnCard cardId={cardId}>
            <Markdown text={summary} />
          </WrittenOnCard>
        ) : (
          <p className="muted">No report.</p>
        )}
      </div>
      <div className="finished-ways">
        {review && commit && (
          <Button kind="link" onClick={() => review(changesIn(commit, cardTitle, entry.cardId))}>
            Review changes
          </Button>
        )}
        {cardId && cardsById(office.board).get(cardId) && (
          <Button
            kind="link"
            onClick={() => {
              // The folder closes first, then the card opens. The button is there only while the
              // card is still on the board, so the id leads somewhere.
              onClose()
              openCard(cardId)
            }}
          >
            Open card
          </Button>
        )}
      </div>
    </div>
  )
}
