import type { ComponentProps, KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import type { Option } from './option'
import { classes } from '../classes'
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
    /** A choice does something at once. So a letter typed on the closed list only opens it. */
    readonly acts?: boolean
    /** It is about to open: the moment to give it options that are too many to carry all the time. */
    readonly onOpen?: () => void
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
  acts = false,
  onOpen,
  ...rest
}: SelectProps<Value>) => (
  <Field {...{ label, hint, problem, className }}>
    {ties => (
      <select
        {...ties}
        {...rest}
        className={classes('select', quiet && 'select-quiet')}
        onPointerDown={({ currentTarget }) => {
          if (onOpen && !currentTarget.matches(':open')) flushSync(onOpen)
        }}
        onKeyDown={press => pressKey(press, acts, onOpen)}
        onChange={event => {
          const picked = options[event.target.selectedIndex]
          if (picked) onChange(picked.value)
        }}
      >
        {/* The browser's own face for the value can't be cut short. */}
        <button type="button">
          <span className="select-value">
            {(options.find(({ value }) => value === rest.value) ?? options[0])?.label}
          </span>
        </button>
        <Options options={options} />
      </select>
    )}
  </Field>
)

/** So many options stand together in a long list. `.select-run` reckons with the same number. */
const RUN = 100

/** A long list is cut into runs, so that the browser lays out only those in view. */
const Options = ({ options }: { readonly options: readonly Option<string>[] }) => {
  const all = options.map(({ value, label, disabled, hidden }) => (
    <option key={value} {...{ value, disabled, hidden }}>
      {label}
    </option>
  ))
  if (all.length <= RUN) return all
  return Array.from({ length: Math.ceil(all.length / RUN) }, (_, run) => (
    <optgroup key={run} className="select-run">
      {all.slice(run * RUN, (run + 1) * RUN)}
    </optgroup>
  ))
}

const pressKey = (
  press: KeyboardEvent<HTMLSelectElement>,
  acts: boolean,
  onOpen: (() => void) | undefined,
): void => {
  const { key, currentTarget: list } = press
  if (list.matches(':open')) {
    // Esc closes the list and nothing else.
    if (key === 'Escape') press.stopPropagation()
    return
  }
  if (press.ctrlKey || press.metaKey) return
  const chooses = /^(?:\S|Home|End|Page\w+)$/u.test(key)
  if (onOpen && (chooses || /^(?: |Enter|Arrow\w+|F4)$/.test(key))) flushSync(onOpen)
  if (!acts || !chooses) return
  press.preventDefault()
  list.showPicker()
}
