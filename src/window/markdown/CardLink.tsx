import { useContext } from 'react'
import { OfficeContext } from '../app/officeContext'
import { standingsOf } from '../app/state/standings'
import { openCard } from '../board/cardOpen'
import { cardFacts } from './cardFacts'
import './CardLink.css'

type CardLinkProps = {
  readonly cardId: string
  /** The dot alone: the text around it names the card. */
  readonly compact?: boolean
}

/** A card in the middle of a text: how it stands and its title. A click opens it over the page. */
export const CardLink = ({ cardId, compact = false }: CardLinkProps) => {
  const { office, projectId } = useContext(OfficeContext)
  const facts = office && cardFacts(standingsOf(office), cardId)
  if (!facts) return cardId

  const { title, status, standing, tip, isOnBoard } = facts
  return (
    <button
      type="button"
      className="card-link"
      data-card={cardId}
      data-status={status}
      data-tip={tip}
      aria-label={`Open card: ${title} (${standing})`}
      onClick={click => {
        click.stopPropagation()
        if (isOnBoard) openCard(cardId, projectId)
      }}
    >
      <span className="card-link-dot" />
      {!compact && <span className="card-link-title">{title}</span>}
    </button>
  )
}
