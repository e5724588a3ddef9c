import { useContext } from 'react'
import { personName } from '../../shared/board/people'
import { findTask } from '../../shared/tasks/taskStates'
import { OfficeContext } from '../app/officeContext'
import { tasksById } from '../app/taskList'
import { openCard } from '../board/cardOpen'
import { cardAgent, cardOwner } from '../board/cardPeople'
import type { LinkableCard } from './cardLinks'
import { cardLinkStatus, linkable, STATUS_TEXT } from './cardLinks'
import { visibleText } from './visibleText'
import './CardLink.css'

type CardLinkProps = {
  readonly cardId: string
  /** The dot alone: the text around it names the card. */
  readonly compact?: boolean
}

/** A card in the middle of a text: how it stands and its title. A click opens it over the page. */
export const CardLink = ({ cardId, compact = false }: CardLinkProps) => {
  const { office, projectId } = useContext(OfficeContext)
  const onBoard = office?.board.find(({ id }) => id === cardId)
  const card: LinkableCard | undefined =
    onBoard ?? (office && linkable([], office.tasks).find(({ id }) => id === cardId))
  if (!office || !card) return cardId

  const status = cardLinkStatus(card, findTask(tasksById(office.tasks), card.taskId))
  const title = visibleText(card.title)
  const whose = [
    holder(card, office.agents),
    STATUS_TEXT[card.column],
    status !== card.column && STATUS_TEXT[status],
  ]
  return (
    <button
      type="button"
      className="card-link"
      data-card={cardId}
      data-status={status}
      data-tip={`${title}\n${whose.filter(Boolean).join(' · ')}`}
      aria-label={`Open card: ${title} (${STATUS_TEXT[status]})`}
      onClick={click => {
        click.stopPropagation()
        if (onBoard) openCard(cardId, projectId)
      }}
    >
      <span className="card-link-dot" />
      {!compact && <span className="card-link-title">{title}</span>}
    </button>
  )
}

/** Who answers for a card, or else does its work. */
const holder = (
  card: LinkableCard,
  agents: readonly { readonly id: string; readonly name: string }[],
): string => {
  const owner = cardOwner(card)
  if (owner) return owner === 'me' ? 'You' : personName(owner)
  const agent = cardAgent(card)
  return agent ? (agents.find(({ id }) => id === agent)?.name ?? agent) : 'Unassigned'
}
