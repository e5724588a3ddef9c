/*
 * Draws a card for each handoff that is still open and comes from somebody other than `office.me`;
 * with none, nothing is drawn. The buttons change nothing here: they send an action with the
 * handoff's id, and a card goes when `office.handoffs` no longer has it as open.
 */
import { dotted } from '../../shared/basics/words'
import { Button } from '../ui/buttons/Button'
import { Icon } from '../ui/signs/Icon'
import type { SidebarParts } from './Sidebar'

/** Work that teammates have left for the person. */
export const IncomingHandoffs = ({ office, act, onSelectAgent }: SidebarParts) =>
  office.handoffs
    .filter(({ status, from }) => status === 'open' && from !== office.me)
    .map(({ id, agentId, agentName, from, title, branch, to }) => (
      <article key={id} className="card sidebar-handoff">
        <Icon name="arrow-out" />
        <p>
          <strong>{from}</strong> handed off {agentName}
        </p>
        <Button
          icon="close"
          size="small"
          label="Dismiss"
          onClick={() => act({ type: 'handoff_dismiss', id })}
        />
        <p className="muted small">{dotted(title, branch, to && `for ${to}`)}</p>
        <Button
          kind="soft"
          size="small"
          onClick={() => {
            // The agent is selected in the same click, without waiting for the outcome of the
            // pickup.
            act({ type: 'handoff_pickup', id })
            onSelectAgent(agentId)
          }}
        >
          Pick up
        </Button>
      </article>
    ))
