import type { ReactNode } from 'react'
import './SettingRow.css'

type SettingRowProps = {
  readonly label: string
  readonly hint?: ReactNode
  /** The control: a switch, or a small field. */
  readonly children: ReactNode
}

/** A setting: its words on the left, its control on the right. A click on the words reaches the control. */
export const SettingRow = ({ label, hint, children }: SettingRowProps) => (
  <label className="setting">
    <span>
      {label}
      {hint && <span className="setting-hint">{hint}</span>}
    </span>
    {children}
  </label>
)
