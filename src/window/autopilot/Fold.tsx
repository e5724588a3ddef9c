import type { ReactNode } from 'react'
import { useState } from 'react'
import { Icon } from '../ui/signs/Icon'
import './Fold.css'

type FoldProps = {
  readonly summary: ReactNode
  readonly tip?: string
  readonly className: string
  readonly children: ReactNode
}

/** A quiet line that opens to more. It begins folded, and draws nothing of the rest until it is opened. */
export const Fold = ({ summary, tip, className, children }: FoldProps) => {
  const [open, setOpen] = useState(false)
  return (
    <div className={className}>
      <button
        type="button"
        className="pilot-fold num"
        aria-expanded={open}
        data-tip={tip}
        onClick={() => setOpen(!open)}
      >
        <Icon name="chevron-right" size={12} />
        {summary}
      </button>
      {open && children}
    </div>
  )
}
