import { readAmount } from './amount'
import type { TextFieldProps } from './TextField'
import { TextField } from './TextField'

type AmountFieldProps = Omit<TextFieldProps, 'type' | 'step'> & {
  /** What an arrow key adds or takes away. */
  readonly step?: number
  /** The arrow keys go no lower. */
  readonly least?: number
}

/** A box for an amount, to be read with `readAmount`. The browser's own number box would report a slip as empty. */
export const AmountField = ({ step = 1, least = 0, onKeyDown, ...field }: AmountFieldProps) => (
  <TextField
    inputMode="decimal"
    autoComplete="off"
    {...field}
    onKeyDown={press => {
      onKeyDown?.(press)
      const read = readAmount(field.value)
      if (!read || (press.key !== 'ArrowUp' && press.key !== 'ArrowDown')) return
      press.preventDefault()
      const next = Math.max(least, (read.amount ?? 0) + (press.key === 'ArrowUp' ? step : -step))
      field.onChange(String(Number(next.toFixed(2))))
    }}
  />
)
