/** What came of a card's task: its report, what it cost, and the ways on. */
import { useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { plural } from '../../../shared/basics/words'
import { agentsQuestion } from '../../../shared/board/agentsQuestion'
import type { BoardCard } from '../../../shared/board/board'
import { parkChoices } from '../../../shared/board/board'
import { reportOf } from '../../../shared/board/workReport'
import type { OfficeAction } from '../../../shared/channels/actions'
import { reportSummary } from '../../../shared/tasks/reports'
import type { Task, TaskStatus } from '../../../shared/tasks/tasks'
import { isActiveTask } from '../../../shared/tasks/tasks'
import type { Tasks } from '../../../shared/tasks/taskStates'
import { asksPerson, failedItself, isFinished } from '../../../shared/tasks/taskStates'
import { Markdown } from '../../markdown/Markdown'
import { WrittenOnCard } from '../../markdown/Written'
import { Button } from '../../ui/buttons/Button'
import { cardAgent } from '../cardPeople'
import { FinishedActions, ReviewActions } from '../ReviewActions'
import { minutes } from '../sprintFormats'
import { money, spentOn } from './figures'
import './status.css'

type OfTask = { readonly task: Task | undefined }

type OfCard = OfTask & { readonly card: BoardCard }

export const TaskResult = ({ card, task }: OfCard) => {
  const [isWhole, setWhole] = useState(false)
  const report = reportOf(card, task)
  const { summary, more } = reportSummary(report)
  if (!report || !summary) return null
  return (
    <section className="card-panel card-result">
      <header>
        <h3>{failedItself(task) ? 'What went wrong' : 'Result'}</h3>
        {more && (
          <Button kind="link" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
            {isWhole ? 'Show summary' : 'Show full report'}
          </Button>
        )}
      </header>
      <div className="read">
        <WrittenOnCard cardId={card.id}>
          <Markdown text={isWhole ? report : summary} />
        </WrittenOnCard>
      </div>
    </section>
  )
}

export const CardCostLine = ({ card: { actual }, task }: OfCard) => {
  const usd = actual?.usd || task?.costUsd
  const unpriced = actual?.unpriced ?? task?.unpriced
  const turns = task?.turnsUsed
  const time = actual?.minutes ?? 0
  // A few turns that cost neither money nor time are no news.
  if (!money(usd) && !unpriced && time < 1) return null
  return (
    <p className="card-spent muted num">
      {[spentOn({ usd, unpriced }), turns && plural(turns, 'turn'), time >= 1 && minutes(time)]
        .filter(Boolean)
        .join(' · ')}
    </p>
  )
}

type CardTaskActionsProps = OfCard & {
  readonly tasks: Tasks
  readonly act: (action: OfficeAction) => void
  /** It waits for the person's review. A teammate's computer may have done the work, and then its task is there. */
  readonly awaitsMe: boolean
  /** One that asks the person something has the way to its chat at the card's top. */
  readonly agents: readonly AgentInfo[]
  readonly onOpenAgent: (agentId: string) => void
}

/** Finished work runs again only by being sent back. */
export const CardTaskActions = ({
  card,
  task,
  tasks,
  act,
  awaitsMe,
  agents,
  onOpenAgent,
}: CardTaskActionsProps) => {
  if (!task) return card.taskId && awaitsMe ? <ReviewActions {...{ card, act }} /> : null
  const isOpen = !isFinished(card, tasks)
  const isAsking = asksPerson(task, agents)
  const { needsInput } = card
  // Whatever it is told would count as the answer to its question.
  const mayRetry = needsInput ? agentsQuestion(needsInput) === undefined : ENDED.has(task.status)
  // The card's top has these buttons already.
  const offered = needsInput ? parkChoices(needsInput) : []
  return (
    <div className="card-buttons">
      <FinishedActions {...{ card, tasks, act }} />
      {!isAsking && (
        <Button kind="quiet" onClick={() => onOpenAgent(cardAgent(card) ?? task.agentId)}>
          Open chat
        </Button>
      )}
      {isOpen && mayRetry && !offered.includes('Carry on') && (
        <Button
          tip="The same agent works it again"
          onClick={() => act({ type: 'blocker_retry', cardId: card.id })}
        >
          Retry
        </Button>
      )}
      {isOpen &&
        card.column !== 'todo' &&
        !isActiveTask(task.status) &&
        !offered.includes('Back to To do') && (
          <Button
            tip="Return it to To do; changes so far stay"
            onClick={() => act({ type: 'card_move', id: card.id, column: 'todo' })}
          >
            Back to To do
          </Button>
        )}
    </div>
  )
}

const ENDED: ReadonlySet<TaskStatus> = new Set(['done', 'failed', 'declined'])
