import type { ComponentProps, KeyboardEvent } from 'react'
import type { Option } from './option'
import { classes } from './classes'
import type { FieldWords } from './Field'
import { Field } from './Field'
import './Select.css'

type SelectProps<Value extends string> = Omit<ComponentProps<'select'>, 'value' | 'onChange' | 'children'> &
  FieldWords & {
    readonly value: Value
    readonly options: readonly Option<Value>[]
    readonly onChange: (value: Value) => void
    /** Without a frame, for the filters of a bar. */
    readonly quiet?: boolean
  }

/** One of many values. Without a `label` it needs an `aria-label`. */
export const Select = <Value extends string>({
  label,
  hint,
  problem,
  className,
  options,
  onChange,
  quiet = false,
  ...rest
}: SelectProps<Value>) => (
  <Field {...{ label, hint, problem, className }}>
    {ties => (
      <select
        {...ties}
        {...rest}
        className={classes('select', quiet && 'select-quiet')}
        onKeyDown={leaveEscape}
        onChange={event => {
          const picked = options[event.target.selectedIndex]
          if (picked) onChange(picked.value)
        }}
      >
        {options.map(option => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </select>
    )}
  </Field>
)

/** While its list is open, Esc closes the list and nothing else. */
const leaveEscape = (press: KeyboardEvent<HTMLSelectElement>): void => {
  if (press.key === 'Escape' && press.currentTarget.matches(':open')) press.stopPropagation()
}
