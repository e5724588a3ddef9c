import type { ComponentProps } from 'react'
import './Switch.css'

type SwitchProps = Omit<ComponentProps<'input'>, 'type' | 'checked' | 'onChange' | 'className'> & {
  /** Its spoken name, where the words on screen aren't its own. */
  readonly label?: string
  readonly checked: boolean
  readonly onChange: (checked: boolean) => void
}

/** Turns something on or off at once. `SettingRow` gives it words. */
export const Switch = ({ label, checked, onChange, ...rest }: SwitchProps) => (
  <input
    {...rest}
    type="checkbox"
    className="switch"
    aria-label={label}
    checked={checked}
    onChange={() => onChange(!checked)}
  />
)
