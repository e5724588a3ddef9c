/*
 * Shows the suggested specialists from one of two sources: the finished proposal or, until that
 * exists, the draft that the lead carries. With neither, nothing is drawn.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Proposal } from '../../../shared/agents/proposals'
import { Status } from '../../ui/signs/Dot'
import type { OnProposal } from './ProposalFrame'
import { SuggestionList } from './SuggestionList'

type RecommendationsProps = Pick<OnProposal, 'act'> & {
  readonly lead: AgentInfo
  readonly proposal: Proposal | undefined
}

/** The specialists that the lead suggests, under the sidebar's team. Their names come in while it writes them. */
export const Recommendations = ({ lead, proposal, act }: RecommendationsProps) => {
  // The proposal wins over the draft. An empty draft still counts as present, so the section
  // appears with placeholders before the first name has come.
  const members = proposal?.members ?? lead.recommending?.draft
  // Also reaches the list, which then shows its checkboxes locked.
  const loading = !proposal
  return (
    members && (
      <section className="recommendations" aria-label="Suggested specialists" aria-busy={loading}>
        <header className="sidebar-label">
          <h2 data-tip={proposal?.reasoning}>Suggested</h2>
          {loading && (
            <output>
              <Status tone="busy">Exploring the project…</Status>
            </output>
          )}
        </header>
        <SuggestionList {...{ members, proposal, loading, act }} />
      </section>
    )
  )
}
