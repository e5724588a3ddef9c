import { Edge } from '../ui/Edge'
import { heldWidth, SIDEBAR } from './sidebarWidth'

type SidebarEdgeProps = {
  readonly width: number
  /** While it is dragged. */
  readonly onResize: (width: number) => void
  readonly onResizeEnd: (width: number) => void
}

/** The edge by which the sidebar is made wider or narrower. A double click gives it its usual width. */
export const SidebarEdge = ({ width, onResize, onResizeEnd }: SidebarEdgeProps) => (
  <Edge
    axis="x"
    className="sidebar-edge"
    label="Width of the sidebar"
    value={width}
    {...SIDEBAR}
    begin={() => offset => heldWidth(width + offset)}
    {...{ onResize, onResizeEnd }}
  />
)
