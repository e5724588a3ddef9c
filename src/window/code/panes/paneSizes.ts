/** How wide the panes beside the page are, and how two of them share their column: the same for all projects. */
import { useState } from 'react'
import { recall, remember, storageKey } from '../../app/state/local'

/** Widths in pixels. The split is the upper pane's share of the height. */
export const SIZES = {
  workWidth: { min: 300, max: 1200, usual: 520 },
  overviewWidth: { min: 240, max: 1200, usual: 300 },
  workSplit: { min: 0.15, max: 0.85, usual: 0.4 },
} as const

type SizeName = keyof typeof SIZES

/** The width or height of a pane, how it follows the pointer, and how it is kept once the pointer lets go. */
export type PaneSize = {
  readonly value: number
  readonly onResize: (value: number) => void
  readonly onResizeEnd: (value: number) => void
}

export const usePaneSize = (name: SizeName): PaneSize => {
  const [value, setValue] = useState(() => storedSize(name))
  return {
    value,
    onResize: setValue,
    onResizeEnd: next => {
      setValue(next)
      saveNum(name, next)
    },
  }
}

export const held = (name: SizeName, value: number): number =>
  Math.min(Math.max(value, SIZES[name].min), SIZES[name].max)

export const storedSize = (name: SizeName): number => Number(recall(storageKey(name))) || SIZES[name].usual

const saveNum = (name: string, value: number): void => remember(storageKey(name), String(value))
