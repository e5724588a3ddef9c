/*
 * Draws the two lines that `proposalTldr` works out, and supplies what that function can't know by
 * itself: the titles of cards on the board and the view's word for a card.
 */
import { useContext } from 'react'
import type { Proposal } from '../../../shared/agents/proposals'
import { OfficeContext } from '../../app/officeContext'
import { useTerm } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { proposalTldr } from './tldr'
import './proposals.css'

export const ProposalTldr = ({ proposal }: { readonly proposal: Proposal }) => {
  const { office } = useContext(OfficeContext)
  // Without an office, or when the board no longer has the card, its id stands in for the title.
  const { problem, solution } = proposalTldr(
    proposal,
    id => office?.board.find(card => card.id === id)?.title ?? id,
    useTerm()('card'),
  )
  return (
    <dl className="proposal-tldr" aria-label="TL;DR">
      <dt>Problem</dt>
      <dd>{visibleText(problem)}</dd>
      <dt>Solution</dt>
      <dd>{visibleText(solution)}</dd>
    </dl>
  )
}
