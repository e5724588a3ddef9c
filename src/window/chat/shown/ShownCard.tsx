/*
 * Draws the card that a chat message is about, from the office's present state. `ShownCard`
 * gathers the facts, the folding and the starter into one object and hands it whole to the folded
 * or the unfolded form, which pass it on to their buttons. While an edit is undecided or a
 * revision is on offer, its buttons take the place of the start button. Decisions leave as office
 * actions through `act`; the card itself is not changed here.
 */
import type { ReactNode } from 'react'
import { useContext, useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { CardMessage } from '../../../shared/chat/chat'
import { taskWord } from '../../../shared/standing/taskWords'
import { AgentLink } from '../../agents/AgentLink'
import { Avatar } from '../../agents/Avatar'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { useTerm } from '../../app/view'
import { WorkNotes } from '../../board/card/CardOrigins'
import { useCardOpen } from '../../board/cardMemory'
import { openCard } from '../../board/cardOpen'
import { CardFold, CardRow, CardToggle } from '../../board/CardRow'
import { TitleChange } from '../../board/diffs/FieldChange'
import { RevisionButtons, RevisionPanel } from '../../board/diffs/RevisionPanel'
import { estimateText, taskTone } from '../../board/draftCard'
import { DraftLine, StartButton, StartError } from '../../board/start/StartButton'
import type { Starter } from '../../board/start/useStarter'
import { useStarter } from '../../board/start/useStarter'
import { CardLine } from '../../board/status/CardLine'
import { TouchesLine } from '../../board/TouchesLine'
import { columnTitle } from '../../markdown/cardLinks'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { isWriting } from '../../ui/isWriting'
import { editActions } from './proposedEdit'
import { ShownBrief } from './ShownBrief'
import type { ShownFacts } from './shownFacts'
import { holderName, outcomeOf, shownFacts } from './shownFacts'
import '../asks/TaskCard.css'
import './shown.css'

type ShownCardProps = {
  readonly msg: CardMessage
  /** Whose chat it is in. */
  readonly agentId: string
  readonly onOpenAgent: (agentId: string) => void
}

/**
 * One set of props for both forms, so that they judge by the same facts. `card` is there in any
 * case, while `real` is missing as long as a draft has no card on the board.
 */
type Shown = ShownCardProps &
  ShownFacts & {
    readonly office: OfficeState
    readonly folder: string | undefined
    readonly act: (action: OfficeAction) => void
    readonly starter: Starter
    /**
     * Undefined until the message's offer has been decided.
     */
    readonly outcome: string | undefined
    readonly onToggle: () => void
  }

/** A card in a chat, as it is now, with the edit that the lead proposes or the revision that is on offer. */
export const ShownCard = (props: ShownCardProps) => {
  const { projectId, folder, office, act } = useContext(OfficeContext)
  // The key is the message's id, not the card's, so two messages about the same card fold
  // independently.
  const { open, toggle: onToggle } = useCardOpen(props.msg.id)
  // When `isWriting` gives true, the card isn't opened.
  const starter = useStarter(projectId, cardId => isWriting() || openCard(cardId, projectId))
  const outcome = outcomeOf(props.msg, useTerm()('todo'))
  // This return and the next one come after the last hook, since React needs the same hooks in the
  // same order at each render.
  if (!office || !act) return null
  const facts = shownFacts(props.msg, office)
  // There is neither a card on the board nor a proposed draft to make one from, but the message is
  // still in the chat.
  if (!facts) return <p className="muted">This card was deleted.</p>
  const { card, edit, offersRevision } = facts
  const shown: Shown = { ...props, ...facts, office, folder, act, starter, outcome, onToggle }
  return (
    <section
      data-unfolds
      className={classes('card task-card shown-card', (edit || offersRevision) && 'task-card-asks')}
      aria-label={visibleText(card.title)}
    >
      {open ? <Unfolded {...shown} /> : <Folded {...shown} />}
      {facts.real && <DraftLine card={facts.real} tasks={tasksById(office.tasks)} {...{ starter }} />}
      <StartError {...{ card, starter }} />
    </section>
  )
}

/**
 * A column for which `columnTitle` has nothing shows under its raw name.
 */
const columnName = (column: string): string => columnTitle(column) ?? column

const Folded = (shown: Shown) => {
  const { card, task, agent, edit, offersRevision, outcome, office, act, onToggle } = shown
  // The first that applies wins: a revision on offer hides the task's word, and the column only
  // stands in when there is no task. In the row below, an outcome goes before all three.
  const standing = offersRevision
    ? 'Changed after it finished'
    : task
      ? taskWord(task)
      : columnName(card.column)
  // Undefined when there is nothing to decide, which lets the `??` in the row fall through to the
  // start button. A revision goes before an edit.
  const actions = (): ReactNode => {
    if (offersRevision) return <RevisionButtons inRow {...{ card, act }} />
    return edit ? <EditButtons inRow {...shown} /> : undefined
  }
  // The tone follows the outcome first, then the task; a card with neither has none.
  return (
    <CardRow
      lead={
        <>
          {agent && <Avatar agent={agent} size={18} />}
          <span className="clip">{visibleText(holderName(card.assignee, office.agents))}</span>
        </>
      }
      title={visibleText(card.title)}
      status={outcome ?? standing}
      tone={outcome ? 'ok' : task && taskTone(task)}
      estimate={estimateText(card.estimate?.usd)}
      onOpen={onToggle}
      actions={actions() ?? (shown.real && <Start inRow {...shown} />)}
    />
  )
}

const Unfolded = (shown: Shown) => {
  const { msg, real, card, task, agent, edit, offersRevision, outcome, office, folder, act } = shown
  // Folding the card unmounts this component, so the next unfolding starts with the short brief
  // again.
  const [isFull, setFull] = useState(false)
  // Names both the old and the new assignee. An edit that sets "" reads "Nobody", which is why the
  // assignee is tested against undefined below, while an empty column is no move and shows
  // nothing.
  const holder = (assignee: string | undefined): string => holderName(assignee, office.agents)
  // A title that the edit merely repeats isn't drawn as a change.
  const title =
    edit?.title === undefined || edit.title === card.title ? (
      visibleText(card.title)
    ) : (
      <TitleChange before={card.title} after={edit.title} />
    )
  // An undecided edit hides the toggle for the full card. A message that came with a revision gets
  // no start button in this form, not even after the revision has been decided.
  return (
    <div className="task-open">
      <header>
        {agent ? (
          <AgentLink agent={agent} onOpen={shown.onOpenAgent} />
        ) : (
          <span className="clip">{holder(card.assignee)}</span>
        )}
        {task && <Chip tone={taskTone(task)}>{taskWord(task)}</Chip>}
        <span className="muted small task-gap">{columnName(card.column)}</span>
        <CardFold onClick={shown.onToggle} />
      </header>
      <h3>
        {real ? (
          <button type="button" data-tip="Open the card" onClick={() => openCard(real.id)}>
            {title}
          </button>
        ) : (
          title
        )}
      </h3>
      {task?.status === 'running' && task.step && (
        <CardLine busy>
          <span className="clip">{visibleText(task.step)}</span>
        </CardLine>
      )}
      <TouchesLine {...{ card, office, folder }} />
      {edit?.assignee !== undefined && (
        <p>
          Assignee: <TitleChange before={holder(card.assignee)} after={holder(edit.assignee)} />
        </p>
      )}
      {edit?.column && (
        <p>
          Column: <TitleChange before={columnName(card.column)} after={columnName(edit.column)} />
        </p>
      )}
      <ShownBrief {...{ card, edit, isFull }} />
      {isFull && <WorkNotes card={card} agents={office.agents} />}
      <footer>
        {outcome && <span className="muted">{outcome}</span>}
        {edit ? <EditButtons {...shown} /> : !msg.revision && <Start {...shown} />}
        {!edit && (card.description || card.doneWhen) && (
          <CardToggle open={isFull} what="the full card" onClick={() => setFull(!isFull)} />
        )}
      </footer>
      {offersRevision && <RevisionPanel {...{ card, act }} />}
    </div>
  )
}

/**
 * The buttons take all of `Shown` and pick what they need. `inRow` asks for the smaller form that
 * goes in a folded row.
 */
type InCard = Shown & { readonly inRow?: boolean }

/**
 * Draws nothing for a draft that has no card on the board yet.
 */
const Start = ({ real, starter, office: { board, tasks }, inRow }: InCard) =>
  real && <StartButton card={real} compact={inRow} tasks={tasksById(tasks)} {...{ starter, board }} />

/** An edit is taken or left as a whole. */
const EditButtons = ({ msg, agentId, edit = {}, real, task, act, inRow }: InCard) => {
  // Once the office has the message as resolved, `shownFacts` gives no edit any more, and these
  // buttons go away with it.
  const resolve = (outcome: 'applied' | 'dismissed'): void =>
    act({ type: 'card_changes_resolve', agentId, messageId: msg.id, outcome })
  // The order matters: the edit goes first, so that an approval in `then` meets the task with its
  // changes, and the message is settled last. For a card without a task, an edit of description
  // and title sends two `card_save` actions and then `card_changes_resolve`.
  const apply = (...then: readonly OfficeAction[]): void => {
    for (const action of [...editActions(edit, real, task), ...then]) act(action)
    resolve('applied')
  }
  const size = inRow ? 'small' : undefined
  // `apply` sits in an arrow function because its parameters are actions, and a click handler's
  // event must not end up among them. Approving is offered only for a proposed task in the
  // unfolded card, where the whole edit can be read.
  return (
    <>
      <Button kind={inRow ? 'soft' : 'primary'} size={size} onClick={() => apply()}>
        Apply changes
      </Button>
      {!inRow && task?.status === 'proposed' && (
        <Button onClick={() => apply({ type: 'task_decision', taskId: task.id, approve: true })}>
          Approve with changes
        </Button>
      )}
      <Button kind="quiet" size={size} onClick={() => resolve('dismissed')}>
        Dismiss
      </Button>
    </>
  )
}
