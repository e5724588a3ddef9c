import type { ReactNode } from 'react'
import './FocusedPage.css'

type FocusedPageProps = {
  /** Its spoken name. */
  readonly label: string
  readonly children: ReactNode
}

/** A page of the Focused view that is read from top to bottom, in one column. */
export const FocusedPage = ({ label, children }: FocusedPageProps) => (
  <main className="focused-page" aria-label={label}>
    <div className="focused-column">{children}</div>
  </main>
)
