import type { ReactNode } from 'react'
import { useId } from 'react'
import { SettingRow } from './SettingRow'
import { Switch } from './Switch'

type ToggleProps = {
  readonly label: string
  readonly hint?: ReactNode
  readonly checked: boolean
  readonly disabled?: boolean
  readonly onChange: (checked: boolean) => void
}

/** A setting that is on or off, with its words. A click anywhere on the row flips it. */
export const Toggle = ({ label, hint, ...state }: ToggleProps) => {
  const hintId = useId()
  return (
    <SettingRow label={label} hint={hint && <span id={hintId}>{hint}</span>}>
      <Switch {...state} label={label} aria-describedby={hint ? hintId : undefined} />
    </SettingRow>
  )
}
