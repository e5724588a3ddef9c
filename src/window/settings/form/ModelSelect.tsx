import type { ComponentProps } from 'react'
import { Select } from '../../ui/fields/Select'
import { useAccount } from '../useAccount'
import { listed } from './listed'

type ModelSelectProps = Omit<ComponentProps<typeof Select<string>>, 'value' | 'options'> & {
  readonly value: string | undefined
  /** What it means to choose none. */
  readonly none: string
}

/** Picks a model of the person's account. Without one the answer is an empty text. */
export const ModelSelect = ({ value = '', none, ...field }: ModelSelectProps) => {
  const models = (useAccount()?.models ?? []).filter(model => model.value !== 'default')
  const offered = models.length
    ? models.map(({ value, displayName }) => ({ value, label: displayName }))
    : USUAL
  return <Select {...field} value={value} options={listed([{ value: '', label: none }, ...offered], value)} />
}

/** Offered while the account hasn't told its models. */
const USUAL = [
  { value: 'opus', label: 'Opus' },
  { value: 'sonnet', label: 'Sonnet' },
  { value: 'haiku', label: 'Haiku' },
]
