import { useId } from 'react'
import { classes } from './classes'
import type { Option } from './option'
import './SegmentedControl.css'

type SegmentedControlProps<Value extends string> = {
  readonly label: string
  readonly value: Value
  readonly options: readonly Option<Value>[]
  /** On the window's own ground the chosen one needs an edge, or it is lost in dark. */
  readonly edged?: boolean
  readonly onChange: (value: Value) => void
}

/** Two to five short values side by side, one of them in force. */
export const SegmentedControl = <Value extends string>({
  label,
  value,
  options,
  edged,
  onChange,
}: SegmentedControlProps<Value>) => {
  const name = useId()
  return (
    <span className={classes('segments', edged && 'segments-edged')} role="radiogroup" aria-label={label}>
      {options.map(option => (
        <label key={option.value} className="segment">
          <input
            type="radio"
            className="spoken"
            name={name}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </span>
  )
}
