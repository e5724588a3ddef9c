import { useContext } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { uncheckedDone } from '../../../shared/board/reviewMarks'
import type { Task } from '../../../shared/tasks/tasks'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { useView } from '../../app/view'
import { BriefField } from '../../board/brief/BriefField'
import { isPacked, packSections, unpackSections } from '../../board/brief/sections'
import { useTaskBody } from '../../board/cardMemory'
import { openCard } from '../../board/cardOpen'
import { CardFold, CardToggle } from '../../board/CardRow'
import { DraftActions } from '../../board/DraftActions'
import { FinishedActions } from '../../board/ReviewActions'
import { sectionsOf, writtenSections } from '../../board/touches'
import { TouchesEdit } from '../../board/TouchesEdit'
import { TouchesLine } from '../../board/TouchesLine'
import { Markdown } from '../../markdown/Markdown'
import { WrittenOnCard } from '../../markdown/Written'
import { visibleText } from '../../markdown/visibleText'
import { AgentLink } from '../../agents/AgentLink'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { SimilarCard } from './SimilarCard'
import type { TaskCardProps } from './TaskCard'
import type { TaskFacts } from './taskFacts'
import type { DraftDecision } from './useDraftDecision'

type OpenTaskCardProps = TaskCardProps & {
  readonly office: OfficeState
  readonly facts: TaskFacts
  readonly decision: DraftDecision
  readonly onFold: () => void
}

/** A task card unfolded: who has it, its brief, its report and the ways on. */
export const OpenTaskCard = (props: OpenTaskCardProps) => {
  const { task, act, sprint, office, facts, decision } = props
  const focused = useView() === 'simple'
  const isDraft = task.status === 'proposed'
  const [bodyOpen, setBodyOpen] = useTaskBody(task.id, isDraft, true)
  const { folder } = useContext(OfficeContext)
  const { editing } = decision
  const hasMore = Boolean(task.brief || task.result || sectionsOf(facts.shown))
  return (
    <div className="task-open">
      <TopLine {...props} />
      <h3>
        <button type="button" aria-expanded={bodyOpen} onClick={() => setBodyOpen(open => !open)}>
          {facts.title}
        </button>
      </h3>
      <TouchesLine card={facts.shown} {...{ office, folder }} />
      {(bodyOpen || editing) && <TaskBody {...props} />}
      {isDraft && sprint && !focused && (
        <Checkbox
          checked={decision.joinSprint}
          onChange={decision.setJoinSprint}
          data-tip={`Approving adds it to the sprint “${sprint.goal}”: its budget, burndown and retro.`}
        >
          Adds to sprint: {sprint.goal}
        </Checkbox>
      )}
      <SimilarCard decision={decision} />
      <footer>
        {isDraft ? (
          <>
            <DraftActions suggest={task.suggest} onChoose={decision.choose} onDismiss={decision.dismiss} />
            {!editing && (
              <Button
                kind="quiet"
                onClick={() => {
                  decision.setEditing(true)
                  setBodyOpen(true)
                }}
              >
                Edit brief
              </Button>
            )}
          </>
        ) : (
          <FinishedActions card={facts.own} tasks={tasksById(office.tasks)} act={act} />
        )}
        {hasMore && !editing && (
          <CardToggle
            open={bodyOpen}
            what={focused ? 'the job details' : 'task details'}
            onClick={() => setBodyOpen(open => !open)}
          />
        )}
      </footer>
    </div>
  )
}

const TopLine = ({ task, agent, office, act, onOpenAgent, facts, onFold }: OpenTaskCardProps) => {
  const focused = useView() === 'simple'
  const { own, linked, checked, plan, outcome, tone } = facts
  const what = focused ? 'job' : 'card'
  return (
    <header>
      {agent ? (
        <AgentLink agent={agent} onOpen={onOpenAgent} />
      ) : (
        <span className="clip">{task.agentId}</span>
      )}
      <Chip tone={tone} className="task-status" data-tip={outcome}>
        {outcome}
      </Chip>
      {checked && <span className="muted small">{checked}</span>}
      {plan && <span className="muted small">{plan}</span>}
      {focused && uncheckedDone(own, tasksById(office.tasks)) && (
        <Button size="small" onClick={() => act({ type: 'card_check', id: own.id })}>
          Have it checked
        </Button>
      )}
      {linked && (
        <Button
          kind="link"
          tip={`Open ${focused ? 'the job' : 'its card'} here, without leaving this page`}
          onClick={() => openCard(linked.id)}
        >
          Open {what}
        </Button>
      )}
      <span className="task-gap" />
      <CardFold onClick={onFold} />
    </header>
  )
}

const TaskBody = ({ task, facts: { shown, own }, act, decision }: OpenTaskCardProps) => {
  const focused = useView() === 'simple'
  const sections = writtenSections(shown)
  const { result, outcome, brief } = task
  return (
    <div className="task-body">
      {focused && (brief || sections) && <h4>What was asked</h4>}
      <BriefField
        draftKey={`task:${task.id}`}
        text={sections ? packSections(sections) : brief}
        structured={sections !== undefined}
        editable={task.status === 'proposed'}
        editing={decision.editing}
        onEditingChange={decision.setEditing}
        onSave={text => saveBrief(text, { task, own, act })}
        onChange={sections ? undefined : decision.setTyped}
      >
        {shown && <TouchesEdit card={shown} act={act} draft={!own} />}
      </BriefField>
      {result && (
        <>
          <h4>
            {focused ? 'Result' : 'Report'}
            {outcome && (
              <Chip tone={COLUMN_TONE[outcome.column]} data-tip="Where the card is now, from the board">
                {visibleText(outcome.note)}
              </Chip>
            )}
          </h4>
          <div className="read">
            <WrittenOnCard cardId={own?.id}>
              <Markdown text={result} />
            </WrittenOnCard>
          </div>
        </>
      )}
    </div>
  )
}

const COLUMN_TONE = {
  backlog: undefined,
  todo: undefined,
  doing: 'accent',
  review: 'info',
  done: 'ok',
} as const

type BriefOwner = {
  readonly task: Task
  readonly own: BoardCard | undefined
  readonly act: TaskCardProps['act']
}

/**
 * Saves a draft's brief where it lives: with the task, or on the card that it has already. A section may be empty; with
 * none, there is no brief.
 */
const saveBrief = (text: string, { task, own, act }: BriefOwner): void => {
  if (!isPacked(text)) return act({ type: 'task_brief', taskId: task.id, brief: text })
  const { problem, solution, doneWhen } = unpackSections(text)
  const draft = { problem: problem.trim(), solution: solution.trim(), doneWhen: doneWhen.trim() }
  if (!Object.values(draft).some(Boolean)) return undefined
  return act(
    own
      ? { type: 'card_save', card: { id: own.id, ...draft } }
      : { type: 'task_draft', taskId: task.id, draft },
  )
}
