import type { ReactNode } from 'react'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import type { Tone } from '../ui/signs/Chip'
import { Chip } from '../ui/signs/Chip'
import { classes } from '../ui/classes'
import { Icon } from '../ui/signs/Icon'
import './CardRow.css'

type CardRowProps = {
  /** Who has it: an avatar and a name. */
  readonly lead: ReactNode
  readonly title: string
  readonly status?: string
  readonly tone?: Tone
  readonly estimate?: string
  readonly onOpen: () => void
  readonly actions?: ReactNode
}

/** A whole card in one line. It fits itself to the card's own width. */
export const CardRow = ({ lead, title, status, tone, estimate, onOpen, actions }: CardRowProps) => {
  const what = useView() === 'simple' ? 'details' : 'card'
  return (
    <div className={classes('card-row', Boolean(actions) && 'card-row-acts')}>
      <button
        type="button"
        className="card-row-main"
        aria-expanded={false}
        data-tip={`${title}\nShow the ${what}`}
        onClick={onOpen}
      >
        <span className="card-row-who">{lead}</span>
        <span className="card-row-title">{title}</span>
        {status && (
          <Chip tone={tone} className="card-row-status" data-tip={status}>
            {status}
          </Chip>
        )}
        {estimate && <span className="card-row-estimate num">{estimate}</span>}
        <Icon name="chevron-down" />
      </button>
      {actions && <span className="card-row-actions">{actions}</span>}
    </div>
  )
}

/** Folds an opened card to its row. */
export const CardFold = ({ onClick }: { readonly onClick: () => void }) => {
  const label = useView() === 'simple' ? 'Collapse the details' : 'Collapse the card'
  return (
    <Button
      icon="chevron-up"
      size="small"
      label={label}
      className="card-fold"
      aria-expanded
      onClick={onClick}
    />
  )
}

type CardToggleProps = {
  readonly open: boolean
  readonly onClick: () => void
  /** What it shows and hides. */
  readonly what?: string
}

/** At an open card's lower right: the rest of it. */
export const CardToggle = ({ open, onClick, what = 'details' }: CardToggleProps) => (
  <Button
    icon={open ? 'chevron-up' : 'chevron-down'}
    size="small"
    className="card-fold card-toggle"
    label={`${open ? 'Hide' : 'Show'} ${what}`}
    aria-expanded={open}
    onClick={onClick}
  />
)
