import type { MouseEvent, ReactNode } from 'react'
import type { IconName } from '../../ui/signs/Icon'
import { Icon } from '../../ui/signs/Icon'
import { Skeleton } from '../../ui/signs/Loading'
import './Row.css'

type RowProps = {
  readonly icon?: IconName
  /** In place of an icon, such as a dot. */
  readonly mark?: ReactNode
  readonly label: ReactNode
  readonly hint?: ReactNode
  /** What can be done about it, at the end. */
  readonly action?: ReactNode
  readonly tip?: string
  /** Without it the row is only to be read. */
  readonly onClick?: (click: MouseEvent) => void
}

/** One thing in one line of a pane. */
export const Row = ({ icon, mark, label, hint, action, tip, onClick }: RowProps) => {
  const content = (
    <>
      {icon ? <Icon name={icon} /> : mark}
      <span className="clip num">{label}</span>
      {hint !== undefined && <span className="pane-row-hint num">{hint}</span>}
    </>
  )
  const row = onClick ? (
    <button type="button" className="pane-row" data-tip={tip} onClick={onClick}>
      {content}
    </button>
  ) : (
    <div className="pane-row" data-tip={tip}>
      {content}
    </div>
  )
  if (!action) return row
  return (
    <div className="pane-row-acts">
      {row}
      {action}
    </div>
  )
}

/** Holds the place of a row that is on its way, so that those below it don't move. */
export const RowToCome = () => <Row label={<Skeleton width="120px" />} />
