import { useState } from 'react'
import { readAmount } from '../../ui/fields/amount'
import { AmountField } from '../../ui/fields/AmountField'

export type CapFieldProps = {
  readonly label: string
  readonly placeholder: string
  readonly className?: string
  readonly step?: number
  /** What to say to a 0, where that can't be chosen. */
  readonly zeroProblem?: string
  readonly value: number | undefined
  readonly onChange: (usd: number | undefined) => void
}

/** The most that may be spent. A slip is told, and what was right before it stays. */
export const CapField = ({ value, onChange, zeroProblem, ...field }: CapFieldProps) => {
  const [typed, setTyped] = useState<string>()
  const problemOf = (text: string): string | undefined => {
    const read = readAmount(text)
    if (!read) return 'Type an amount in dollars, such as 7.50.'
    return read.amount === 0 ? zeroProblem : undefined
  }
  const problem = typed === undefined ? undefined : problemOf(typed)
  return (
    <AmountField
      {...field}
      value={typed ?? value?.toString() ?? ''}
      problem={problem}
      onChange={text => {
        setTyped(text)
        if (!problemOf(text)) onChange(readAmount(text)?.amount)
      }}
      onBlur={() => problem || setTyped(undefined)}
    />
  )
}
