import { useState } from 'react'
import type { ButtonProps } from '../ui/buttons/Button'
import { Button } from '../ui/buttons/Button'

type ActButtonProps = Omit<ButtonProps, 'children' | 'icon' | 'onClick' | 'busy'> & {
  readonly children: string
  /** What it says while it works. */
  readonly doing: string
  /** Something on the screen works: this or another. */
  readonly busy: boolean
  readonly onAct: () => Promise<void>
}

/** One of the buttons of a screen that does one thing at a time. In a form, Enter presses the one that submits. */
export const ActButton = ({ children, doing, busy, disabled, onAct, ...rest }: ActButtonProps) => {
  const [working, setWorking] = useState(false)
  const act = async (): Promise<void> => {
    setWorking(true)
    await onAct()
    setWorking(false)
  }
  return (
    <Button {...rest} busy={working} disabled={!working && (busy || disabled)} onClick={() => void act()}>
      {working ? doing : children}
    </Button>
  )
}
