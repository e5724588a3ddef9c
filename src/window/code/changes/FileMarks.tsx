/** How a changed file is marked wherever it is listed: by a letter, and by its lines. */
import type { FileChange } from '../../../shared/channels/git'
import './FileMarks.css'

const SAID: Readonly<Record<FileChange['status'], string>> = {
  M: 'Modified',
  A: 'Added',
  D: 'Deleted',
  R: 'Renamed',
  U: 'Untracked',
  C: 'Conflict',
}

export const StatusLetter = ({ status }: Pick<FileChange, 'status'>) => (
  <abbr className={`status-letter status-${status.toLowerCase()}`} data-tip={SAID[status]}>
    {status}
  </abbr>
)

type LineCountsProps = Pick<FileChange, 'insertions' | 'deletions' | 'binary'> & {
  /** Also when there are none. */
  readonly always?: boolean
}

export const LineCounts = ({ insertions, deletions, binary, always = false }: LineCountsProps) => (
  <span className="line-counts">
    {binary && <span className="muted">bin</span>}
    {(always || insertions > 0) && (
      <span className="line-counts-more">{`+${insertions.toLocaleString()}`}</span>
    )}
    {(always || deletions > 0) && (
      <span className="line-counts-less">{`−${deletions.toLocaleString()}`}</span>
    )}
  </span>
)
