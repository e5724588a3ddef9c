/*
 * Shows a document's kind, writer and job, and turns what the owner does into office actions on
 * that job's card. Answers, change requests and checks all pass through `send`, which remembers
 * the card object as it was at that moment. Comparing that object with the present card tells
 * whether the job has moved on, and so whether something new may be sent. Answers and change
 * requests send the card back with a note, while a check has an action of its own.
 */
import { Fragment, useContext, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { isText } from '../../../shared/basics/shapes'
import { quoted } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { cardsOf } from '../../../shared/board/cardIndex'
import { isBeingChecked, reviewMark, uncheckedDone } from '../../../shared/board/reviewMarks'
import type { OfficeAction } from '../../../shared/channels/actions'
import { answersMessage, DOC_KIND_LABEL, docKind, docQuestions } from '../../../shared/documents/forTheOwner'
import type { Note } from '../../../shared/documents/notes'
import { findTask, isFinished } from '../../../shared/tasks/taskStates'
import { Avatar } from '../../agents/Avatar'
import { everyone } from '../../agents/everyone'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { openCard } from '../../board/cardOpen'
import { draftMap } from '../../chat/composer/drafts'
import { ReplyBox } from '../../focused/jobs/ReplyBox'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { useNow } from '../../ui/useNow'
import { Ago } from '../Ago'
import { authorOf } from '../docPeople'
import { DocQuestions } from './DocQuestions'
import './DocStrip.css'

type DocStripProps = {
  readonly note: Note
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

type Sent = {
  readonly what: 'answers' | 'change' | 'check'
  /** The job as it was then: until it changes, the engine hasn't heard of it. */
  readonly card: BoardCard
  /**
   * The questions as they stood when this was sent, so that one added later can be told apart and
   * answered.
   */
  readonly questions: readonly string[]
}

/** What is to be changed in each document, while that isn't sent: the owner may look something up in another one. */
const changes = draftMap<string | undefined>('docChange', undefined, isText)

/** Says above a document what it is and for which job, and takes answers to its questions. */
export const DocStrip = ({ note, office, act }: DocStripProps) => {
  const { agents, board, tasks } = office
  const [sent, setSent] = useState<Sent>()
  const { projectId } = useContext(OfficeContext)
  // A copied project has documents of the same ids.
  const docKey = `${projectId} ${note.id}`
  // Undefined means the box is closed and an empty string means it is open with nothing typed, so
  // the two must not be mixed up by a test for truth.
  const change = changes.useValue(docKey)
  const setChange = (text?: string): void => changes.change(docKey, () => text)
  const author = authorOf(note, everyone(office))
  const name = author ? visibleText(author.name) : 'the writer'
  // The first card found stands for the document: the facts name it and the actions go to it.
  // There may be none.
  const [card] = cardsOf(note.cardIds, board)
  // Repeated questions are dropped, because the text is what identifies a question, both as the
  // key of its list item and for its stored answer.
  const questions = [...new Set(docQuestions(note.body))]

  // What a teammate's computer did, this one can neither change nor have checked.
  const isOurs = findTask(tasksById(tasks), card?.taskId) !== undefined
  // The manager and people who have left count as no writer, so the document then offers no change
  // request and its questions show a reason why they can't be answered.
  const hasWriter = isOurs && author !== undefined && !author.orchestrator && !author.hasLeft
  // The engine takes nothing for a job that runs. Once it has finished again, what was sent before is over.
  const isReady = card !== undefined && isFinished(card, tasksById(tasks)) && sent?.card !== card
  // Suppose answers went out with card A. While the board still holds A, `isReady` is false and
  // this is what was sent. Once a changed card B is there and finished, it is undefined and the
  // controls open again. This compares objects, so a changed job must come as a new card object.
  const latest = isReady ? undefined : sent
  // This is also set right after sending, until the card changes, so the same answers can't go out
  // twice.
  const blocked = isReady ? undefined : "This job isn't finished yet."

  // Does nothing without a card. Otherwise it acts first and then replaces what was remembered, so
  // a change sent after answers takes their place.
  const send = (what: Sent['what'], action: (id: string) => OfficeAction): void => {
    if (!card) return
    act(action(card.id))
    setSent({ what, card, questions })
  }
  // The `note` here is the text for the writer and hides the document of the same name.
  const sendBack = (what: Sent['what'], note: string): void =>
    send(what, id => ({ type: 'card_review', id, decision: 'send_back', note }))

  // For the check the engine takes the job out of Done.
  const isChecked = latest?.what === 'check' || isBeingChecked(card)
  // A running check counts too, so the button stays in place, disabled, after the job has left
  // Done.
  const isCheckable = isChecked || uncheckedDone(card, tasksById(tasks))
  const wasSent = <p className="muted">{`Sent to ${name}. The job is open again.`}</p>
  return (
    <section className="doc-strip" aria-label="About this document">
      <Facts {...{ note, card, author }} checked={reviewMark(card, agents)} />
      {questions.length > 0 && (
        <DocQuestions
          docKey={docKey}
          {...{ questions, name }}
          blocked={hasWriter ? blocked : nobodyToAnswer(card, author, isOurs)}
          // A question that came since can still be answered.
          sent={
            latest?.what === 'answers' && questions.every(one => latest.questions.includes(one)) && wasSent
          }
          onSend={answers => sendBack('answers', answersMessage(note.title, answers))}
        />
      )}
      {(hasWriter || isCheckable) && (
        <div className="doc-strip-actions">
          {isCheckable && (
            <Button
              size="small"
              disabled={isChecked}
              onClick={() => send('check', id => ({ type: 'card_check', id }))}
            >
              {isChecked ? 'Being checked' : 'Have it checked'}
            </Button>
          )}
          {hasWriter && latest?.what === 'change' && wasSent}
          {hasWriter && latest?.what !== 'change' && change === undefined && (
            <Button size="small" data-opens-box onClick={() => setChange('')}>
              {`Ask ${name} to change something`}
            </Button>
          )}
        </div>
      )}
      {hasWriter && change !== undefined && (
        <ReplyBox
          label={`What should ${name} change?`}
          placeholder="What should change?"
          value={change}
          blocked={blocked}
          onChange={setChange}
          onClose={() => setChange(undefined)}
          onSend={text => {
            sendBack('change', text)
            // Undefined closes the box and drops the draft; an empty string would leave the box
            // open.
            setChange(undefined)
          }}
        />
      )}
    </section>
  )
}

/**
 * Gives the reason shown under the questions when `hasWriter` is false; with a writer, `blocked`
 * is used instead.
 */
const nobodyToAnswer = (
  card: BoardCard | undefined,
  author: AgentInfo | undefined,
  isOurs: boolean,
): string => {
  if (card?.taskId === undefined || (isOurs && author))
    return "This document isn't from a job, so there's no one to send answers to."
  // For a job of this computer, an author who was found has been dealt with above, so here nobody
  // was found.
  return isOurs
    ? 'Whoever wrote this has left your team. Give your answers to your manager.'
    : 'This was written on another computer. Give your answers there.'
}

type FactsProps = {
  readonly note: Note
  readonly card: BoardCard | undefined
  readonly author: AgentInfo | undefined
  readonly checked: string | undefined
}

const Facts = ({ note, card, author, checked }: FactsProps) => {
  const now = useNow()
  const kind = docKind(note, card)
  // Missing parts are taken out before the dots are placed, so no dot stands first or doubled.
  // With no kind, writer or check, a job and the time still read as two parts with one dot. The
  // time is there in any case, so the line is never empty.
  const parts = [
    kind && <b>{DOC_KIND_LABEL[kind]}</b>,
    author && <Writer {...{ author }} verb={kind ? 'Written by' : 'From'} />,
    card && <Job card={card} />,
    checked && <span key="checked">{visibleText(checked)}</span>,
    <Ago key="ago" at={note.updatedAt} now={now} />,
  ].filter(Boolean)
  return (
    <p className="doc-strip-facts">
      {parts.map((part, at) => (
        <Fragment key={at}>
          {at > 0 && '·'}
          {part}
        </Fragment>
      ))}
    </p>
  )
}

/**
 * The tip repeats the name because the visible text may be cut short.
 */
const Writer = ({ author, verb }: { readonly author: AgentInfo; readonly verb: string }) => (
  <span className="doc-strip-part" data-tip={`Written by ${visibleText(author.name)}`}>
    <Avatar agent={author} size={16} />
    <span className="clip">{`${verb} ${visibleText(author.name)}`}</span>
  </span>
)

const Job = ({ card: { id, title } }: { readonly card: BoardCard }) => (
  <span className="doc-strip-part">
    for
    <Button
      kind="link"
      className="clip"
      tip={`Open the job ${quoted(visibleText(title))}`}
      onClick={() => openCard(id)}
    >
      {quoted(visibleText(title))}
    </Button>
  </span>
)
