/** What the cards of all kinds of proposal share. */
import type { ReactNode } from 'react'
import type { Proposal } from '../../../shared/agents/proposals'
import type { OfficeAction } from '../../../shared/channels/actions'
import { Chip, type Tone } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { keepFocusIn } from '../../ui/overlays/lostFocus'
import './proposals.css'

/**
 * `act` is the one way out for what the person decides; the cards don't change the proposal
 * themselves.
 */
export type OnProposal = { readonly proposal: Proposal; readonly act: (action: OfficeAction) => void }

/**
 * Keyed by each status, so a new one doesn't compile until it has its words. Declined and
 * superseded proposals have no `tone`, and the chip then gets undefined.
 */
export const STATUS_LOOK: Readonly<
  Record<Proposal['status'], { readonly words: string; readonly tone?: Tone }>
> = {
  proposed: { words: 'Needs approval', tone: 'warn' },
  approved: { words: 'Added', tone: 'ok' },
  declined: { words: 'Declined' },
  superseded: { words: 'Replaced' },
}

type Framed = { readonly title: string; readonly status: Proposal['status']; readonly children?: ReactNode }

/**
 * The `tabIndex` of -1 lets code put the focus on the section without making it a stop for the Tab
 * key. The label names the section even where no heading is drawn, as in the folded card.
 */
export const ProposalFrame = ({ title, status, children }: Framed) => (
  <section
    ref={keepFocusIn}
    className={classes('card', 'proposal', status === 'proposed' && 'proposal-waits')}
    aria-label={title}
    tabIndex={-1}
    data-unfolds
  >
    {children}
  </section>
)

/** An open card's heading and status. Its children stand at the far end. */
export const ProposalHead = ({
  title,
  status,
  words = STATUS_LOOK[status].words,
  children,
}: Framed & { readonly words?: string | undefined }) => (
  <header className="proposal-head">
    <h3>{title}</h3>
    <Chip tone={STATUS_LOOK[status].tone} data-tip={words}>
      {words}
    </Chip>
    {children && <span className="push">{children}</span>}
  </header>
)
