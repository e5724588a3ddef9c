/*
 * Draws a proposal that carries an autopilot part, and sends the user's decision on it. A
 * changedCardId picks between two bodies: the changes to later cards, or a whole plan with its
 * entries and costs. Both share one footer, which is there only while the proposal is still open,
 * and both of its buttons send the same kind of action with approve true or false. Titles and
 * reasons pass through visibleText before they are shown.
 */
import type { AutopilotReplan, Proposal } from '../../shared/agents/proposals'
import { plural, quoted } from '../../shared/basics/words'
import type { OfficeAction } from '../../shared/channels/actions'
import type { PlanEntry } from '../../shared/planning/autopilot'
import { afterTitles, entryReason, money, plannedTitle } from '../../shared/planning/runWords'
import { agentName } from '../agents/agentName'
import type { OfficeState } from '../app/state/officeState'
import { useTerm } from '../app/view'
import { Markdown } from '../markdown/Markdown'
import { visibleText } from '../markdown/visibleText'
import { Button } from '../ui/buttons/Button'
import { Chip } from '../ui/signs/Chip'
import './AutopilotPlan.css'

type AutopilotPlanProps = {
  readonly proposal: Proposal
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** In the lead's chat: how the cards would change after one took a new approach, or a whole plan of earlier days. */
export const AutopilotPlan = ({ proposal: { id, status, autopilot }, office, act }: AutopilotPlanProps) => {
  // The hook must run before the early return below, as React needs the same hooks on each render.
  // The plural is made by adding an s to the view's word for a card.
  const cards = `${useTerm()('card')}s`
  if (!autopilot) return null
  const { changedCardId } = autopilot
  // The answer names the proposal by its id, not by its card, so both bodies can use it.
  const decide = (approve: boolean): void => act({ type: 'proposal_decision', proposalId: id, approve })
  return (
    <section className="proposed-run">
      {changedCardId ? (
        <Changes {...autopilot} {...{ changedCardId, office }} />
      ) : (
        <WholePlan {...autopilot} {...{ status, office }} />
      )}
      {status === 'proposed' && (
        <footer>
          <Button kind="primary" onClick={() => decide(true)}>
            {changedCardId ? `Update the ${cards}` : 'Approve and start'}
          </Button>
          <Button onClick={() => decide(false)}>{changedCardId ? `Skip those ${cards}` : 'Decline'}</Button>
        </footer>
      )}
    </section>
  )
}

/**
 * The autopilot part of a proposal is spread into the bodies as props, with the office added for
 * titles and names.
 */
type Shown = AutopilotReplan & { readonly office: OfficeState }

/**
 * Here changedCardId is required, which the check in AutopilotPlan guarantees. Missing changes
 * count as an empty list. Within a change, brief and doneWhen are each drawn only when they hold
 * text.
 */
const Changes = ({ changedCardId, changes = [], office }: Shown & { readonly changedCardId: string }) => {
  const term = useTerm()
  return (
    <>
      <h3>{quoted(visibleText(plannedTitle(changedCardId, office.board)))} changed approach</h3>
      <p className="muted">
        {term('theLead')} suggests updating the {term('card')}s that come after it.
      </p>
      <ul>
        {changes.map(({ cardId, why, brief, doneWhen }) => (
          <li key={cardId}>
            <h4>{visibleText(plannedTitle(cardId, office.board))}</h4>
            <p className="muted">{visibleText(why)}</p>
            {brief && <Markdown text={brief} />}
            {doneWhen && (
              <>
                <p className="muted small">Done when</p>
                <Markdown text={doneWhen} />
              </>
            )}
          </li>
        ))}
      </ul>
    </>
  )
}

/**
 * It has no entry for 'proposed': WholePlan reads it only after ruling that status out.
 */
const DECIDED = { approved: 'Approved', superseded: 'Replaced', declined: 'Declined' } as const

/**
 * Once decided, the plan stays readable with a chip for the outcome, green-toned 'ok' for an
 * approval only. The estimate is always drawn; the budget part needs a budgetUsd, and unlimited
 * usage replaces the amount with a note.
 */
const WholePlan = ({ entries, totalUsd, budgetUsd, status, office }: Shown & Pick<Proposal, 'status'>) => {
  // Any tag but 'auto' counts as needing the user. Of 5 entries with 4 automatic, the line ends "1
  // needs you"; with 3 automatic it ends "2 need you", and with all 5 that sentence is dropped.
  const automatic = entries.filter(({ tag }) => tag === 'auto').length
  const others = entries.length - automatic
  return (
    <>
      <h3>
        Autopilot plan{' '}
        {status !== 'proposed' && (
          <Chip tone={status === 'approved' ? 'ok' : undefined}>{DECIDED[status]}</Chip>
        )}
      </h3>
      <p className="muted">
        {plural(automatic)} will run by themselves, in this order.{' '}
        {others > 0 && `${others} ${others === 1 ? 'needs' : 'need'} you, and will wait for you.`}
      </p>
      <ol>
        {entries.map(entry => (
          <Entry key={entry.cardId} {...{ entry, office }} />
        ))}
      </ol>
      <p className="proposed-run-line num">
        <span>Estimated ~{money(totalUsd)}</span>
        {budgetUsd !== undefined && (
          <span>
            {office.unlimitedUsage ? 'No cap: unlimited usage is on' : `Budget cap ${money(budgetUsd)}`}
          </span>
        )}
      </p>
    </>
  )
}

/**
 * The tag sets the chip by the same test that WholePlan counts with. A card without an agent reads
 * "No one yet", and one without an estimate shows no amount.
 */
const Entry = ({
  entry,
  office: { board, agents },
}: { readonly entry: PlanEntry } & Pick<Shown, 'office'>) => {
  const { cardId, tag, agentId, estimateUsd } = entry
  const why = entryReason(entry)
  // An entry that comes after no other card gives an empty string here, and its "After" line is
  // left out.
  const after = afterTitles(entry, board).join(', ')
  return (
    <li>
      <p className="proposed-run-line">
        <span className="clip">{visibleText(plannedTitle(cardId, board))}</span>
        {tag === 'auto' ? <Chip>Auto</Chip> : <Chip tone="warn">Needs you</Chip>}
        <span className="muted push">{agentId ? agentName(agents, agentId) : 'No one yet'}</span>
        {estimateUsd !== undefined && <span className="muted num">~{money(estimateUsd)}</span>}
      </p>
      {why && <p className="muted small">{visibleText(why)}</p>}
      {after && <p className="muted small">After: {visibleText(after)}</p>}
    </li>
  )
}
