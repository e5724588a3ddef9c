/*
 * Draws one card of the board, from its parent and title down to the chips at its foot. All that
 * isn't the card itself comes through one shared scene, and memo compares just these two by
 * identity, so a scene made anew redraws the whole board. CardFace first finds the card's task,
 * then what the card waits for, and only without a wait what its agent is doing. The lines and
 * CardFacts get these results passed in, so they tell the same story.
 */
import { memo } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { Person } from '../../../shared/board/people'
import { waitOf } from '../../../shared/board/waitStatus'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import { asksPerson, findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { CardPlanLine, planShown } from '../start/CardPlanLine'
import { AssigningLine, DraftLine, StartButton, StartError } from '../start/StartButton'
import type { Starter } from '../start/useStarter'
import { CardLine } from '../status/CardLine'
import { CardWaitLine, EscalationLine } from '../status/lines'
import { NeedsYouBadge } from '../status/needsYou'
import { TouchesLine } from '../TouchesLine'
import { CardFacts } from './CardFacts'
import { CardMenu } from './CardMenu'

/** What all cards of a board are drawn from. It keeps its identity through a scroll or a drag. */
export type BoardScene = {
  readonly office: OfficeState
  readonly folder: string
  readonly people: readonly Person[]
  /** How many cards wait on each, by its id. */
  readonly waiters: ReadonlyMap<string, number>
  readonly act: (action: OfficeAction) => void
  /**
   * Shared by the start button, the draft line, the error line and the menu's way to start a
   * blocked card.
   */
  readonly starter: Starter
  /**
   * With editing set the card opens for changes at once. Only the menu's Edit sets it; a click on
   * the card or its title leaves it out.
   */
  readonly onOpen: (cardId: string, editing?: boolean) => void
  /** Points out a card where it stands. */
  readonly onShow: (cardId: string) => void
}

type CardFaceProps = { readonly card: BoardCard; readonly scene: BoardScene }

/** A card on the board. A click anywhere opens it; for the keyboard its title is the button. */
export const CardFace = memo(({ card, scene }: CardFaceProps) => {
  const { office, folder, people, waiters, act, starter, onOpen, onShow } = scene
  const { board } = office
  const tasks = tasksById(office.tasks)
  // Undefined for a card without a task; the parts below that take it allow for that.
  const task = findTask(tasks, card.taskId)
  const wait = waitOf(card, board, tasks)
  // A wait goes before a step, so a card never shows both lines.
  const step = wait ? undefined : stepOf(card, task, office)
  return (
    <div
      role="presentation"
      className={classes(
        'card',
        'board-card',
        wait && 'board-card-waits',
        card.column === 'done' && 'board-card-done',
      )}
      data-card={card.id}
      draggable
      onClick={({ target }) => {
        // Clicks inside a button are left to that button. Without this check, the title would open
        // the card twice, and the start button would open it besides starting it.
        if (!(target instanceof Element && target.closest('button'))) onOpen(card.id)
      }}
    >
      {card.parentId && (
        <CardLine>
          <span className="clip">{`↳ ${visibleText(cardsById(board).get(card.parentId)?.title ?? 'Parent card')}`}</span>
        </CardLine>
      )}
      <h3>
        <button type="button" className="board-card-title" onClick={() => onOpen(card.id)}>
          {visibleText(card.title)}
        </button>
      </h3>
      <CardMenu
        {...{ card, office, people, act }}
        onOpen={() => onOpen(card.id)}
        onEdit={() => onOpen(card.id, true)}
        onStartAnyway={() => void starter.start(card, true, tasks)}
      />
      <AssigningLine card={card} />
      {!card.draftBrief && <StartError {...{ card, starter }} />}
      <DraftLine {...{ card, starter, tasks }} />
      <CardPlanLine compact {...{ card, board, tasks, act }} onOpenCard={onOpen} />
      {!planShown(card, tasks) && (
        <StartButton compact tellsWait={wait !== undefined} {...{ card, starter, board, tasks }} />
      )}
      {wait && <CardWaitLine cardId={card.id} {...{ wait, office, act, onShow }} />}
      {step && (
        <CardLine busy tone="ok">
          <span className="clip">{visibleText(step)}</span>
        </CardLine>
      )}
      <EscalationLine task={task} />
      <TouchesLine compact {...{ card, office, folder }} />
      <NeedsYouBadge {...{ card, office }} />
      <CardFacts
        {...{ card, task, wait, office }}
        tellsStep={Boolean(step)}
        waiters={waiters.get(card.id) ?? 0}
      />
    </div>
  )
})

/** What the card's agent is doing at this moment. */
const stepOf = (
  card: BoardCard,
  task: Task | undefined,
  { agents }: Pick<OfficeState, 'agents'>,
): string | undefined => {
  // A running task isn't enough: one that asks a person something stands still, so no step is told
  // for it.
  if (card.column !== 'doing' || task?.status !== 'running' || asksPerson(task, agents)) return undefined
  // Looked up by the card's assignee; if that one isn't among the agents here, only the task's own
  // step can be told.
  const activity = agents.find(({ id }) => id === card.assignee)?.activity
  // The task's step wins, then the activity's label, then a word for its kind. With an empty step
  // and label, writing gives “Writing” and any other kind “Thinking”; without an activity nothing
  // is shown.
  return task.step || (activity && (activity.label || (activity.kind === 'writing' ? 'Writing' : 'Thinking')))
}
