/*
 * Renders one paragraph of figures about an agent. The numbers come from teamHistory, memoised on
 * the agent id and the board. Both counts stand in the line whenever it shows, while pass rate and
 * average cost drop out when undefined.
 */
import { useMemo } from 'react'
import { teamHistory } from '../../../shared/agents/teamHistory'
import { shortDollars, spentWords } from '../../../shared/basics/dollars'
import type { OfficeState } from '../../app/state/officeState'
import { useTerm } from '../../app/view'
import './sprints.css'

type TeamHistoryProps = { readonly agentId: string; readonly office: OfficeState }

/** An agent's record of sprints and cards, in a line. */
export const TeamHistory = ({ agentId, office: { board } }: TeamHistoryProps) => {
  const term = useTerm()
  const { sprints, cardsDone, passRate, avgCost, unpriced } = useMemo(
    () => teamHistory(agentId, board),
    [agentId, board],
  )
  // One non-zero count is enough, so an agent with 0 sprints and 1 finished card still gets the
  // line, with the 0 in it.
  if (!sprints && !cardsDone) return null
  return (
    <p className="team-history num">
      <Figure of={term(sprints === 1 ? 'sprint' : 'sprints').toLowerCase()}>{sprints}</Figure>
      <Figure of={cardsDone === 1 ? 'card done' : 'cards done'}>{cardsDone}</Figure>
      {passRate !== undefined && <Figure of="passed review">{`${Math.round(passRate * 100)}%`}</Figure>}
      {avgCost !== undefined && <Figure of="a card">{spentWords(avgCost, unpriced, shortDollars)}</Figure>}
    </p>
  )
}

const Figure = ({ of, children }: { readonly of: string; readonly children: string | number }) => (
  <span>
    <b>{children}</b> {of}
  </span>
)
