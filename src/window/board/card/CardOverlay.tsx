/*
 * Keeps one card sheet for the whole app, driven by app events instead of props. A request to open
 * a card becomes a project id with a stack of card ids, and the last id of the stack is the card
 * on show. The outer component looks that card up on each render, picks the place in the document
 * to draw it and handles the arrow keys. The inner one gives its content the office, actions and
 * files of the card's own project, then shows a job page or a card dialog depending on the view.
 */
import type { ReactNode } from 'react'
import { useContext, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Bridge } from '../../../bridge'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { OfficeAction } from '../../../shared/channels/actions'
import { findTask } from '../../../shared/tasks/taskStates'
import { raise, useAppEvent } from '../../app/appEvents'
import { OfficeContext } from '../../app/officeContext'
import type { AppState, OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { tasksById } from '../../app/state/taskList'
import { useView } from '../../app/view'
import { JobPage } from '../../focused/jobs/JobPage'
import { FileLinkContext } from '../../code/files/fileLinks'
import { useProjectSettings } from '../../settings/useProjectSettings'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { useTopModal } from '../../ui/overlays/modal'
import { CARD_SHOWN_EVENT, OPEN_CARD_EVENT, openBoard, SEE_SITE_EVENT, TALK_TO_LEAD_EVENT } from '../cardOpen'
import { cardAgent, teammatesHire } from '../cardPeople'
import { useStarter } from '../start/useStarter'
import { CardDialog } from './CardDialog'
import type { OpenCards } from './openCards'
import { opened, stepped } from './openCards'

type CardOverlayProps = {
  /** The open project; none on home. */
  readonly projectId: string | undefined
  /**
   * Looked up by project id. A project without an entry here can't show a card.
   */
  readonly offices: AppState['offices']
  readonly projectName: (id: string) => string
  /**
   * Takes the project id before the action. The sheet fills it in, so that its content can't act
   * on the wrong project.
   */
  readonly act: Bridge['act']
  readonly onOpenAgent: (projectId: string, agentId: string) => void
  readonly onOpenNote: (projectId: string, noteId: string) => void
  readonly onCloud: (projectId: string, prompt: string) => void
}

/** Shows the card that `openCard` asks for, of any project, over whatever page is open. It stands once. */
export const CardOverlay = (props: CardOverlayProps): ReactNode => {
  const { projectId, offices } = props
  // Undefined means that no sheet is open.
  const [open, setOpen] = useState<OpenCards>()
  const close = (): void => setOpen(undefined)

  // A dialog makes all else inert, so a sheet that is opened over one has to lie inside it.
  const topModal = useTopModal()
  // The modal that was on top when the card was asked for. It is kept from that moment, because
  // the sheet may become the top modal itself once it is open.
  const [host, setHost] = useState<HTMLDialogElement>()
  useAppEvent(OPEN_CARD_EVENT, request => {
    // A request that names no project means the open one. On home there is none to fall back on,
    // so such a request is dropped, as is one without a card id.
    const project = request.projectId ?? projectId
    if (!project || !request.cardId) return
    setOpen(before => opened(before, { ...request, projectId: project }))
    setHost(topModal)
  })
  useAppEvent(TALK_TO_LEAD_EVENT, close)
  useAppEvent(SEE_SITE_EVENT, close)

  // Looked up afresh on every render, so the sheet follows changes to the board.
  const office = open && offices[open.projectId]
  const card = office && cardsById(office.board).get(open.stack.at(-1))
  // The card has left the board, so the sheet closes. Setting state while rendering is allowed
  // here because the condition turns false as soon as `open` is undefined, which ends the repeat.
  // A missing office alone doesn't close it: the sheet just renders nothing meanwhile.
  if (open && office && !card) close()
  const shownId = card?.id
  // Also raised with an undefined id when the sheet closes, so listeners learn that no card is on
  // show.
  useEffect(() => raise(CARD_SHOWN_EVENT, { cardId: shownId }), [shownId])
  // A host that has closed since can't show anything inside it, so the sheet then goes to the
  // body.
  const dialog = host?.open ? host : undefined
  // Needs a list to step through, and no other modal above the place where the sheet lies. Without
  // a host both sides are undefined, which counts as equal.
  useArrowKeys(open?.sequence !== undefined && topModal === dialog, by =>
    setOpen(before => before && stepped(before, by)),
  )
  // Answers for any project by its id. One without an office has an empty board, so the answer is
  // false.
  const isOnBoard = useStable(
    (project: string, cardId: string) => cardsById(offices[project]?.board ?? []).get(cardId) !== undefined,
  )

  if (!open || !office || !card) return null
  // The key is the project, so moving to a card of another project mounts the sheet anew and no
  // state of the former project carries over.
  return createPortal(
    <ProjectSheet
      key={open.projectId}
      {...props}
      {...{ open, office, card, isOnBoard }}
      onChange={setOpen}
    />,
    dialog ?? document.body,
  )
}

type ProjectSheetProps = CardOverlayProps & {
  readonly open: OpenCards
  readonly office: OfficeState
  readonly card: BoardCard
  readonly isOnBoard: (projectId: string, cardId: string) => boolean
  readonly onChange: (change: (open: OpenCards | undefined) => OpenCards | undefined) => void
}

/** All that is inside works on the sheet's project, which needn't be the open one. */
const ProjectSheet = ({
  open: { projectId, stack },
  office,
  card,
  onChange,
  ...frame
}: ProjectSheetProps) => {
  // Decides what the sheet may borrow from the page around it. The folder and the file links
  // belong to the open project, so a card of another one gets neither.
  const isHere = projectId === frame.projectId
  const view = useView()
  const page = useContext(OfficeContext)
  const files = useContext(FileLinkContext)
  const folder = isHere ? page.folder : undefined
  const act = useStable((action: OfficeAction) => frame.act(projectId, action))
  // Memoized because a new object on each render would make everything that reads the context
  // render again.
  const context = useMemo(() => ({ projectId, folder, office, act }), [projectId, folder, office, act])
  const settings = useProjectSettings(projectId, office.settingsRev)
  // A drafted brief shows in its card. It doesn't take the place of another that is open by now.
  const starter = useStarter(projectId)

  const onClose = (): void => onChange(() => undefined)
  // Exists only when there is a card to go back to, which also decides whether the button shows.
  // It drops the last id, so a stack of A, B, C shows B again. The change works on the state at
  // that time, which may be closed already.
  const onBack =
    stack.length > 1 ? () => onChange(open => open && { ...open, stack: open.stack.slice(0, -1) }) : undefined
  // Wraps a way out of the sheet: close first, then go there with the sheet's project id put in
  // front. Without closing, the sheet would stay over the page that was just opened.
  const leaveFor = (go: (projectId: string, id: string) => void) => (id: string) => {
    onClose()
    go(projectId, id)
  }
  const ways = { onClose, onOpenAgent: leaveFor(frame.onOpenAgent), onOpenNote: leaveFor(frame.onOpenNote) }
  const agent = cardAgent(card)
  const task = findTask(tasksById(office.tasks), card.taskId)

  // Goes to the card dialog only; the job page gets `onBack` itself. A card of another project
  // shows that project's name in place of the buttons that lead to the open board or chat.
  const header = (
    <header className="card-sheet-head">
      {onBack && (
        <Button kind="quiet" size="small" icon="arrow-left" tip="Back to the card before" onClick={onBack}>
          Back
        </Button>
      )}
      {isHere ? (
        <>
          <Button
            kind="quiet"
            size="small"
            onClick={() => leaveFor((_, cardId) => openBoard({ cardId }))(card.id)}
          >
            Open in Board
          </Button>
          {/* A card with a task has its way there beside that one's others. */}
          {agent && !task && !teammatesHire(card, office) && (
            <Button kind="quiet" size="small" onClick={() => ways.onOpenAgent(agent)}>
              Open chat
            </Button>
          )}
        </>
      ) : (
        <Chip>{frame.projectName(projectId)}</Chip>
      )}
      <Button icon="close" size="small" label="Close" tip="Close (Esc)" onClick={onClose} />
    </header>
  )
  // Keyed by card, so stepping to another one starts with fresh state and no half-made edit moves
  // along. Opening a related card goes through `opened` with this project's id and names no list.
  return (
    <OfficeContext value={context}>
      <FileLinkContext value={isHere ? files : NO_FILES}>
        {view === 'simple' ? (
          <JobPage key={card.id} {...{ card, office, act, onBack }} {...ways} />
        ) : (
          <CardDialog
            key={card.id}
            variant="sheet"
            {...{ card, projectId, folder, office, settings, act, starter, header }}
            {...ways}
            isOnBoard={cardId => frame.isOnBoard(projectId, cardId)}
            onOpenCard={cardId => onChange(open => opened(open, { projectId, cardId }))}
            onCloud={prompt => frame.onCloud(projectId, prompt)}
          />
        )}
      </FileLinkContext>
    </OfficeContext>
  )
}

/** Files open in the project on screen only. */
const NO_FILES = {}

/** Up and Down step through the list that the card came from, unless something else has a use for them. */
const useArrowKeys = (active: boolean, step: (by: 1 | -1) => void): void => {
  // An effect event sees the latest `step` without being a dependency, so the listener below isn't
  // replaced on every render.
  const pressKey = useEffectEvent((press: KeyboardEvent): void => {
    const { key, target, metaKey, altKey, ctrlKey, defaultPrevented } = press
    if ((key !== 'ArrowDown' && key !== 'ArrowUp') || metaKey || altKey || ctrlKey || defaultPrevented) return
    // In a field the arrows move the cursor or change the choice, so they are left to it.
    if (target instanceof Element && target.closest('input, textarea, select, [contenteditable]')) return
    // Keeps the page from scrolling along with the step.
    press.preventDefault()
    step(key === 'ArrowDown' ? 1 : -1)
  })
  useEffect(() => {
    if (!active) return
    // One function is kept for both calls, since a listener is only removed by the very function
    // that was added.
    const heard = (press: KeyboardEvent): void => pressKey(press)
    window.addEventListener('keydown', heard)
    return () => window.removeEventListener('keydown', heard)
  }, [active])
}
