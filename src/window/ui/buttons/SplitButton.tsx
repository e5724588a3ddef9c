import type { ReactNode } from 'react'
import type { ButtonProps } from './Button'
import { Button } from './Button'
import { MenuButton } from './MenuButton'
import './SplitButton.css'

type SplitButtonProps = ButtonProps & {
  /** What the other part opens. */
  readonly menu: ReactNode
  /** What that menu offers, such as "Other ways to merge". */
  readonly menuLabel: string
  /** The pointer closes that menu by leaving it. */
  readonly closeOnLeave?: boolean
}

/** The usual choice, and beside it a menu of the others. */
export const SplitButton = ({ menu, menuLabel, closeOnLeave, ...button }: SplitButtonProps) => {
  const { kind = 'secondary', size, disabled } = button
  return (
    <span className={`split split-${kind}`}>
      <Button {...button} />
      <MenuButton
        icon="chevron-down"
        label={menuLabel}
        align="end"
        {...{ menu, kind, size, disabled, closeOnLeave }}
      />
    </span>
  )
}
