/*
 * Draws a card's title as a button that hands the card's id to onOpenCard.
 */
import { useContext } from 'react'
import { cardsById } from '../../shared/board/cardIndex'
import type { CardRef } from '../../shared/planning/autopilot'
import { OfficeContext } from '../app/officeContext'
import { visibleText } from '../markdown/visibleText'
import './CardName.css'

type CardNameProps = { readonly card: CardRef; readonly onOpenCard: (cardId: string) => void }

/** A card's title, which opens it while it is on the board. */
export const CardName = ({ card: { cardId, title }, onOpenCard }: CardNameProps) => {
  // The board is looked up through context, not props. Without an office there the button stays
  // enabled; with one, a card that has left the board keeps its title but can't be opened.
  const { office } = useContext(OfficeContext)
  return (
    <button
      type="button"
      className="pilot-card-name clip"
      data-tip={visibleText(title)}
      disabled={office && !cardsById(office.board).get(cardId)}
      onClick={() => onOpenCard(cardId)}
    >
      {visibleText(title)}
    </button>
  )
}
