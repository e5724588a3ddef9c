import type { ReactNode } from 'react'
import { useId, useRef, useState } from 'react'
import type { ButtonProps } from './Button'
import { Button } from './Button'
import { classes } from '../classes'
import { Menu } from '../overlays/Menu'
import type { Placement } from '../overlays/Popover'
import './MenuButton.css'

type MenuButtonProps = ButtonProps &
  Placement & {
    /** The entries: `MenuItem`, `MenuLabel` and `MenuLine`. */
    readonly menu: ReactNode
    /** The pointer closes the menu by leaving it. */
    readonly closeOnLeave?: boolean
    /** With `onOpenChange`, for a menu that something else opens or closes too. */
    readonly open?: boolean
    readonly onOpenChange?: (open: boolean) => void
  }

/** A button that opens a menu beside it. */
export const MenuButton = ({
  menu,
  side,
  align,
  closeOnLeave,
  open: openFromOutside,
  onOpenChange,
  ...button
}: MenuButtonProps) => {
  const id = useId()
  const ref = useRef<HTMLButtonElement>(null)
  const [openHere, setOpenHere] = useState(false)
  const open = openFromOutside ?? openHere
  const setOpen = (next: boolean): void => {
    setOpenHere(next)
    onOpenChange?.(next)
  }
  return (
    <>
      <Button
        id={id}
        {...button}
        ref={ref}
        className={classes('menu-button', button.className)}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={press => {
          if (press.key !== 'ArrowDown' || open) return
          press.preventDefault()
          setOpen(true)
        }}
      />
      {open && (
        <Menu
          anchor={ref}
          aria-labelledby={button.id ?? id}
          onClose={() => setOpen(false)}
          {...{ side, align, closeOnLeave }}
        >
          {menu}
        </Menu>
      )}
    </>
  )
}
