/*
 * Shows the comments written so far, the one being typed and the outcome of the last sending, and
 * sends the comments to an agent. The viewer above owns all of that state: this code reports
 * through callbacks and gets new props back. Sending takes one of two ways. If the review belongs
 * to a card whose agent can hear comments, they go to the card. Otherwise they go as a message to
 * an agent that the person can pick. Either way `onSent` then makes the viewer drop the comments
 * and show the outcome.
 */
import { useContext, useEffect, useState } from 'react'
import { plural } from '../../../shared/basics/words'
import { hearsComments } from '../../../shared/tasks/taskStates'
import { OfficeContext } from '../../app/officeContext'
import { Button } from '../../ui/buttons/Button'
import { useEscape } from '../../ui/overlays/escape'
import { Select } from '../../ui/fields/Select'
import { TextField } from '../../ui/fields/TextField'
import { fromProject } from '../files/wayDown'
import { reviewedCard } from './cardChanges'
import type { ReviewComment } from './reviewText'
import { lastAuthor, reviewMessage } from './reviewText'
import type { ReviewSource } from './useReviewFiles'

type ReviewNotesProps = {
  readonly comments: readonly ReviewComment[]
  /** The comment that is being typed. */
  readonly draft: ReviewComment | undefined
  /** What has become of those that were sent last. */
  readonly sent: string | undefined
  /** The way from the repository's top down to the project. */
  readonly below: string
  readonly source: ReviewSource
  /**
   * Called with each change of the text, and with undefined to drop the draft.
   */
  readonly onDraft: (draft: ReviewComment | undefined) => void
  /** Puts the draft among the comments. */
  readonly onAdd: () => void
  /**
   * The viewer removes by identity, so this needs the very object from `comments`, not a copy.
   */
  readonly onRemove: (comment: ReviewComment) => void
  readonly onSent: (outcome: string) => void
}

/** The comments on the changes, and what sends them to an agent. */
export const ReviewNotes = (props: ReviewNotesProps) => {
  const { source, comments, draft, sent, below, onDraft, onAdd, onRemove, onSent } = props
  // The outcome alone keeps the footer up, since the comments are gone by the time it shows.
  if (!comments.length && !draft && !sent) return null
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
      {comments.length > 0 && <SendRow {...{ source, comments, below, onSent }} />}
      {sent && (
        <p aria-live="polite" className="review-sent">
          {sent}
        </p>
      )}
    </footer>
  )
}

const placeOf = ({ path, line }: ReviewComment): string => `${path.slice(path.lastIndexOf('/') + 1)}:${line}`

type DraftNoteProps = Pick<ReviewNotesProps, 'onDraft' | 'onAdd'> & { readonly draft: ReviewComment }

const DraftNote = ({ draft, onDraft, onAdd }: DraftNoteProps) => {
  // Escape gives up the draft without adding it to the comments.
  useEscape(() => onDraft(undefined))
  // The initial value is taken during the first draw, before the field is in the page and
  // `autoFocus` moves the focus. Read in an effect, it would be the field itself.
  const [opener] = useState(() => document.activeElement)
  // The work is all in the cleanup, which runs when the draft goes. The focus returns only if it
  // has fallen back to the body or the dialog. If the person has already moved on to something
  // else, it stays there.
  useEffect(
    () => () => {
      // Who reads by the keyboard goes on where the comment was begun.
      if (opener instanceof HTMLElement && document.activeElement?.matches('body, dialog')) opener.focus()
    },
    [opener],
  )
  return (
    <form
      className="review-note"
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        onAdd()
      }}
    >
      <code className="clip">{placeOf(draft)}</code>
      <TextField
        aria-label={`Comment on ${placeOf(draft)}`}
        placeholder="What should change here? ↩ to add"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens from its line
        autoFocus
        value={draft.text}
        onChange={text => onDraft({ ...draft, text })}
      />
    </form>
  )
}

type SendRowProps = Pick<ReviewNotesProps, 'source' | 'comments' | 'below' | 'onSent'>

const SendRow = ({ source, comments, below, onSent }: SendRowProps) => {
  const { office, folder, act } = useContext(OfficeContext)
  const [picked, setPicked] = useState<string>()
  const agents = office?.agents ?? []
  // An agent's paths begin where it works, and that may be below the repository's top.
  const told = comments.map(comment => ({ ...comment, path: fromProject(comment.path, below) }))
  const card = office && reviewedCard(source, office)
  // Names the entry of WAYS that fits the card's state. If it is empty, the choice of an agent
  // below is drawn instead.
  const way = card && hearsComments(card, office.tasks)
  const count = <span className="muted num">{plural(comments.length, 'comment')}</span>
  // A message would reach its agent outside the card's checkout, where there is nothing of this work.
  if (way) {
    const { label, tip, outcome } = WAYS[way]
    const send = (): void => {
      act?.({ type: 'card_comment', id: card.id, text: reviewMessage(told) })
      onSent(outcome)
    }
    return (
      <div className="review-send">
        {count}
        <Button kind="primary" tip={tip} onClick={send}>
          {label}
        </Button>
      </div>
    )
  }

  // Outputs are recorded by full path, so the folder goes in front of each commented path: “/p”
  // and “src/a.ts” give “/p/src/a.ts”.
  const author = lastAuthor(office?.outputs ?? [], new Set(told.map(({ path }) => `${folder}/${path}`)))
  // The person's pick comes first, then the card's assignee, or the last author if there is no
  // assignee, then the orchestrator. An id that is no longer among the agents finds nothing and
  // falls through to the next.
  const agent =
    agents.find(({ id }) => id === picked) ??
    agents.find(({ id }) => id === (card?.assignee ?? author)) ??
    agents.find(({ orchestrator }) => orchestrator)
  const send = (): void => {
    // The button can be pressed even when no agent was found. Returning before `onSent` keeps the
    // comments.
    if (!act || !agent) return
    // An agent reached this way may work in another checkout, so the message names the branch or
    // commit under review.
    const text = reviewMessage(told, source.kind === 'branch' ? source.head : undefined)
    act({ type: 'send', agentId: agent.id, text, newTopic: true, noPlan: true })
    onSent(SENT)
  }
  return (
    <div className="review-send">
      {count}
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

/**
 * Must stand above WAYS, which reads it while the module loads.
 */
const SENT = 'Sent. The agent has your comments.'

/** By where a card's agent hears of them. */
const WAYS = {
  run: {
    label: 'Send to its agent',
    tip: 'Its agent reads them before it finishes the card',
    outcome: 'Sent. The agent reads your comments before it finishes the card.',
  },
  back: {
    label: 'Send the card back',
    tip: 'Its agent works it again, with your comments',
    outcome: SENT,
  },
  card: {
    label: 'Add to the card',
    tip: 'Its agent reads them when the card is started',
    outcome: 'Added to the card, for when it is started.',
  },
} as const
