import type { ReactNode } from 'react'
import type { IconName } from './signs/Icon'
import { Icon } from './signs/Icon'
import './Banner.css'

type BannerTone = 'note' | 'info' | 'warn' | 'danger'

type BannerProps = {
  readonly tone?: BannerTone
  /** A sentence or two. */
  readonly children: ReactNode
  readonly actions?: ReactNode
}

const ICON: Readonly<Record<BannerTone, IconName>> = {
  note: 'info',
  info: 'info',
  warn: 'warning',
  danger: 'error',
}

/** Something to know about the page it stands on, for as long as it holds. */
export const Banner = ({ tone = 'note', children, actions }: BannerProps) => (
  <div className={`banner banner-${tone}`} role={tone === 'danger' ? 'alert' : undefined}>
    <Icon name={ICON[tone]} size={16} />
    <p>{children}</p>
    {actions}
  </div>
)
