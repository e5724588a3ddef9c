import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { classes } from '../classes'
import type { IconName } from '../signs/Icon'
import { Icon } from '../signs/Icon'
import { Spinner } from '../signs/Spinner'
import './Button.css'

/**
 * - primary: the one main action of a page, card or dialog
 * - soft: the first answer where many rows of answers stand under each other
 * - secondary: the other real choices beside it
 * - quiet: tools in a bar, ways out, anything used rarely
 * - danger: throws work away or refuses an agent
 * - link, quiet-link: words in a sentence or at the end of a heading
 */
export type ButtonKind = 'primary' | 'soft' | 'secondary' | 'quiet' | 'danger' | 'link' | 'quiet-link'

/** Words, or an icon that people know by its picture; then `label` says it in words. */
type Face =
  | { readonly children: ReactNode; readonly icon?: IconName; readonly label?: string }
  | { readonly children?: undefined; readonly icon: IconName; readonly label: string }

export type ButtonProps = Omit<ComponentProps<'button'>, 'children' | 'title'> &
  Face & {
    /** "secondary" with words, "quiet" with an icon alone. */
    readonly kind?: ButtonKind
    readonly size?: 'small' | 'large'
    /** Says what it does ("Saving…") and can't be pressed again, but keeps its place and the focus. */
    readonly busy?: boolean
    /** The tooltip. An icon alone shows its label. */
    readonly tip?: string
  }

export const Button = ({
  children,
  icon,
  label,
  kind = children === undefined ? 'quiet' : 'secondary',
  size,
  busy = false,
  tip = children === undefined ? label : undefined,
  className,
  onClick,
  ...rest
}: ButtonProps) => (
  <button
    type="button"
    {...rest}
    className={classes(
      kind.endsWith('link') ? 'link' : 'button',
      `button-${kind}`,
      size && `button-${size}`,
      children === undefined && 'button-icon',
      className,
    )}
    aria-label={label}
    aria-busy={busy || undefined}
    aria-disabled={busy || undefined}
    data-tip={tip}
    onClick={busy ? refuse : onClick}
  >
    {busy ? <Spinner /> : icon && <Icon name={icon} size={size === 'small' ? 14 : 16} />}
    {children}
  </button>
)

/** Also keeps a busy submit button from submitting its form. */
const refuse = (click: MouseEvent): void => click.preventDefault()
