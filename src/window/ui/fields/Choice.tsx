import type { ReactNode } from 'react'
import { ChoiceCard, ChoiceCards } from './ChoiceCard'
import type { Option } from './option'

export type ChoiceOption<Value extends string> = Option<Value> & {
  readonly hint?: string
  /** A small drawing of what the choice looks like. */
  readonly preview?: ReactNode
}

type ChoiceProps<Value extends string> = {
  /** Shared by the radio buttons of the group. */
  readonly name: string
  /** What is chosen here, for those who can't see the words around it. */
  readonly label: string
  readonly value: Value | undefined
  readonly options: readonly ChoiceOption<Value>[]
  /** The narrowest a card may be, in pixels. */
  readonly min?: number
  readonly onChange: (value: Value) => void
}

/** One of a few values that need more than a word each. */
export const Choice = <Value extends string>({
  name,
  label,
  value: chosen,
  options,
  min,
  onChange,
}: ChoiceProps<Value>) => (
  <ChoiceCards {...{ label, min }}>
    {options.map(({ value, ...words }) => (
      <ChoiceCard
        key={value}
        {...{ name, ...words }}
        checked={value === chosen}
        onChange={() => onChange(value)}
      />
    ))}
  </ChoiceCards>
)
