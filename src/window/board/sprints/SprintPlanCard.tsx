/*
 * Shows a planned sprint in the chat, with its status, a summary, its first cards and the next
 * step. SprintPlanCard finds the sprint by id in the office context, then picks its cards and
 * status according to the view. summaryOf turns those cards into one line and PlannedCard draws
 * each row. In the simple view a plan still in planning leads to “Needs you”, while the other view
 * can start the sprint right here.
 */
import { useContext } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { sum } from '../../../shared/basics/lists'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { cardsOf as boardCards } from '../../../shared/board/cardIndex'
import { isPerson, personName } from '../../../shared/board/people'
import { withoutMarks } from '../../../shared/documents/withoutMarks'
import { goalStatus, sideBySideMinutes } from '../../../shared/focused/plan'
import { roughDollars, roughTime } from '../../../shared/focused/roughly'
import { setAsideByRun } from '../../../shared/planning/run/skipped'
import type { Sprint } from '../../../shared/planning/sprints'
import { cardsOf } from '../../../shared/planning/sprints'
import { raise } from '../../app/appEvents'
import { OfficeContext } from '../../app/officeContext'
import { useTerm, useView } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { AssigneeBadge } from '../AssigneeBadge'
import { openBoard, openCard } from '../cardOpen'
import { money } from '../sprintFormats'
import { SIMPLE_STATUS, SPRINT_STATUS, SPRINT_TONE } from './sprintStatus'
import './sprints.css'

/** How many cards are listed before the rest is only counted. */
const LISTED = 8

/** In the lead's chat: a sprint that it planned, as it stands now. */
export const SprintPlanCard = ({ sprintId }: { readonly sprintId: string }) => {
  const { office, act } = useContext(OfficeContext)
  const view = useView()
  const term = useTerm()
  // Looked up at each render, so an old message shows the sprint's present state. If the sprint is
  // gone, the message shows nothing.
  const sprint = office?.sprints.find(({ id }) => id === sprintId)
  if (!office || !act || !sprint) return null

  const { status, goal } = sprint
  // This one switch decides the label, the source of the cards, how the status is worked out, its
  // wording and the footer, which therefore have to change together.
  const focused = view === 'simple'
  const label = focused ? 'Plan' : 'Sprint plan'
  // A goal has the jobs that were planned for it, but for those that were put off. Others may have joined it since.
  const cards = focused
    ? boardCards(sprint.cardIds, office.board).filter(isPlanned)
    : cardsOf(sprint, office.board)
  // In the simple view the status comes from the goal's cards and the office too, not just the
  // sprint's own field. When there is none, the chip is left out and so is the start button.
  const stands = focused ? goalStatus(sprint, cards, office) : status
  // With 11 cards, the list shows 8 and then “and 3 more”. The summary above it still covers all
  // 11.
  return (
    <section className="card sprint-plan" aria-label={label}>
      <header>
        <span className="muted small">{label}</span>
        {stands && (
          <Chip tone={SPRINT_TONE[stands]}>{(focused ? SIMPLE_STATUS : SPRINT_STATUS)[stands]}</Chip>
        )}
      </header>
      <div>
        <h3>{visibleText(withoutMarks(goal))}</h3>
        <p className="muted">{summaryOf(sprint, cards, focused, term('card'))}</p>
      </div>
      {cards.length > 0 && (
        <ol>
          {cards.slice(0, LISTED).map(card => (
            <PlannedCard key={card.id} card={card} agents={office.agents} />
          ))}
          {cards.length > LISTED && (
            <li className="sprint-plan-more muted">{`and ${cards.length - LISTED} more`}</li>
          )}
        </ol>
      )}
      <footer>
        {focused && stands === 'planning' ? (
          <>
            <span className="muted">Part of your manager's plan</span>
            <Button onClick={() => raise('app:open-home')}>See it in Needs you</Button>
          </>
        ) : (
          <>
            <Button onClick={() => openBoard({ sprintId })}>
              {focused ? 'See it on the board' : 'Review on the board'}
            </Button>
            {stands === 'planning' && (
              <Button kind="primary" onClick={() => act({ type: 'sprint_start', id: sprintId })}>
                {term('startSprint')}
              </Button>
            )}
          </>
        )}
      </footer>
    </section>
  )
}

/**
 * Backlog is where jobs that were put off end up, so those are dropped. A card that the run itself
 * set aside is in the plan all the same, or it would vanish from the list and the totals.
 */
const isPlanned = (card: BoardCard): boolean => card.column !== 'backlog' || setAsideByRun(card)

/** An owner reads the same time here as on their home. */
const summaryOf = (
  { budgetUsd }: Sprint,
  cards: readonly BoardCard[],
  focused: boolean,
  word: string,
): string => {
  // Cards without an estimate drop out here, so the cost and the time cover only the rest, while
  // the count in the summary includes every card.
  const estimates = cards.flatMap(({ estimate }) => estimate ?? [])
  // An estimate may lack its cost; that counts as 0 instead of turning the sum into NaN.
  const usd = sum(estimates.map(({ usd = 0 }) => usd))
  // The simple view allows for jobs that run side by side. The other adds up the work: 30 and 20
  // minutes make 50.
  const minutes = focused ? sideBySideMinutes(estimates) : sum(estimates.map(({ minutes = 0 }) => minutes))
  // A sum of 0 stays 0 here and is filtered out below, so three cards with no estimates give just
  // “3 cards.” and not a cost of nothing.
  const size = [plural(cards.length, word), usd && roughDollars(usd), minutes && roughTime(minutes)]
  return `${size.filter(Boolean).join(', ')}.${budgetUsd ? ` Budget ${money(budgetUsd)}.` : ''}`
}

type PlannedCardProps = { readonly card: BoardCard; readonly agents: readonly AgentInfo[] }

/**
 * A reviewer is either a person or “agent:” followed by an agent's id, hence the prefix in the
 * comparison. An agent that isn't in the list gets a general name, so the chip is never empty for
 * it.
 */
const PlannedCard = ({ card: { id, title, reviewer, assignee }, agents }: PlannedCardProps) => (
  <li>
    <Button kind="link" className="clip" onClick={() => openCard(id)}>
      {visibleText(title)}
    </Button>
    <span className="push">
      {reviewer && (
        <Chip plain icon="eye" data-tip="Suggested reviewer; change it on the card before starting">
          {isPerson(reviewer)
            ? personName(reviewer)
            : (agents.find(agent => `agent:${agent.id}` === reviewer)?.name ?? 'Reviewer agent')}
        </Chip>
      )}
      <AssigneeBadge {...{ assignee, agents }} size={16} />
    </span>
  </li>
)
