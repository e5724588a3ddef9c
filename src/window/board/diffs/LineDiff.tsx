/* oxlint-disable react/no-array-index-key -- a diff is made anew as a whole */
import { useMemo } from 'react'
import { visibleText } from '../../markdown/visibleText'
import { excerpts } from './excerpts'
import './diffs.css'

type LineDiffProps = {
  readonly a: string
  readonly b: string
  /** How many unchanged lines show around a change. */
  readonly context?: number
}

const SIGN = { same: '  ', add: '+ ', del: '− ' } as const

/** The change of a long text, such as an agent's instructions, in its lines as they are written. */
export const LineDiff = ({ a, b, context = 2 }: LineDiffProps) => {
  const rows = useMemo(() => excerpts(a, b, context), [a, b, context])
  if (!rows.length) return <p className="muted">No change.</p>
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it
    <pre className="line-diff" tabIndex={0}>
      {rows.map((row, at) => (
        <span key={at} className={`line-diff-${row.kind}`}>
          {row.kind === 'gap' ? '⋯' : SIGN[row.kind] + (visibleText(row.text) || ' ')}
        </span>
      ))}
    </pre>
  )
}
