/*
 * Draws one titled group of cards that aren't running and, below them, chips for agents without a
 * card. The section lays its own state over each row's, so the group decides how its rows look. A
 * row cleans the card's title and line once and uses both for its labels and its tooltip; a click
 * opens the card by id.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { TrayRow, TrayState } from '../../../shared/tasks/trayRows'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { Count } from '../../ui/signs/Count'
import { Avatar } from '../Avatar'
import { AgentChips } from './IdleAgent'

type RowSectionProps = {
  readonly title: string
  /**
   * Wins over the `state` in each row, because a group can mix them: the `waiting` rows of
   * `agentsPage` also include some whose own state is `stopped`.
   */
  readonly state: TrayState
  readonly rows: readonly TrayRow[]
  /** Those who stand so without a card. */
  readonly agents?: readonly AgentInfo[]
  /**
   * Without it no chips are drawn, though `agents` still count in the heading.
   */
  readonly onOpenAgent?: (id: string) => void
}

/** The cards that don't run, for one reason. Without any it isn't there. */
export const RowSection = ({ title, state, rows, agents = [], onOpenAgent }: RowSectionProps) =>
  rows.length + agents.length > 0 && (
    <section aria-label={title}>
      <h2>
        {title} <Count>{rows.length + agents.length}</Count>
      </h2>
      {rows.length > 0 && (
        <ul className="agents-rows">
          {rows.map(row => (
            <li key={row.card.id}>
              <Row {...row} state={state} />
            </li>
          ))}
        </ul>
      )}
      {onOpenAgent && <AgentChips agents={agents} onOpen={onOpenAgent} />}
    </section>
  )

/**
 * Without an agent a placeholder takes the avatar's place, and the name drops out of both the row
 * and the tooltip, which skips empty parts.
 */
const Row = ({ card, agent, state, line, paused }: TrayRow) => {
  const title = visibleText(card.title)
  const why = visibleText(line)
  return (
    <button
      type="button"
      className={classes('agents-row card', `agents-${state}`, paused && 'agents-paused')}
      data-item
      data-tip={[title, why, agent?.name].filter(Boolean).join('\n')}
      onClick={() => openCard(card.id)}
    >
      {agent ? <Avatar agent={agent} size={26} /> : <span className="agents-nobody" />}
      <span className="agents-row-text">
        <span className="agents-row-title clip">{title}</span>
        <span className="clip muted small">{why}</span>
      </span>
      {agent && <span className="agents-row-name clip muted">{agent.name}</span>}
    </button>
  )
}
