import type { DragEvent } from 'react'
import { useState } from 'react'

type FileDrop = {
  /** Files are held over the element. */
  readonly dragging: boolean
  readonly handlers: {
    readonly onDragEnter: (drag: DragEvent) => void
    readonly onDragOver: (drag: DragEvent) => void
    readonly onDragLeave: (drag: DragEvent) => void
    readonly onDrop: (drag: DragEvent) => void
  }
}

/** Makes an element take dropped files, wherever in it they are dropped. Other things can't be dropped there. */
export const useFileDrop = (onFiles: (files: readonly File[]) => void): FileDrop => {
  const [dragging, setDragging] = useState(false)
  const accept = (drag: DragEvent): void => {
    if (!drag.dataTransfer.types.includes('Files')) return
    drag.preventDefault()
    setDragging(true)
  }
  return {
    dragging,
    handlers: {
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave: ({ currentTarget, relatedTarget }) => {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDragging(false)
      },
      onDrop: drag => {
        if (!drag.dataTransfer.types.includes('Files')) return
        drag.preventDefault()
        setDragging(false)
        onFiles([...drag.dataTransfer.files])
      },
    },
  }
}
