import type { ReactNode } from 'react'
import { classes } from '../classes'
import './ChoiceCard.css'
import './Radio.css'

type ChoiceCardProps = {
  /** Shared by the cards of one group. */
  readonly name: string
  readonly label: string
  readonly hint?: string
  /** A small drawing of what the choice looks like. */
  readonly preview?: ReactNode
  readonly checked: boolean
  readonly disabled?: boolean
  /** This one was picked. */
  readonly onChange: () => void
}

/** One of a few choices that need more than a word each. The whole card picks it. */
export const ChoiceCard = ({ name, label, hint, preview, checked, disabled, onChange }: ChoiceCardProps) => (
  <label className="choice">
    <input type="radio" className="radio-mark" {...{ name, checked, disabled, onChange }} />
    <Face {...{ label, hint, preview }} />
  </label>
)

const Face = ({ label, hint, preview }: Pick<ChoiceCardProps, 'label' | 'hint' | 'preview'>) => (
  <>
    {preview && (
      <span className="choice-preview" aria-hidden="true">
        {preview}
      </span>
    )}
    <span>
      {label}
      {hint && <span className="choice-hint">{hint}</span>}
    </span>
  </>
)

type ChoiceButtonProps = Pick<ChoiceCardProps, 'label' | 'hint' | 'preview'> & {
  /** It is in force now. */
  readonly chosen?: boolean
  readonly onClick: () => void
}

/** A choice that is the answer as soon as it is pressed, also when it is in force already. */
export const ChoiceButton = ({ label, hint, preview, chosen, onClick }: ChoiceButtonProps) => (
  <button
    type="button"
    className={classes('choice', chosen && 'choice-chosen')}
    aria-pressed={chosen}
    onClick={onClick}
  >
    <Face {...{ label, hint, preview }} />
  </button>
)

type ChoiceCardsProps = {
  readonly label: string
  /** The narrowest a card may be, in pixels. */
  readonly min?: number
  /** They are `ChoiceButton`s. */
  readonly buttons?: boolean
  readonly children: ReactNode
}

/** Choice cards in as many equal columns as fit. */
export const ChoiceCards = ({ label, min = 150, buttons = false, children }: ChoiceCardsProps) => (
  <div
    className="choices"
    role={buttons ? 'group' : 'radiogroup'}
    aria-label={label}
    style={{ gridTemplateColumns: `repeat(auto-fill, minmax(min(${min}px, 100%), 1fr))` }}
  >
    {children}
  </div>
)
