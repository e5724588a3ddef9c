/*
 * Shows a label that toggles its children, which are mounted only while it is open, so closing it
 * discards any state they held.
 */
import type { ReactNode } from 'react'
import { useState } from 'react'
import { Icon } from '../../ui/signs/Icon'

type QuietFoldProps = {
  readonly label: string
  readonly children: ReactNode
}

/** Something that few need to read, closed at first. */
export const QuietFold = ({ label, children }: QuietFoldProps) => {
  // Kept here alone, so a fold that is mounted anew starts closed.
  const [open, setOpen] = useState(false)
  return (
    <div className="quiet-fold">
      <button type="button" className="fold-label" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon name="chevron-right" size={12} />
        <span className="clip">{label}</span>
      </button>
      {open && <div className="quiet-inside">{children}</div>}
    </div>
  )
}
