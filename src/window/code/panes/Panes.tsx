/** The panes beside a project's page: one column for work, and a slim one for the overview. */
import type { ReactNode, RefObject } from 'react'
import { useRef } from 'react'
import type { PaneId } from '../../app/places/panes'
import { PANES } from '../../app/places/panes'
import { useComposerAfterwards } from '../../app/places/useOpeners'
import { memoOnOffice } from '../../app/state/stable'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Edge } from '../../ui/Edge'
import type { PaneProps } from './bodies'
import { PANE_BODIES } from './bodies'
import type { PaneSize } from './paneSizes'
import { held, SIZES, usePaneSize } from './paneSizes'
import './Panes.css'

/** From top to bottom, whichever was opened first. */
const WORK_PANES = PANES.map(({ id }) => id).filter(id => id !== 'overview')

/**
 * Project and office may be missing here although each pane requires them. The view draws nothing
 * until both are there, which also settles their types for the panes.
 */
type PanesProps = Partial<Pick<PaneProps, 'project' | 'office'>> &
  Omit<PaneProps, 'project' | 'office'> & {
    readonly open: readonly PaneId[]
    readonly hidden: boolean
    readonly onClose: (pane: PaneId) => void
  }

const PanesView = ({ open, hidden, project, office, onClose, ...rest }: PanesProps) => {
  const column = useRef<HTMLDivElement>(null)
  const workWidth = usePaneSize('workWidth')
  const overviewWidth = usePaneSize('overviewWidth')
  const split = usePaneSize('workSplit')
  // Filtering the fixed list, and not the open one, keeps the panes in their places whatever order
  // they were opened in.
  const work = WORK_PANES.filter(id => open.includes(id))
  const showsOverview = open.includes('overview')
  // Must stay below the hooks, since React needs the same hooks to run at each render, hidden or
  // not.
  if (hidden || !project || !office || !(work.length || showsOverview)) return null

  // The project's id is part of the key, so a switch of projects mounts new panes and no pane's
  // state carries over.
  const pane = (id: PaneId, share = 1, edge?: ReactNode): ReactNode => (
    <Pane key={`${project.id} ${id}`} {...{ id, project, office, share, edge, onClose }} {...rest} />
  )
  // Measures the column as a drag begins and turns pixels into a share of its height. At 800
  // pixels and a split of 0.5, an offset of 80 asks for 0.5 + 80 / 800 = 0.6. The fallback of 1
  // keeps the division from having zero below the line.
  const beginSplit = () => {
    const height = column.current?.offsetHeight || 1
    return (offset: number) => held('workSplit', split.value + offset / height)
  }
  const splitEdge = (
    <Edge
      axis="y"
      label="Height of the upper pane"
      {...split}
      {...SIZES.workSplit}
      begin={beginSplit}
      className="pane-split"
    />
  )
  const [upper, lower, ...others] = work
  // The split applies to exactly two panes. One alone, or three and more, take equal shares and
  // have no edge to drag.
  const isPair = upper && lower && !others.length
  return (
    <div className="panes">
      {work.length > 0 && (
        <Column ref={column} name="workWidth" label="Width of the panes" size={workWidth}>
          {isPair
            ? [pane(upper, split.value), pane(lower, 1 - split.value, splitEdge)]
            : work.map(id => pane(id))}
        </Column>
      )}
      {showsOverview && (
        <Column name="overviewWidth" label="Width of the overview" size={overviewWidth}>
          {pane('overview')}
        </Column>
      )}
    </div>
  )
}

/** It doesn't redraw for what is said in a chat, nor for who looks at a document. */
export const Panes = memoOnOffice(PanesView, ['messages', 'olderMessages', 'docOpened'])

type ColumnProps = {
  /**
   * Given for the work column, whose height the split needs; the other column falls back to a ref
   * of its own.
   */
  readonly ref?: RefObject<HTMLDivElement | null>
  readonly name: 'workWidth' | 'overviewWidth'
  readonly label: string
  readonly size: PaneSize
  readonly children: ReactNode
}

const Column = ({ ref, name, label, size, children }: ColumnProps) => {
  const own = useRef<HTMLDivElement>(null)
  const column = ref ?? own
  // In a narrow window it is narrower than was asked for.
  const begin = () => {
    // Starts from the width on screen, so the edge follows the pointer from where it is. The
    // offset is subtracted: at 600 pixels, an offset of 50 asks for 550, and one of -50 for 650.
    const width = column.current?.offsetWidth ?? size.value
    return (offset: number) => held(name, width - offset)
  }
  return (
    <div ref={column} className="pane-column" style={{ width: size.value }}>
      <Edge axis="x" {...{ label, begin }} {...size} {...SIZES[name]} className="pane-edge" />
      <div className="pane-stack">{children}</div>
    </div>
  )
}

type OnePaneProps = PaneProps & {
  readonly id: PaneId
  /** Of the column's height. */
  readonly share: number
  /**
   * Set for the lower pane of a pair, and drawn above its head, where the two panes meet.
   */
  readonly edge: ReactNode
  readonly onClose: (pane: PaneId) => void
}

/**
 * The head is drawn here and the body looked up by id, so a pane can be named and closed while its
 * code is still being fetched. The share becomes flex-grow: a split of 0.6 gives the upper pane
 * 0.6 and the lower 0.4.
 */
const Pane = ({ id, share, edge, onClose, ...shown }: OnePaneProps) => {
  useComposerAfterwards()
  const isFocused = useView() === 'simple'
  const name = PANES.find(pane => pane.id === id)?.label ?? id
  // The simple view renames the browser pane, for the heading and for assistive technology alike;
  // other panes keep their label.
  const title = isFocused && id === 'browser' ? 'Your site' : name
  const Body = PANE_BODIES[id]
  return (
    <section className="pane" aria-label={title} style={{ flexGrow: share }}>
      {edge}
      <header className="pane-head">
        <h2>{title}</h2>
        {isFocused ? (
          <Button kind="quiet" onClick={() => onClose(id)}>
            Close
          </Button>
        ) : (
          <Button icon="close" size="small" label={`Hide ${title}`} onClick={() => onClose(id)} />
        )}
      </header>
      {Body && <Body {...shown} />}
    </section>
  )
}
