/** How wide the sidebar may be, in pixels. */
export const SIDEBAR = { min: 190, max: 460, usual: 248 } as const

/** Collapsed, in pixels. */
export const RAIL_WIDTH = 56

export const heldWidth = (width: number): number => Math.min(Math.max(width, SIDEBAR.min), SIDEBAR.max)
