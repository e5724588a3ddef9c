import type { ReactNode } from 'react'
import type { IconName } from './signs/Icon'
import { Icon } from './signs/Icon'
import './Empty.css'

type EmptyProps = {
  readonly icon?: IconName
  readonly title: string
  /** What will appear here, or a button that begins it. */
  readonly children?: ReactNode
}

/** Says plainly that there is nothing here yet. */
export const Empty = ({ icon, title, children }: EmptyProps) => (
  <div className="empty">
    {icon && <Icon name={icon} size={20} />}
    <h3>{title}</h3>
    {children}
  </div>
)
