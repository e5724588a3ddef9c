/*
 * Draws one start item as a list row and lets the owner answer it. `StartRow` picks the mark, then
 * hands its props to `Answered` for a done item or to `Open` for another; `Open` passes an item
 * that waits on the owner to `Waiting`, which picks the controls for its kind. Answers leave
 * through `act`, and the row moves on when a changed `item` comes in. Unsent text is kept in
 * `typedAnswers`, outside the components' own state.
 */
import { useState } from 'react'
import type { StartItem } from '../../../shared/agents/agents'
import { isText } from '../../../shared/basics/shapes'
import { dotted } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { ItState } from '../../../shared/focused/startRows'
import { isByManager, isRowDone } from '../../../shared/focused/startRows'
import { draftMap } from '../../chat/composer/drafts'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { ReplyBox } from '../jobs/ReplyBox'
import { canEdit, EditedAnswer } from './EditedAnswer'

type StartRowProps = {
  readonly item: StartItem
  readonly agentId: string
  readonly act: (action: OfficeAction) => void
  readonly manager: string
  /** Only for a tool that IT has. */
  readonly it: ItState | undefined
  readonly onOpenIt: () => void
}

/** One thing that a new hire asks for, and who has it now. */
export const StartRow = (props: StartRowProps) => {
  const { item, manager, it } = props
  const isDone = isRowDone(item)
  // The owner is up in two cases: the item waits for an answer, or IT has it but needs the owner.
  const isOwners = item.state === 'waiting' || it?.tone === 'owner'
  // The order counts: done wins over waiting. An item that is neither reads "With IT" if `it` is
  // given, and otherwise "With" and the manager's name.
  const mark = isDone ? 'Done' : isOwners ? 'Waiting on you' : `With ${it ? 'IT' : manager}`
  return (
    <li className="starting-row">
      <span className="starting-mark" data-tip={mark}>
        <span className="spoken">{mark}</span>
        {isDone ? <Icon name="check" /> : <Dot tone={isOwners ? 'needs' : 'free'} />}
      </span>
      <div>
        <p>{visibleText(item.text)}</p>
        {isDone ? <Answered {...props} /> : <Open {...props} />}
      </div>
    </li>
  )
}

const Open = (props: StartRowProps) => {
  const { item, manager, it, onOpenIt } = props
  if (item.state === 'waiting') return <Waiting {...props} />
  // Neither waiting on the owner nor with IT, so the manager has it.
  if (!it) return <p className="muted">{manager} is answering this…</p>
  return (
    <p className="muted">
      {visibleText(dotted(item.answer, it.line))}{' '}
      {it.tone === 'owner' && (
        <Button kind="link" onClick={onOpenIt}>
          Open IT's chat
        </Button>
      )}
    </p>
  )
}

/** What the owner has typed, by the row's id: they may look something up elsewhere before they send it. */
const typedAnswers = draftMap('start', '', isText)

const Waiting = ({ item: { id: itemId, kind, text }, agentId, act }: StartRowProps) => {
  const value = typedAnswers.useValue(itemId)
  const onChange = (typed: string): void => typedAnswers.change(itemId, () => typed)
  // A draft left from before opens the box at once, so the typed text isn't hidden behind the
  // button. This is read only when the row mounts.
  const [picksTool, setPicksTool] = useState(value !== '')
  const answered = { type: 'start_answer', agentId, itemId } as const
  const onSend = (answer: string): void => {
    // An empty answer leaves the field out of the action instead of sending an empty string, as
    // when "Done" is pressed on a `read` item with nothing typed.
    act({ ...answered, ...(answer && { answer }) })
    onChange('')
  }
  const box = { value, onChange, onSend }
  if (kind === 'read') {
    return (
      <ReplyBox
        {...box}
        optional
        deed="Done"
        label={`Where to find it: ${text}`}
        placeholder="Where to find it (optional)"
      />
    )
  }
  if (kind === 'question') {
    return (
      <ReplyBox {...box} label={`Your answer: ${text}`} placeholder="Your answer">
        <Button
          kind="quiet-link"
          tip="Your manager answers it from what it knows"
          onClick={() => act({ ...answered, skip: true })}
        >
          Skip
        </Button>
      </ReplyBox>
    )
  }
  // Closing the box only folds it: the draft stays in `typedAnswers` and is there when the box
  // opens again.
  return picksTool ? (
    <ReplyBox
      {...box}
      deed="Hand to IT"
      label={`Which tool: ${text}`}
      placeholder="Which tool?"
      onClose={() => setPicksTool(false)}
    />
  ) : (
    <Button kind="soft" size="small" data-opens-box onClick={() => setPicksTool(true)}>
      Pick a tool
    </Button>
  )
}

const Answered = (props: StartRowProps) => {
  const { item, manager } = props
  const [isEditing, setEditing] = useState(false)
  const { answer, itAt } = item
  // A done item without an answer keeps just its text and its check mark, with nothing to edit.
  if (!answer) return null
  if (isEditing) return <EditedAnswer {...props} onClose={() => setEditing(false)} />
  return (
    <p className="muted">
      {isByManager(item) && `Answered by ${manager}: `}
      {visibleText(dotted(answer, itAt !== undefined && 'Connected'))}{' '}
      {canEdit(item) && (
        <Button kind="link" data-opens-box onClick={() => setEditing(true)}>
          Edit
        </Button>
      )}
    </p>
  )
}
