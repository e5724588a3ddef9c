import type { ReactNode } from 'react'
import './PrefGroup.css'

type PrefGroupProps = {
  readonly title: string
  readonly hint?: ReactNode
  /** At the far end of the head: a button, or a status. */
  readonly aside?: ReactNode
  readonly children?: ReactNode
}

/** A titled card of settings. */
export const PrefGroup = ({ title, hint, aside, children }: PrefGroupProps) => (
  <section className="card pref-group">
    <header>
      <div>
        <h3>{title}</h3>
        {hint && <p>{hint}</p>}
      </div>
      {aside}
    </header>
    {children}
  </section>
)
