/*
 * Shows where finished work stands and lets the person approve it, send it back or close it. The
 * worktrees from the office context, together with the card, decide which chip shows and whether
 * Approve is offered. Each decision goes out through `act` as a `card_review` action. Sending back
 * takes two steps: the first button opens a note box, and the second sends what was written there.
 */
import { useContext, useRef, useState } from 'react'
import type { BoardCard } from '../../shared/board/board'
import type { OfficeAction } from '../../shared/channels/actions'
import { canApprove, changesAskedOnGitHub, isLanding, waitsOnGitHub } from '../../shared/landing/outcome'
import type { Tasks } from '../../shared/tasks/taskStates'
import { isFinished } from '../../shared/tasks/taskStates'
import { OfficeContext } from '../app/officeContext'
import { Button } from '../ui/buttons/Button'
import { Chip } from '../ui/signs/Chip'
import { TextArea } from '../ui/fields/TextField'
import { useBriefDraft } from './brief/drafts'
import './ReviewActions.css'

type ReviewActionsProps = {
  readonly card: BoardCard
  readonly act: (action: OfficeAction) => void
  readonly small?: boolean
  readonly hideApprove?: boolean
}

/** The person's decisions on finished work. */
export const ReviewActions = ({ card, act, small = false, hideApprove = false }: ReviewActionsProps) => {
  // The key holds the card's id, so each card has its own note. Undefined means no draft, and the
  // box then starts empty.
  const [note = '', setNote] = useBriefDraft(`card:${card.id}:sendBack`)
  const [writing, setWriting] = useState(false)
  // Kept so that focus has somewhere to go when the note box closes.
  const opener = useRef<HTMLButtonElement>(null)
  const size = small ? 'small' : undefined
  // Only Close depends on the column; Send back shows whatever column the card is in.
  const inReview = card.column === 'review'
  // Without an office the checks below still get an object to look in.
  const worktrees = useContext(OfficeContext).office?.worktrees ?? {}
  const waitsFor = waitsOnGitHub(card, worktrees)
  const asked = changesAskedOnGitHub(card, worktrees)
  // Leaves the note as it is, so Cancel and Escape lose no text and reopening the box shows it
  // again. Focus returns to the opener because the element that held it is about to be removed.
  const stopWriting = (): void => {
    setWriting(false)
    opener.current?.focus()
  }
  // Its button is disabled while the note is blank, so the trimmed note has text in it. This is
  // the one way out that also clears the draft.
  const sendBack = (): void => {
    act({ type: 'card_review', id: card.id, decision: 'send_back', note: note.trim() })
    stopWriting()
    setNote(undefined)
  }
  return (
    <div className="review-actions">
      <div>
        {waitsFor ? (
          <Chip icon="clock">{waitsFor}</Chip>
        ) : (
          isLanding(card, worktrees) && (
            <Chip tone="info" busy>
              Merging…
            </Chip>
          )
        )}
        {!hideApprove && canApprove(card, worktrees) && (
          <Button
            // Beside another main button it steps back, and where somebody has asked for more.
            kind={writing || card.landError || asked ? 'secondary' : 'primary'}
            size={size}
            tip="It's good: it lands, and the card goes to Done"
            onClick={() => act({ type: 'card_review', id: card.id, decision: 'approve' })}
          >
            Approve
          </Button>
        )}
        <Button
          ref={opener}
          size={size}
          tip="Send it back with a note; its agent works it again"
          onClick={() => setWriting(true)}
        >
          Send back…
        </Button>
        {inReview && (
          <Button
            size={size}
            tip="Put it in Done as it is, without approving it"
            onClick={() => act({ type: 'card_review', id: card.id, decision: 'close' })}
          >
            Close
          </Button>
        )}
      </div>
      {asked && <p className="review-asked">{`${asked}.`}</p>}
      {writing && (
        <>
          <TextArea
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
            autoFocus
            aria-label="What to change"
            placeholder="What to change. The agent gets this note and works the card again."
            value={note}
            onChange={setNote}
            onKeyDown={press => {
              // While an input method is composing, Escape belongs to it and must not close the
              // box.
              if (press.key !== 'Escape' || press.nativeEvent.isComposing) return
              press.preventDefault()
              // Keeps the same key press from also reaching handlers further up, which could close
              // more than this box.
              press.stopPropagation()
              stopWriting()
            }}
          />
          <div>
            <Button kind="primary" size={size} disabled={!note.trim()} onClick={sendBack}>
              Send back
            </Button>
            <Button kind="quiet" size={size} onClick={stopWriting}>
              Cancel
            </Button>
          </div>
        </>
      )}
    </div>
  )
}

/**
 * Without `hideApprove`, Approve shows here whenever `canApprove` allows it. The card may be
 * missing, in which case nothing is drawn.
 */
type FinishedActionsProps = Omit<ReviewActionsProps, 'card' | 'hideApprove'> & {
  readonly card?: BoardCard
  readonly tasks: Tasks
}

/** The same, where a card may not be finished. */
export const FinishedActions = ({ card, tasks, ...rest }: FinishedActionsProps) =>
  card && isFinished(card, tasks) ? <ReviewActions card={card} {...rest} /> : null
