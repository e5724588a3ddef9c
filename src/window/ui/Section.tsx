import type { ReactNode } from 'react'
import { useId, useState } from 'react'
import { Icon } from './signs/Icon'
import './Section.css'

type SectionProps = {
  readonly title: string
  /** Counts or buttons at the far end of the head. */
  readonly right?: ReactNode
  readonly defaultOpen?: boolean
  /** For those who keep it themselves: whether it is open, and what takes its next state. */
  readonly open?: boolean
  readonly onToggle?: (open: boolean) => void
  readonly children: ReactNode
}

/** A titled block that folds. */
export const Section = ({
  title,
  right,
  defaultOpen = true,
  open: kept,
  onToggle,
  children,
}: SectionProps) => {
  const [own, setOwn] = useState(defaultOpen)
  const open = kept ?? own
  const body = useId()
  return (
    <section className="section">
      <header className="section-head">
        <button
          type="button"
          className="section-title"
          aria-expanded={open}
          aria-controls={body}
          onClick={() => {
            setOwn(!open)
            onToggle?.(!open)
          }}
        >
          {title}
          <Icon name="chevron-down" size={12} />
        </button>
        {right}
      </header>
      {open && <div id={body}>{children}</div>}
    </section>
  )
}
