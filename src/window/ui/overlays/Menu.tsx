import type { ComponentProps, KeyboardEvent, MouseEvent, PointerEvent, ReactNode } from 'react'
import { createContext, useContext, useRef } from 'react'
import { classes } from '../classes'
import type { IconName } from '../signs/Icon'
import { Icon } from '../signs/Icon'
import { isFocusLost } from './lostFocus'
import type { PopoverProps } from './Popover'
import { Popover } from './Popover'
import './Menu.css'

const CloseMenu = createContext<() => void>(() => {})

type MenuProps = Omit<PopoverProps, 'role' | 'firstFocus'> & {
  /** The pointer closes it by leaving it. */
  readonly closeOnLeave?: boolean
}

/**
 * A list of actions or choices beside its anchor; `MenuButton` brings the button as well. It needs an
 * `aria-label` or `aria-labelledby`. Its entries may give way to others, or to a question, while it is open.
 */
export const Menu = ({ anchor, onClose, closeOnLeave = false, className, ...rest }: MenuProps) => {
  const typed = useRef({ text: '', at: 0 })
  const pressKey = (press: KeyboardEvent<HTMLElement>): void => {
    if (press.defaultPrevented) return
    const all = entriesOf(press.currentTarget)
    const here = all.findIndex(entry => entry === document.activeElement)
    // From a menu opened here too.
    if (press.key === 'Tab' && press.target instanceof Element && press.target.matches('.menu, .menu-item'))
      return onClose()
    const next = entryForKey(press, all, here) ?? entryForText(press, all, here, typed.current)
    if (!next) return
    press.preventDefault()
    next.focus()
  }
  return (
    <CloseMenu value={onClose}>
      <Popover
        {...rest}
        anchor={anchor}
        className={classes('menu', className)}
        role="menu"
        onClose={onClose}
        firstFocus={menu =>
          anchor.current?.matches(':focus-visible')
            ? (menu.querySelector<HTMLElement>('[aria-checked="true"]') ?? entriesOf(menu)[0])
            : undefined
        }
        onKeyDown={pressKey}
        onPointerMove={followPointer}
        onPointerLeave={closeOnLeave ? onClose : putLightOut}
        onClickCapture={keepFocus}
        draggable
        onDragStart={event => {
          event.preventDefault() // or the card around the menu would be dragged
          event.stopPropagation()
        }}
      />
    </CloseMenu>
  )
}

type MenuItemProps = Pick<ComponentProps<'button'>, 'ref' | 'aria-haspopup' | 'aria-expanded'> & {
  readonly children: ReactNode
  readonly icon?: IconName
  /** A second, quieter line. */
  readonly hint?: ReactNode
  /** At the right end: a shortcut, or a count. */
  readonly aside?: ReactNode
  /** Makes it a choice, ticked while it is in force. */
  readonly checked?: boolean
  /** The choice is one of several, of which one is in force. */
  readonly radio?: boolean
  readonly danger?: boolean
  readonly disabled?: boolean
  readonly tip?: string
  /** Leaves the menu open. Otherwise the menu closes before the entry acts. */
  readonly stay?: boolean
  readonly onClick: () => void
}

export const MenuItem = ({
  children,
  icon,
  hint,
  aside,
  checked,
  radio = false,
  danger = false,
  disabled,
  tip,
  stay = false,
  onClick,
  ...rest
}: MenuItemProps) => {
  const closeMenu = useContext(CloseMenu)
  const choose = (): void => {
    if (!stay) closeMenu()
    onClick()
  }
  return (
    <button
      {...rest}
      type="button"
      role={checked === undefined ? 'menuitem' : radio ? 'menuitemradio' : 'menuitemcheckbox'}
      aria-checked={checked}
      className={classes('menu-item', danger && 'menu-danger')}
      tabIndex={-1}
      disabled={disabled}
      data-tip={tip}
      onClick={choose}
    >
      {checked !== undefined && (
        <span className="menu-tick">{checked && <Icon name="check" size={16} />}</span>
      )}
      {icon && <Icon name={icon} size={16} />}
      <span>
        {children}
        {hint && <span className="menu-hint">{hint}</span>}
      </span>
      {aside && <span className="menu-aside">{aside}</span>}
    </button>
  )
}

/** Names the entries under it. */
export const MenuLabel = ({ children }: { readonly children: ReactNode }) => (
  <div className="menu-label">{children}</div>
)

export const MenuLine = () => <hr className="menu-line" />

/** Without those of a menu opened from one of them. */
const entriesOf = (menu: HTMLElement): HTMLElement[] =>
  [...menu.querySelectorAll<HTMLElement>('.menu-item:enabled')].filter(
    entry => entry.closest('[role="menu"]') === menu,
  )

const entryForKey = (press: KeyboardEvent, all: HTMLElement[], here: number): HTMLElement | undefined => {
  switch (press.key) {
    case 'ArrowDown':
      return all[(here + 1) % all.length]
    case 'ArrowUp':
      return all.at(here < 0 ? -1 : here - 1)
    case 'Home':
      return all[0]
    case 'End':
      return all.at(-1)
    default:
      return undefined
  }
}

/** Letters typed this soon after each other, in milliseconds, search for a word together. */
const SAME_WORD = 600

/** The next entry that begins with what was typed. */
const entryForText = (
  press: KeyboardEvent,
  all: readonly HTMLElement[],
  here: number,
  typed: { text: string; at: number },
): HTMLElement | undefined => {
  if (press.key.length !== 1 || press.key === ' ' || press.ctrlKey || press.metaKey || press.altKey) return
  typed.text = (press.timeStamp - typed.at < SAME_WORD ? typed.text : '') + press.key.toLowerCase()
  typed.at = press.timeStamp
  const from = typed.text.length === 1 ? here + 1 : Math.max(here, 0)
  return [...all.slice(from), ...all.slice(0, from)].find(entry =>
    entry.textContent.trim().toLowerCase().startsWith(typed.text),
  )
}

/** The entry under the pointer has the focus, so that only one entry is ever lit. */
const followPointer = (move: PointerEvent): void => {
  const entry = move.target instanceof Element ? move.target.closest<HTMLElement>('.menu-item:enabled') : null
  if (entry !== document.activeElement) entry?.focus({ preventScroll: true })
}

const putLightOut = ({ currentTarget: menu }: PointerEvent<HTMLElement>): void => {
  if (document.activeElement?.matches('.menu-item')) menu.focus({ preventScroll: true })
}

/** When a click replaced the entry that had the focus, the keys must still reach the menu. */
const keepFocus = ({ currentTarget: menu }: MouseEvent<HTMLElement>): void =>
  void requestAnimationFrame(() => {
    if (!isFocusLost()) return
    const start = menu.querySelector<HTMLElement>('[data-autofocus]') ?? menu
    start.focus()
  })
