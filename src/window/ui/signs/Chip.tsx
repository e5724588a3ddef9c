import type { ComponentProps } from 'react'
import { classes } from '../classes'
import type { DotTone } from './Dot'
import { Dot } from './Dot'
import type { IconName } from './Icon'
import { Icon } from './Icon'
import { Spinner } from './Spinner'
import './Chip.css'

/** Colour that means something. The words beside it say the same. */
export type Tone = 'accent' | 'ok' | 'warn' | 'danger' | 'info' | 'merged'

type ChipProps = ComponentProps<'button'> & {
  readonly 'data-tip'?: string
  readonly tone?: Tone
  readonly icon?: IconName
  /** Before the words, which say the same. */
  readonly dot?: DotTone
  readonly busy?: boolean
  /** A word beside a name. */
  readonly small?: boolean
  /** Only its words, without a ground, where many stand together. */
  readonly plain?: boolean
}

/** One fact about a thing, in a word or two. With `onClick` it is a button. */
export const Chip = ({
  tone,
  icon,
  dot,
  busy = false,
  small = false,
  plain = false,
  className,
  children,
  ...rest
}: ChipProps) => {
  const look = classes(
    'chip',
    tone && `chip-${tone}`,
    small && 'chip-small',
    plain && 'chip-plain',
    className,
  )
  const face = (
    <>
      {busy ? <Spinner /> : icon && <Icon name={icon} size={12} />}
      {dot && <Dot tone={dot} />}
      <span className="clip">{children}</span>
    </>
  )
  return rest.onClick ? (
    <button type="button" {...rest} className={look}>
      {face}
    </button>
  ) : (
    <span className={look} data-tip={rest['data-tip']}>
      {face}
    </span>
  )
}
