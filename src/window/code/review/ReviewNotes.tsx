import { useContext, useState } from 'react'
import { plural } from '../../../shared/basics/words'
import { OfficeContext } from '../../app/officeContext'
import { Button } from '../../ui/buttons/Button'
import { useEscape } from '../../ui/overlays/escape'
import { Select } from '../../ui/fields/Select'
import { TextField } from '../../ui/fields/TextField'
import { fromProject } from '../files/wayDown'
import type { ReviewComment } from './reviewText'
import { lastAuthor, reviewMessage } from './reviewText'

type ReviewNotesProps = {
  readonly comments: readonly ReviewComment[]
  /** The comment that is being typed. */
  readonly draft: ReviewComment | undefined
  readonly wasSent: boolean
  /** The way from the repository's top down to the project. */
  readonly below: string
  /** The branch that is reviewed, if it has a name. */
  readonly branch: string | undefined
  readonly onDraft: (draft: ReviewComment | undefined) => void
  /** Puts the draft among the comments. */
  readonly onAdd: () => void
  readonly onRemove: (comment: ReviewComment) => void
  readonly onSent: () => void
}

/** The comments on the changes, and what sends them to an agent. */
export const ReviewNotes = (props: ReviewNotesProps) => {
  const { comments, draft, wasSent, below, branch, onDraft, onAdd, onRemove, onSent } = props
  if (!comments.length && !draft && !wasSent) return null
  return (
    <footer className="review-notes">
      {comments.map(comment => (
        <div key={`${comment.path}:${comment.line}:${comment.text}`} className="review-note">
          <code className="clip">{placeOf(comment)}</code>
          <p>{comment.text}</p>
          <Button icon="close" size="small" label="Remove" onClick={() => onRemove(comment)} />
        </div>
      ))}
      {draft && <DraftNote key={placeOf(draft)} {...{ draft, onDraft, onAdd }} />}
      {comments.length > 0 && <SendRow {...{ comments, below, branch, onSent }} />}
      {wasSent && <p className="review-sent">Sent. The agent has your comments.</p>}
    </footer>
  )
}

const placeOf = ({ path, line }: ReviewComment): string => `${path.slice(path.lastIndexOf('/') + 1)}:${line}`

type DraftNoteProps = Pick<ReviewNotesProps, 'onDraft' | 'onAdd'> & { readonly draft: ReviewComment }

const DraftNote = ({ draft, onDraft, onAdd }: DraftNoteProps) => {
  useEscape(() => onDraft(undefined))
  return (
    <form
      className="review-note"
      onSubmit={event => {
        event.preventDefault()
        onAdd()
      }}
    >
      <code className="clip">{placeOf(draft)}</code>
      <TextField
        aria-label={`Comment on ${placeOf(draft)}`}
        placeholder="What should change here? ↩ to add"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens by a click on its line
        autoFocus
        value={draft.text}
        onChange={text => onDraft({ ...draft, text })}
      />
    </form>
  )
}

type SendRowProps = Pick<ReviewNotesProps, 'comments' | 'below' | 'branch' | 'onSent'>

const SendRow = ({ comments, below, branch, onSent }: SendRowProps) => {
  const { office, folder, act } = useContext(OfficeContext)
  const [picked, setPicked] = useState<string>()
  const agents = office?.agents ?? []
  // An agent's paths begin where it works, and that may be below the repository's top.
  const told = comments.map(comment => ({ ...comment, path: fromProject(comment.path, below) }))
  const card = branch && office?.board.find(({ id }) => office.worktrees[id]?.branch === branch)
  const author = card
    ? card.assignee
    : lastAuthor(office?.outputs ?? [], new Set(told.map(({ path }) => `${folder}/${path}`)))
  const agent =
    agents.find(({ id }) => id === picked) ??
    agents.find(({ id }) => id === author) ??
    agents.find(({ orchestrator }) => orchestrator)
  const send = (): void => {
    if (!act || !agent) return
    act({ type: 'send', agentId: agent.id, text: reviewMessage(told), newTopic: true, noPlan: true })
    onSent()
  }
  // A message would reach its agent outside the card's checkout, where there is nothing of this work.
  if (card && card.column === 'review') {
    const sendBack = (): void => {
      act?.({ type: 'card_review', id: card.id, decision: 'send_back', note: reviewMessage(told) })
      onSent()
    }
    return (
      <div className="review-send">
        <span className="muted num">{plural(comments.length, 'comment')}</span>
        <Button kind="primary" tip="Its agent works it again, with your comments" onClick={sendBack}>
          Send the card back
        </Button>
      </div>
    )
  }
  return (
    <div className="review-send">
      <span className="muted num">{plural(comments.length, 'comment')}</span>
      <Select
        aria-label="Agent"
        value={agent?.id ?? ''}
        options={agents.map(({ id, name }) => ({ value: id, label: name }))}
        onChange={setPicked}
      />
      <Button kind="primary" onClick={send}>
        Send to agent
      </Button>
    </div>
  )
}
