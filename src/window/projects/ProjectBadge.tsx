import { firstLetter } from '../ui/signs/firstLetter'
import { projectColor } from './projectColor'
import './ProjectBadge.css'

type ProjectBadgeProps = {
  readonly name: string
  /** In pixels. */
  readonly size?: number
}

/** Up to this size the letter fills the badge. */
const SMALL = 20

/** A project's letter on its colour. The name stands beside it, so screen readers pass over it. */
export const ProjectBadge = ({ name, size = 16 }: ProjectBadgeProps) => (
  <span
    className="project-badge"
    style={{
      width: size,
      height: size,
      background: projectColor(name),
      ...(size > SMALL ? { fontSize: size * 0.32 + 4, borderRadius: size / 4 } : { fontSize: size * 0.62 }),
    }}
    aria-hidden="true"
  >
    {firstLetter(name.trim())}
  </span>
)
