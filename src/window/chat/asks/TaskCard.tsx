import { useContext } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { dotted } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Sprint } from '../../../shared/planning/sprints'
import type { Task } from '../../../shared/tasks/tasks'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { openCard } from '../../board/cardOpen'
import { useCardOpen } from '../../board/cardMemory'
import { CardRow } from '../../board/CardRow'
import { DraftActions } from '../../board/DraftActions'
import { estimateText } from '../../board/draftCard'
import { visibleText } from '../../markdown/visibleText'
import { FocusedJobCard } from '../../focused/jobs/FocusedJobCard'
import { Avatar } from '../../agents/Avatar'
import { classes } from '../../ui/classes'
import { OpenTaskCard } from './OpenTaskCard'
import { SimilarCard } from './SimilarCard'
import type { TaskFacts } from './taskFacts'
import { factsOf } from './taskFacts'
import { useDraftDecision } from './useDraftDecision'
import './TaskCard.css'

export type TaskCardProps = {
  readonly task: Task
  /** Absent when the agent is gone. */
  readonly agent?: AgentInfo
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (agentId: string) => void
  /** The active sprint. */
  readonly sprint?: Sprint
}

/** A task in a chat: one row that opens in place. While it is a draft, the person decides here what becomes of it. */
export const TaskCard = (props: TaskCardProps) => {
  const { office } = useContext(OfficeContext)
  const { task, agent, act } = props
  const focused = useView() === 'simple'
  if (focused && task.status !== 'proposed') return <FocusedJobCard {...{ task, agent, act }} />
  return office && <OrdinaryTaskCard {...props} office={office} facts={factsOf(task, office, focused)} />
}

type OrdinaryProps = TaskCardProps & { readonly office: OfficeState; readonly facts: TaskFacts }

const OrdinaryTaskCard = ({ office, facts, ...props }: OrdinaryProps) => {
  const { task, agent, act, sprint } = props
  const isDraft = task.status === 'proposed'
  const { open, toggle } = useCardOpen(task.id, true, isDraft ? `task:${task.id}` : undefined)
  const decision = useDraftDecision({ task, linked: facts.linked, board: office.board, act })
  return (
    <section
      data-unfolds
      className={classes('card', 'task-card', facts.asks && 'task-card-asks')}
      aria-label={facts.title}
    >
      {open ? (
        <OpenTaskCard {...{ ...props, office, facts, decision, sprint }} onFold={toggle} />
      ) : (
        <>
          <CardRow
            lead={
              agent ? (
                <>
                  <Avatar agent={agent} size={18} />
                  <span className="clip">{visibleText(agent.name)}</span>
                </>
              ) : (
                <span className="clip">{task.agentId}</span>
              )
            }
            title={facts.title}
            status={isDraft ? undefined : facts.outcome}
            tone={facts.tone}
            estimate={dotted(facts.checked, facts.plan) || estimateText(facts.own?.estimate?.usd)}
            onOpen={() => {
              if (task.status === 'carded' && facts.linked) openCard(facts.linked.id)
              else toggle()
            }}
            actions={
              isDraft && (
                <DraftActions
                  small
                  suggest={task.suggest}
                  onChoose={decision.choose}
                  onDismiss={decision.dismiss}
                />
              )
            }
          />
          <SimilarCard decision={decision} />
        </>
      )}
    </section>
  )
}
