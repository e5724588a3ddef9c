import type { ReactNode } from 'react'
import './documents.css'

type DocRowProps = {
  readonly title: string
  /** Before the title. */
  readonly mark?: ReactNode
  readonly isOpen: boolean
  readonly onClick: () => void
  /** A line of the text. */
  readonly snippet?: string
  /** The quiet facts below the title. */
  readonly children: ReactNode
}

/** One document or scratchpad in a list. */
export const DocRow = ({ title, mark, isOpen, onClick, snippet, children }: DocRowProps) => (
  <button type="button" className="doc-row" aria-current={isOpen || undefined} onClick={onClick}>
    <span className="doc-row-title">
      {mark}
      <span className="clip">{title || 'Untitled'}</span>
    </span>
    {snippet && <span className="doc-row-snippet clip">{snippet}</span>}
    <span className="doc-row-facts">{children}</span>
  </button>
)
