import type { ReactNode } from 'react'
import { Icon } from './signs/Icon'
import './WebLink.css'

type WebLinkProps = {
  readonly url: string
  readonly children: ReactNode
  /** The address, unless given. */
  readonly tip?: string
}

/** Opens in the person's browser. What comes from others may be no address of the web's, and then is no link. */
export const WebLink = ({ url, children, tip = url }: WebLinkProps) =>
  /^https?:\/\//i.test(url) ? (
    <a className="link web-link" href={url} target="_blank" rel="noreferrer" data-tip={tip}>
      {children}
      <Icon name="arrow-out" size={12} />
    </a>
  ) : (
    children
  )
