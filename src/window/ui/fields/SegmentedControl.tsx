import { useId } from 'react'
import { classes } from '../classes'
import type { DotTone } from '../signs/Dot'
import { Dot } from '../signs/Dot'
import type { IconName } from '../signs/Icon'
import { Icon } from '../signs/Icon'
import type { Option } from './option'
import './SegmentedControl.css'

type Segment<Value extends string> = Option<Value> & {
  /** Shown in place of the words. */
  readonly icon?: IconName
  /** Before the words. */
  readonly dot?: DotTone
  readonly tip?: string
}

type SegmentedControlProps<Value extends string> = {
  readonly label: string
  readonly value: Value
  readonly options: readonly Segment<Value>[]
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
        <label
          key={option.value}
          className={classes('segment', option.icon && 'segment-icon')}
          data-tip={option.tip}
        >
          <input
            type="radio"
            className="spoken"
            name={name}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.dot && <Dot tone={option.dot} />}
          {option.icon && <Icon name={option.icon} />}
          <span className={option.icon && 'spoken'}>{option.label}</span>
        </label>
      ))}
    </span>
  )
}
