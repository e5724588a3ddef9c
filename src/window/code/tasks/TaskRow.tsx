import { memo } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { outcomeLine } from '../../../shared/tasks/reports'
import type { Task, TaskStatus } from '../../../shared/tasks/tasks'
import { taskWord } from '../../../shared/standing/taskWords'
import { Avatar } from '../../agents/Avatar'
import { DraftActions } from '../../board/DraftActions'
import { money } from '../../board/sprintFormats'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import type { DotTone } from '../../ui/signs/Dot'
import { Dot } from '../../ui/signs/Dot'
import { timeAgo } from '../../ui/format'

type TaskRowProps = {
  readonly task: Task
  /** How it stands for the person. */
  readonly standing: TaskStatus
  /** Absent when it has left the project. */
  readonly agent: AgentInfo | undefined
  /** The task's card. Without one there is nothing to open. */
  readonly card: BoardCard | undefined
  /** Its card shows over the page. */
  readonly selected: boolean
  readonly now: Timestamp
  readonly onOpen: (cardId: string) => void
  readonly act: (action: OfficeAction) => void
}

/** A task in one line. A draft also has its choices, and what is over a second line with how it went. */
export const TaskRow = memo(({ task, standing, agent, card, selected, now, onOpen, act }: TaskRowProps) => {
  const { id: taskId, status, suggest, updatedAt } = task
  const title = visibleText(task.title)
  const isOver = status === 'done' || status === 'failed'
  const outcome = isOver && visibleText(outcomeLine(task.result))
  const cost = costText(card?.actual?.usd ?? task.costUsd)
  return (
    <li className={classes('task-line', selected && 'task-line-selected')}>
      <div>
        <button
          type="button"
          disabled={!card}
          aria-current={selected || undefined}
          onClick={() => card && onOpen(card.id)}
        >
          <Dot tone={TONES[standing]} label={taskWord({ ...task, status: standing })} />
          <span className="clip" data-tip={title}>
            {title}
          </span>
          <span className="task-line-facts">
            {agent && (
              <span data-tip={agent.name}>
                <Avatar agent={agent} size={16} />
              </span>
            )}
            <time data-tip={new Date(updatedAt).toLocaleString()}>{timeAgo(updatedAt, now)}</time>
            {cost && <span>{cost}</span>}
          </span>
        </button>
        {status === 'proposed' && (
          <DraftActions
            small
            suggest={suggest}
            onChoose={choice =>
              act(
                choice === 'run'
                  ? { type: 'task_decision', taskId, approve: true }
                  : { type: 'task_card', taskId, column: choice },
              )
            }
            onDismiss={() => act({ type: 'task_decision', taskId, approve: false })}
          />
        )}
      </div>
      {outcome && (
        <p className="clip" data-tip={outcome}>
          {outcome}
        </p>
      )}
    </li>
  )
})

const TONES: Readonly<Record<TaskStatus, DotTone>> = {
  running: 'news',
  queued: 'news',
  proposed: 'needs',
  input: 'needs',
  done: 'ready',
  failed: 'error',
  carded: 'waiting',
  waiting: 'waiting',
  declined: 'free',
  superseded: 'free',
}

/** Less than half a cent isn't worth a word. */
const LEAST_COST = 0.005

const costText = (usd = 0): string | undefined => (usd < LEAST_COST ? undefined : money(usd))
