/*
 * Draws one running card with its agent, run time, current step and sprint goal. It has two
 * separate targets: the agent's link leads to the chat, the title and step open the card on the
 * board. Only the second carries data-item, so the arrow keys of the page stop once per card.
 */
import type { CSSProperties } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { TrayRow } from '../../../shared/tasks/trayRows'
import { roleOf } from '../../../shared/agents/roleOf'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Dot } from '../../ui/signs/Dot'
import { Spinner } from '../../ui/signs/Spinner'
import { useNow } from '../../ui/useNow'
import { AgentLink } from '../AgentLink'
import { useAgentColor } from '../Avatar'
import { elapsed } from './agentsPage'

type LiveCardProps = {
  /**
   * Its agent may be missing; the link and the colour are then left out, and the rest still shows.
   */
  readonly row: TrayRow
  /** Of the card's sprint. */
  readonly goal: string | undefined
  /** What the view calls a sprint. */
  readonly word: string
  readonly onOpenAgent: (id: string) => void
}

/** A card that an agent works on just now. */
export const LiveCard = ({ row: { card, agent, line }, goal, word, onOpenAgent }: LiveCardProps) => {
  // A hook has to run on every render, so it can't be skipped when there is no agent. NOBODY fills
  // in, and the colour it yields is never applied.
  const color = useAgentColor(agent ?? NOBODY)
  const title = visibleText(card.title)
  const step = visibleText(line)
  // The cast is needed because CSSProperties doesn't know custom properties such as --agent.
  return (
    <li className="live-card card" style={agent && ({ '--agent': color } as CSSProperties)}>
      <header>
        {agent && <AgentLink agent={agent} size={26} line={roleOf(agent)} onOpen={onOpenAgent} />}
        {card.startedAt !== undefined && <RunClock since={card.startedAt} />}
      </header>
      <button
        type="button"
        className="live-card-work"
        data-item
        data-tip={`${title}\n${step}`}
        onClick={() => openCard(card.id)}
      >
        <span className="live-card-title">{title}</span>
        <span className="live-card-step muted">
          <Spinner />
          <span className="clip">{step}</span>
        </span>
      </button>
      {goal && (
        <p className="clip muted small" data-tip={`${word}: ${visibleText(goal)}`}>
          {visibleText(goal)}
        </p>
      )}
    </li>
  )
}

/**
 * The name is the one field that Portrayed requires.
 */
const NOBODY = { name: '' }

/** How long it has run. Only the clock is drawn anew each second. */
const RunClock = ({ since }: { readonly since: Timestamp }) => (
  <span className="live-card-clock push small num" data-tip="Running for">
    <Dot tone="busy" />
    {elapsed(useNow(1000) - since)}
  </span>
)
