import type { ReactNode } from 'react'
import './Dot.css'

/**
 * - busy: works; pulses
 * - typing: writes a reply; pulses faster
 * - needs: waits for the person
 * - waiting: waits for other work
 * - free: nothing to do
 * - ready: a connection or a server that can be used
 * - news: changed since the person looked
 */
export type DotTone = 'busy' | 'typing' | 'needs' | 'error' | 'waiting' | 'free' | 'ready' | 'news'

/** How someone or something stands. It always has a word beside it or a spoken name. */
export const Dot = ({ tone, label, tip = label }: DotProps) => (
  <span className={`dot dot-${tone}`} role={label ? 'img' : undefined} aria-label={label} data-tip={tip} />
)

type DotProps = { readonly tone: DotTone; readonly label?: string; readonly tip?: string }

/** The dot with its word. */
export const Status = ({ tone, children }: { readonly tone: DotTone; readonly children: ReactNode }) => (
  <span className={`status status-${tone}`}>
    <Dot tone={tone} />
    {children}
  </span>
)
