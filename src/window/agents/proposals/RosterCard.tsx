/*
 * Draws a roster proposal from the shared frame, heading and summary, followed by the checklist of
 * members. A plan turns it into a kickoff: its preview goes into the list as children and so
 * stands between the members and the answers. What came of the proposal is read from its own
 * fields, while the picking and answering happen in `SuggestionList`.
 */
import type { Proposal, SprintPlan } from '../../../shared/agents/proposals'
import { useTerm } from '../../app/view'
import { openBoard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { planFigures } from './planFigures'
import { type OnProposal, ProposalFrame, ProposalHead } from './ProposalFrame'
import { ProposalTldr } from './ProposalTldr'
import { SuggestionList } from './SuggestionList'
import { furtherReason } from './tldr'

/** A recommended team in the chat, or a kickoff: a team with its first sprint. Once decided, it shows the outcome. */
export const RosterCard = ({ proposal, act }: OnProposal) => {
  // In lower case because it stands in the middle of a sentence, both in the title and in the
  // preview.
  const sprint = useTerm()('sprint').toLowerCase()
  const { status, plan, members, createdIds, supersededBy } = proposal
  const reason = furtherReason(proposal)
  const title = plan ? `Kickoff: team and first ${sprint}` : 'Recommended team'
  // Counts `createdIds` and not `members`: with three proposed and two ids the chip says "Added
  // 2". In other cases it is undefined, and `ProposalHead` falls back to the words for the status.
  const added = status === 'approved' && createdIds ? `Added ${createdIds.length}` : undefined
  // The rows animate just while the proposal waits, so a decided card that is drawn again doesn't
  // bring them in anew.
  return (
    <ProposalFrame {...{ title, status }}>
      <ProposalHead {...{ title, status }} words={added} />
      <ProposalTldr proposal={proposal} />
      {status === 'superseded' && (
        <p className="muted">
          {supersededBy ? 'Replaced by the card below.' : 'They have joined the team already.'}
        </p>
      )}
      {reason && <p className="proposal-reasoning">{visibleText(reason)}</p>}
      <SuggestionList {...{ members, proposal, act }} animated={status === 'proposed'}>
        {plan && <PlanPreview {...{ proposal, plan, sprint }} />}
      </SuggestionList>
    </ProposalFrame>
  )
}

type PlanPreviewProps = {
  readonly proposal: Proposal
  readonly plan: SprintPlan
  /** The view's word for one. */
  readonly sprint: string
}

/**
 * The link to the board needs the approval and the sprint's id, because the id can arrive later
 * than the approval. The planned cards are keyed by position, as no id of theirs is used here.
 */
const PlanPreview = ({ proposal: { status, sprintId }, plan, sprint }: PlanPreviewProps) => (
  <div className="proposal-part">
    <p>
      <span className="proposal-name">
        First {sprint}: {visibleText(plan.goal)}
      </span>
      <span className="muted num"> · {planFigures(plan)}</span>
    </p>
    <ol className="proposal-cards">
      {plan.cards.map(({ title, assignee, doneWhen }, at) => (
        <li key={at} data-tip={doneWhen}>
          {visibleText(title)} {assignee && <span className="muted">· {assignee}</span>}
        </li>
      ))}
    </ol>
    {status === 'approved' && sprintId && (
      <p>
        <Button kind="link" onClick={() => openBoard({ sprintId })}>
          Open it on the board
        </Button>
      </p>
    )}
  </div>
)
