import type { ReactNode } from 'react'
import { classes } from '../classes'
import './AvatarShape.css'

type AvatarShapeProps = {
  /** A letter or two, or an icon of about half the size. */
  readonly children: ReactNode
  /** In pixels. */
  readonly size?: number
  /** The ground's colour, as others may have written it. Without one it is a person's avatar: a ring instead of a colour. */
  readonly color?: string
  /** The colour of the letter or icon on it. */
  readonly ink?: string
  /** In pixels; it follows the size when absent. */
  readonly letterSize?: number
  /** At the lower right, such as a `Dot`. */
  readonly mark?: ReactNode
}

/** The round shape of everyone's avatar. The name stands beside it, so screen readers pass over it. */
export const AvatarShape = ({
  children,
  size = 32,
  color,
  ink,
  letterSize = size * 0.42,
  mark,
}: AvatarShapeProps) => (
  <span
    className={classes('avatar', !color && 'avatar-person')}
    style={{ width: size, height: size, backgroundColor: color, color: ink, fontSize: letterSize }}
    aria-hidden="true"
  >
    {children}
    {mark && <span className="avatar-mark">{mark}</span>}
  </span>
)
