import { useState } from 'react'
import { AmountField } from '../../ui/fields/AmountField'
import { readCap } from '../readCap'
import './CapField.css'

type CapFieldProps = {
  readonly cap: number | undefined
  /** Without an amount the cap is removed. */
  readonly onChange: (usd: number | undefined) => void
}

/** The run's spending cap. Leaving the box sets it; what is no cap brings the old one back. */
export const CapField = ({ cap, onChange }: CapFieldProps) => {
  const [typed, setTyped] = useState<{ readonly over: number | undefined; readonly text: string }>()
  if (typed && typed.over !== cap) setTyped(undefined)
  const commit = (): void => {
    const read = typed && readCap(typed.text)
    if (read && read.amount !== 0 && read.amount !== cap) onChange(read.amount)
    else setTyped(undefined)
  }
  return (
    <div className="pilot-cap num">
      Cap $
      <AmountField
        aria-label="Spending cap"
        value={typed?.text ?? cap?.toFixed(2) ?? ''}
        onChange={text => setTyped({ over: cap, text })}
        onBlur={commit}
        onKeyDown={press => {
          if (press.key === 'Enter' && !press.nativeEvent.isComposing) press.currentTarget.blur()
        }}
      />
    </div>
  )
}
