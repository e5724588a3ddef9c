import type { ReactNode } from 'react'
import type { IconName } from '../../ui/signs/Icon'
import { Icon } from '../../ui/signs/Icon'
import './ChatRef.css'

type ChatRefProps = {
  readonly icon: IconName
  readonly label: string
  readonly tip: string
  /** A web page that it opens, in place of `onClick`. */
  readonly href?: string
  /** Without it, there is nothing here to open. */
  readonly onClick?: (() => void) | undefined
  /** How it stands. */
  readonly children?: ReactNode
}

/** Something that a message points at, in the middle of its text or under it. */
export const ChatRef = ({ icon, label, tip, href, onClick, children }: ChatRefProps) => {
  const face = (
    <>
      <Icon name={icon} size={12} />
      <span className="clip">{label}</span>
      {children}
    </>
  )
  if (href)
    return (
      <a className="chat-ref" href={href} target="_blank" rel="noreferrer" data-tip={tip}>
        {face}
      </a>
    )
  return onClick ? (
    <button type="button" className="chat-ref" data-tip={tip} onClick={onClick}>
      {face}
    </button>
  ) : (
    <span className="chat-ref" data-tip={tip}>
      {face}
    </span>
  )
}
