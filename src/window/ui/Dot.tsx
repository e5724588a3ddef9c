import type { ReactNode } from 'react'
import './Dot.css'

/**
 * - busy: works; pulses
 * - typing: writes a reply; pulses faster
 * - needs: waits for the person
 * - waiting: waits for other work
 * - free: nothing to do
 * - ready: a connection or a server that can be used
 */
export type DotTone = 'busy' | 'typing' | 'needs' | 'error' | 'waiting' | 'free' | 'ready'

/** How someone or something stands. It always has a word beside it or a spoken name. */
export const Dot = ({ tone, label }: { readonly tone: DotTone; readonly label?: string }) => (
  <span className={`dot dot-${tone}`} role={label ? 'img' : undefined} aria-label={label} data-tip={label} />
)

/** The dot with its word. */
export const Status = ({ tone, children }: { readonly tone: DotTone; readonly children: ReactNode }) => (
  <span className={`status status-${tone}`}>
    <Dot tone={tone} />
    {children}
  </span>
)
