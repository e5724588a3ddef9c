/** How wide the sidebar is, and whether it is collapsed. Both last. */
import { useState } from 'react'
import { heldWidth, SIDEBAR } from '../sidebar/sidebarWidth'
import { recall, remember, storageKey } from './state/local'
import { useStable } from './state/stable'

/**
 * Both values are stored as text: the width as a decimal number, the collapsed state as '1' or
 * '0'.
 */
const SIDEBAR_WIDTH = storageKey('sidebarWidth')
const SIDEBAR_COLLAPSED = storageKey('sidebarCollapsed')

export type SidebarSize = {
  readonly width: number
  readonly collapsed: boolean
  readonly onToggleCollapse: () => void
  /**
   * Changes the width on screen only; onResizeEnd also stores it, so a drag writes once at its
   * end.
   */
  readonly onResize: (width: number) => void
  readonly onResizeEnd: (width: number) => void
}

export const useSidebarSize = (): SidebarSize => {
  // Missing, zero or unreadable text turns into 0 or NaN, and the usual width takes its place
  // before heldWidth sees it.
  const [width, setWidth] = useState(() => heldWidth(Number(recall(SIDEBAR_WIDTH)) || SIDEBAR.usual))
  const [collapsed, setCollapsed] = useState(() => recall(SIDEBAR_COLLAPSED) === '1')
  return {
    width,
    collapsed,
    onToggleCollapse: useStable(() => {
      setCollapsed(!collapsed)
      remember(SIDEBAR_COLLAPSED, collapsed ? '0' : '1')
    }),
    onResize: useStable(setWidth),
    onResizeEnd: useStable((next: number) => {
      setWidth(next)
      remember(SIDEBAR_WIDTH, String(next))
    }),
  }
}
