import { useState } from 'react'
import { readAmount } from '../../ui/fields/amount'
import { AmountField } from '../../ui/fields/AmountField'

export type CapFieldProps = {
  readonly label: string
  readonly placeholder: string
  readonly className?: string
  readonly step?: number
  readonly value: number | undefined
  readonly onChange: (usd: number | undefined) => void
}

/** The most that may be spent. A slip is told, and what was right before it stays. */
export const CapField = ({ value, onChange, ...field }: CapFieldProps) => {
  const [typed, setTyped] = useState<string>()
  const isSlip = typed !== undefined && !readAmount(typed)
  return (
    <AmountField
      {...field}
      value={typed ?? value?.toString() ?? ''}
      problem={isSlip && 'Type an amount in dollars, such as 7.50.'}
      onChange={text => {
        setTyped(text)
        const read = readAmount(text)
        if (read) onChange(read.amount)
      }}
      onBlur={() => isSlip || setTyped(undefined)}
    />
  )
}
