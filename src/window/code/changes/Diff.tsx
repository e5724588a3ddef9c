import { diffLines } from './diffLines'
import './Diff.css'

/** A file's changes as git prints them, under its row. */
export const Diff = ({ text }: { readonly text: string }) => {
  const lines = diffLines(text)
  return (
    <div className="diff-inline">
      {!lines.length && <p className="muted">No diff to show.</p>}
      {lines.map((line, at) => (
        // oxlint-disable-next-line react/no-array-index-key -- a diff is replaced whole
        <div key={at} className={`diff-${line.kind}`}>
          {line.text}
        </div>
      ))}
    </div>
  )
}
