import type { ReactNode } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { Avatar } from '../../agents/Avatar'
import './cards.css'

type OfferHeadProps = {
  readonly lead: AgentInfo | undefined
  readonly title: string
  readonly sentence: string
  /** The answers. */
  readonly children: ReactNode
}

/** The top of what the manager proposes, laid out like the needs that it stands among. */
export const OfferHead = ({ lead, title, sentence, children }: OfferHeadProps) => (
  <header className="offer-head">
    {lead && <Avatar agent={lead} />}
    <div>
      <h3 className="clip">{title}</h3>
      <p className="muted">{sentence}</p>
    </div>
    <div className="offer-buttons">{children}</div>
  </header>
)
