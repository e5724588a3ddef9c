/** The dialogs that hold the window, and how a page knows the topmost. */
import type { RefObject } from 'react'
import { useLayoutEffect, useSyncExternalStore } from 'react'
import { startFocusIn } from './floating'

/** Oldest first. */
let open: readonly HTMLDialogElement[] = []
const watchers = new Set<() => void>()

const setOpen = (dialogs: typeof open): void => {
  open = dialogs
  for (const watcher of watchers) watcher()
}

/**
 * Opens a dialog element over everything while its component is on screen. The browser keeps the focus
 * inside, and gives it back to where it was.
 */
export const useModal = (ref: RefObject<HTMLDialogElement | null>): void => {
  useLayoutEffect(() => {
    const dialog = ref.current
    if (!dialog) return
    startFocusIn(dialog)
    dialog.showModal()
    setOpen([...open, dialog])
    return () => {
      setOpen(open.filter(other => other !== dialog))
      dialog.close()
    }
  }, [ref])
}

/** The dialog that holds the window now. Whatever lies outside it can't be pressed. */
export const useTopModal = (): HTMLDialogElement | undefined => useSyncExternalStore(watch, () => open.at(-1))

const watch = (watcher: () => void): (() => void) => {
  watchers.add(watcher)
  return () => watchers.delete(watcher)
}
