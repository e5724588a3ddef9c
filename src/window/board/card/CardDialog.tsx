/*
 * Shows one card with everything that can be read, changed or decided about it, as a dialog or as
 * a sheet beside the page. CardDialog builds a single scene object from the host's data, the
 * card's task, a save function and the unsaved edits, and Sections hands that to the panels.
 * Changes leave as actions through act. Unsaved text is held in edits, so each way out has to
 * settle it first: closing saves it, deleting drops it.
 */
import { useState } from 'react'
import type { FocusEvent, KeyboardEvent, ReactNode } from 'react'
import { type CardPatch, hasBegun } from '../../../shared/board/board'
import { needsMyReview } from '../../../shared/board/people'
import { findTask } from '../../../shared/tasks/taskStates'
import { tasksById } from '../../app/state/taskList'
import { FileLinkContext } from '../../code/files/fileLinks'
import { useFileLinksOver } from '../../code/files/useFileLinksOver'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { Modal } from '../../ui/overlays/Dialog'
import { TitleField } from '../../ui/fields/TitleField'
import { stopsWithCard } from '../cardPeople'
import { RevisionPanel } from '../diffs/RevisionPanel'
import { CardPlanLine, planShown } from '../start/CardPlanLine'
import { DraftReview } from '../start/DraftReview'
import { AssigningLine, StartButton, StartError } from '../start/StartButton'
import { CardWaitLine } from '../status/lines'
import { AskerPanel, MergeErrorPanel, NeedsInputPanel } from '../status/needsYou'
import { CardCostLine, CardTaskActions, TaskResult } from '../status/taskOutcome'
import { TouchesLine } from '../TouchesLine'
import { CardBrief } from './CardBrief'
import { BlockedBanner, CostFields, PeopleFields } from './CardFields'
import { CardInChat } from './CardInChat'
import { Lineage, OriginalNote, WorkNotes } from './CardOrigins'
import { Relations, Scratchpads } from './CardRelations'
import type { CardHost, CardScene } from './cardScene'
import {
  AgentWork,
  awaitsReview,
  Branch,
  ChangesViewer,
  Checks,
  PullRequest,
  ReviewChanges,
  ReviewResult,
  UndoCard,
} from './CardWork'
import { Sheet } from './Sheet'
import { useCardEdits } from './useCardEdits'
import './card.css'

type CardDialogProps = CardHost & {
  /** As the host knows it now, which may be after the dialog has gone. */
  readonly isOnBoard: (cardId: string) => boolean
  /** A sheet stands beside the page and has a head row; otherwise it is a dialog over it. */
  readonly variant?: 'sheet'
  readonly header?: ReactNode
  /** The brief opens in its box. */
  readonly startEditing?: boolean | undefined
  readonly onClose: () => void
}

/** One card, to read and to change. There is no Save: a list saves with its choice, a box when it is left. */
export const CardDialog = ({
  isOnBoard,
  variant,
  header,
  startEditing = false,
  onClose,
  ...host
}: CardDialogProps) => {
  const { card, office, act } = host
  // Sends the card's id with just the fields that changed, not the whole card.
  const save = (patch: CardPatch): void => act({ type: 'card_save', card: { id: card.id, ...patch } })
  const edits = useCardEdits(card, save, isOnBoard)
  // The task is looked up again on each render, so the panels follow its state while the card is
  // open.
  const scene = { ...host, task: findTask(tasksById(office.tasks), card.taskId), save, edits }
  const title = visibleText(card.title)

  const close = (): void => {
    // A box may still have the focus when the dialog closes and so was never left. Its text has to
    // be saved before onClose takes the dialog away.
    edits.saveAll()
    onClose()
  }
  // Gets close rather than onClose, so that closing from there saves the open edits too.
  const files = useFileLinksOver(close)
  const deleteCard = async (): Promise<void> => {
    const text = stopsWithCard(card, office)
    // A refusal ends here, with the card and its unsaved edits untouched.
    if (!(await askFirst({ question: `Delete “${title}”?`, text, deed: 'Delete', danger: true }))) return
    // Comes before the delete, and the function ends with onClose instead of close, because close
    // would save text into a card that is being deleted.
    edits.dropAll()
    act({ type: 'card_delete', id: card.id })
    onClose()
  }
  // A box can hold text without having been left, as after a reload. Whatever acts on the card must find it saved.
  const saveBeforeActing = ({ target }: FocusEvent): void => {
    // Focus events bubble in React, so this one handler covers the whole body. Buttons inside the
    // brief are exempt because they work on the text that is still being edited. The foot lies
    // outside the body: Done saves through close, and Delete must not save.
    if (target.matches('button, select') && !target.closest('.card-brief')) edits.saveAll()
  }

  const contents = (
    <>
      {header}
      <div className="card-detail-body" onFocus={saveBeforeActing}>
        <TitleField
          className="card-title"
          placeholder="What needs doing?"
          {...edits.bind('title')}
          onKeyDown={leaveTitle}
        />
        <FileLinkContext value={files}>
          <Sections scene={scene} startEditing={startEditing} />
        </FileLinkContext>
      </div>
      <footer className="dialog-foot card-detail-foot">
        <Button kind="quiet" className="card-delete" onClick={() => void deleteCard()}>
          Delete card
        </Button>
        <Button onClick={close}>Done</Button>
      </footer>
    </>
  )
  // Both frames get the same contents and the same close, so saving doesn't depend on which one is
  // used.
  return variant === 'sheet' ? (
    <Sheet label={title} className="card-detail" onClose={close}>
      {contents}
    </Sheet>
  ) : (
    <Modal label={title} width={760} className="card-detail" onClose={close}>
      {contents}
    </Modal>
  )
}

/** Enter goes on to the brief, or to Done when. */
const leaveTitle = (press: KeyboardEvent<HTMLElement>): void => {
  // While an input method is composing, Enter confirms the composed text and must not move the
  // focus.
  if (press.key !== 'Enter' || press.nativeEvent.isComposing) return
  press.preventDefault()
  const dialog = press.currentTarget.closest('dialog')
  // A selector list gives the first match in document order: the description's box if it is open,
  // otherwise the one for Done when. With neither on the page the dialog itself takes the focus.
  const next = dialog?.querySelector<HTMLElement>('.card-brief textarea, .card-done-when textarea') ?? dialog
  next?.focus()
}

/**
 * Lays out the panels from top to bottom, with questions, errors and decisions above the
 * description and the details of the work below it. Many panels are rendered without a condition
 * here.
 */
const Sections = ({ scene, startEditing }: { readonly scene: CardScene; readonly startEditing: boolean }) => {
  const { card, task, office, folder, act, save, starter, onOpenCard, onOpenAgent } = scene
  const { board, agents } = office
  const [isReviewing, setReviewing] = useState(false)
  // Shared by ReviewChanges and Branch, so both open the one viewer at the end of the list.
  const review = (): void => setReviewing(true)
  const tasks = tasksById(office.tasks)
  // The user id is checked first, so without a known user the card never counts as waiting for
  // this person.
  const awaitsMe = office.myReviews?.userId !== undefined && needsMyReview(card, office.myReviews)
  // A drafted brief or a visible plan takes the place of the start button. A card in To do with
  // neither gets the button, and so does one in another column while it is being assigned.
  const offersStart =
    !card.draftBrief && !planShown(card, tasks) && (card.column === 'todo' || card.assigning)
  // ReviewResult has two places, and awaitsReview picks one: near the top beside the button for
  // the changes while a review is awaited, otherwise further down. The two conditions must stay
  // opposites, or it would show twice or not at all.
  return (
    <>
      <AskerPanel {...{ card, office, onOpenAgent }} />
      <NeedsInputPanel {...{ card, office, act }} />
      <MergeErrorPanel {...{ card, office, act }} />
      <RevisionPanel {...{ card, act }} />
      {!hasBegun(card) && <DraftReview {...{ card, starter, save }} />}
      <CardPlanLine {...{ card, board, tasks, act, onOpenCard }} />
      {offersStart && (
        <div className="card-inline">
          <StartButton {...{ card, starter, board, tasks }} />
          <AssigningLine card={card} />
          <StartError {...{ card, starter }} />
        </div>
      )}
      <OriginalNote card={card} />
      <Lineage {...{ card, board, onOpenCard }} />
      <TaskResult {...{ card, task }} />
      {awaitsReview(card) && (
        <>
          <ReviewResult {...scene} />
          <div className="card-inline">
            <ReviewChanges {...scene} onReview={review} />
          </div>
        </>
      )}
      <div className="card-decide">
        <CardCostLine {...{ card, task }} />
        <CardTaskActions {...{ card, task, tasks, act, awaitsMe, agents, onOpenAgent }} />
      </div>
      <WorkNotes {...{ card, agents }} />
      <TouchesLine {...{ card, office, folder }} />
      <CardBrief {...scene} startEditing={startEditing} />
      <PeopleFields {...scene} />
      {card.waiting && card.column !== 'done' && (
        <CardWaitLine cardId={card.id} wait={card.waiting} {...{ office, act }} />
      )}
      <BlockedBanner {...scene} />
      <CostFields {...scene} />
      {!awaitsReview(card) && <ReviewResult {...scene} />}
      <Relations {...scene} />
      <Scratchpads {...scene} />
      <Branch {...scene} onReview={review} />
      <UndoCard {...scene} />
      <Checks {...scene} />
      <PullRequest {...scene} />
      <AgentWork {...scene} />
      <CardInChat cardId={card.id} title={card.title} />
      {isReviewing && <ChangesViewer {...scene} onClose={() => setReviewing(false)} />}
    </>
  )
}
