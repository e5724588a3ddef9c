import type { CardRef } from '../../shared/planning/autopilot'
import { visibleText } from '../markdown/visibleText'
import './CardName.css'

type CardNameProps = { readonly card: CardRef; readonly onOpenCard: (cardId: string) => void }

/** A card's title, which opens it. */
export const CardName = ({ card: { cardId, title }, onOpenCard }: CardNameProps) => (
  <button
    type="button"
    className="pilot-card-name clip"
    data-tip={visibleText(title)}
    onClick={() => onOpenCard(cardId)}
  >
    {visibleText(title)}
  </button>
)
