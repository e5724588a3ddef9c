import { firstLetter } from '../ui/firstLetter'
import { projectColor } from './projectColor'
import './ProjectBadge.css'

type ProjectBadgeProps = {
  readonly name: string
  /** In pixels. */
  readonly size?: number
}

/** A project's letter on its colour. The name stands beside it, so screen readers pass over it. */
export const ProjectBadge = ({ name, size = 16 }: ProjectBadgeProps) => (
  <span
    className="project-badge"
    style={{ width: size, height: size, fontSize: size * 0.62, background: projectColor(name) }}
    aria-hidden="true"
  >
    {firstLetter(name.trim())}
  </span>
)
