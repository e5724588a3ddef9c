import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useState } from 'react'
import { newId } from '../../../shared/basics/newId'
import { sameValue } from '../../../shared/basics/sameValue'
import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { OtherProject } from '../../../shared/board/search'
import { currentSprint } from '../../../shared/board/sprintChoices'
import { countWaiters } from '../../../shared/board/waitStatus'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { OfficeState } from '../../app/state/officeState'
import { memoOnOffice, sameItems, useSame, useStable } from '../../app/state/stable'
import { tasksById } from '../../app/state/taskList'
import { columnTitle } from '../../markdown/cardLinks'
import { SprintBar } from '../sprints/SprintBar'
import { AutopilotLink } from '../../autopilot/AutopilotLink'
import { ServerAway } from '../../server/ServerAway'
import { useProjectSettings } from '../../settings/useProjectSettings'
import { NewCardDialog } from '../brief/NewCardDialog'
import type { NewCard } from '../brief/newCardForm'
import { CardDialog } from '../card/CardDialog'
import { othersOf, showsReview } from '../cardChoices'
import { cardOwner } from '../cardPeople'
import type { Flash } from '../columns/Column'
import { Columns } from '../columns/Columns'
import { useStarter } from '../start/useStarter'
import { isWriting } from '../../ui/isWriting'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { BoardHead } from './BoardHead'
import { BoardSearch } from './BoardSearch'
import { BranchOffer } from './BranchOffer'
import { filterChoices, filtersInForce, filtersWith, NO_FILTERS, shownCards } from './filters'
import { QuickTodo } from './QuickTodo'
import './screen.css'

type BoardScreenProps = {
  readonly projectId: string
  readonly folder: string
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** A card to open and a sprint to select. The board says when it has, so that the same can be asked again. */
  readonly focusCardId: string | undefined
  readonly focusSprintId: string | undefined
  readonly onFocused: () => void
  readonly otherProjects: readonly OtherProject[]
  readonly onOpenOtherCard: (projectId: string, cardId: string) => void
  readonly onOpenNote: (noteId: string) => void
  readonly onOpenAgent: (agentId: string) => void
  readonly onCloud: (prompt: string) => void
}

const FLASH_MS = 1800

type NewlyAdded = Parameters<typeof filtersWith>[0] & Pick<BoardCard, 'id'>

/** One project's board. It changes nothing itself, and draws only what the engine says. */
const BoardScreen = (props: BoardScreenProps) => {
  const { projectId, folder, office, act, otherProjects, onOpenOtherCard, onOpenNote, onOpenAgent, onCloud } =
    props
  const { board, tasks, agents, sprints } = office
  const settings = useProjectSettings(projectId, `${office.settingsRev}:${useOwners(board)}`)
  const withReview = showsReview(settings, board)

  const [chosen, setFilters] = useState(() => ({
    ...NO_FILTERS,
    sprint: currentSprint(sprints)?.id ?? 'all',
  }))
  const choices = filterChoices(office, settings, withReview)
  const filters = filtersInForce(chosen, choices)
  if (filters.status !== chosen.status) setFilters({ ...chosen, status: filters.status })
  const sprint = sprints.find(({ id }) => id === filters.sprint)
  const cards = useSame(shownCards(office, filters), sameItems)

  const [open, setOpen] = useState<{ readonly id: string; readonly editing: boolean | undefined }>()
  const [adding, setAdding] = useState<BoardColumn>()
  /** The cards whose Start has drafted a brief that the person has yet to see. They open one after another. */
  const [drafted, setDrafted] = useState<readonly string[]>([])
  const [flash, setFlash] = useState<Flash>()
  /** The quick to-do that was just added. */
  const [todoId, setTodoId] = useState<string>()
  const onOpen = useStable((id: string, editing?: boolean) => setOpen({ id, editing }))
  const onShow = useStable((id: string) => {
    setFilters({ ...NO_FILTERS, onlySprint: chosen.onlySprint })
    setFlash({ id })
  })
  useEffect(() => {
    if (!flash) return
    const timer = setTimeout(() => setFlash(undefined), FLASH_MS)
    return () => clearTimeout(timer)
  }, [flash])
  useFocusRequest(props, onOpen, id => setFilters({ ...chosen, sprint: id }))

  const starter = useStarter(projectId, id => {
    if (!open && !adding && isWriting()) return
    if (id !== open?.id) setDrafted(before => [...before.filter(other => other !== id), id])
  })
  const people = useMemo(() => othersOf(settings), [settings])
  const waiters = useMemo(() => countWaiters(board, tasksById(tasks)), [board, tasks])
  const scene = useMemo(
    () => ({ office, folder, people, waiters, act, starter, onOpen, onShow }),
    [office, folder, people, waiters, act, starter, onOpen, onShow],
  )
  const isOnBoard = useStable((id: string) => cardsById(board).get(id) !== undefined)

  /** Out of sight, a new card would seem not to have been added. */
  const reveal = (card: NewlyAdded): void => {
    const wider = filtersWith(card, filters)
    if (sameValue(wider, filters)) return
    setFilters(wider)
    setFlash({ id: card.id })
  }
  // The engine's answer may come before its card does.
  const todo = cardsById(board).get(todoId)
  if (todo) {
    setTodoId(undefined)
    reveal(todo)
  }

  const addCard = (column: BoardColumn, card: NewCard, start = false): void => {
    const id = newId()
    const sprintId = sprint?.status === 'closed' ? undefined : sprint?.id
    const added = { ...card, id, column, sprintId }
    act({ type: 'card_save', card: added })
    if (start) void starter.startAdded({ ...card, id })
    else if (!card.assignee) act({ type: 'card_plan', id })
    setAdding(undefined)
    reveal(added)
  }
  const leaveFor = (go: (id: string) => void) => (id: string) => {
    setOpen(undefined)
    go(id)
  }
  const openCard = cardsById(board).get(open?.id)
  useFocusOnCard(openCard?.id)
  // One that comes back later, as with a switch of branch, doesn't open by itself.
  if (open && !openCard) setOpen(undefined)
  // It waits for what the person has open, or they would type on into the wrong card.
  const next = adding ? undefined : drafted.find(id => !open || open.id === id)
  if (next !== undefined) {
    setDrafted(drafted.filter(id => id !== next))
    if (!open) onOpen(next)
  }

  return (
    <main className="board">
      <BoardHead
        {...{ projectId, office, act, filters, choices, sprint, onOpenAgent }}
        onFilters={setFilters}
        onAdd={() => setAdding('todo')}
      />
      <ServerAway office={office} />
      {office.git && <BranchOffer {...{ projectId, settings }} />}
      <div className="board-tools">
        <QuickTodo {...{ projectId, sprints }} shown={sprint} onAdded={setTodoId} />
        <BoardSearch
          {...{ board, tasks, otherProjects, onOpen }}
          sprintId={(sprint ?? currentSprint(sprints))?.id}
          onOpenOther={onOpenOtherCard}
        />
      </div>
      <AutopilotLink office={office} />
      {sprint && <SprintBar key={sprint.id} {...{ sprint, office, act }} />}
      <Columns {...{ cards, withReview, scene, flash }} onAdd={setAdding} />

      {adding && (
        <NewCardDialog
          {...{ projectId, agents, board }}
          columnTitle={columnTitle(adding) ?? adding}
          defaultAgent={agents.find(({ id }) => id === filters.who)?.id}
          onAdd={card => addCard(adding, card)}
          onAddAndStart={card => addCard('todo', card, true)}
          onUpdateExisting={(targetId, { title, description }) => {
            act({ type: 'card_merge', targetId, title, description })
            setAdding(undefined)
            onOpen(targetId)
          }}
          onClose={() => setAdding(undefined)}
        />
      )}
      {openCard && (
        <CardDialog
          key={openCard.id}
          {...{ projectId, folder, office, settings, act, starter, isOnBoard, onCloud }}
          card={openCard}
          startEditing={open?.editing}
          onClose={() => setOpen(undefined)}
          onOpenCard={onOpen}
          onOpenNote={leaveFor(onOpenNote)}
          onOpenAgent={leaveFor(onOpenAgent)}
        />
      )}
    </main>
  )
}

/** The board reads no chat, so chat never redraws it. */
export const BoardView = memoOnOffice(BoardScreen, ['messages', 'olderMessages', 'docOpened'])

/** A text that changes when cards come or go, or get an owner: a teammate may have joined with them. */
const useOwners = (board: readonly BoardCard[]): string =>
  useMemo(
    () => `${board.length}:${[...new Set(board.map(card => cardOwner(card) ?? ''))].toSorted().join()}`,
    [board],
  )

/** Gives the focus to a card once its dialog has closed. That finds only where the card was when it opened. */
const useFocusOnCard = (openId: string | undefined): void =>
  useEffect(() => {
    if (openId === undefined) return
    return () => {
      const title = document.querySelector<HTMLElement>(
        `[data-card="${CSS.escape(openId)}"] .board-card-title`,
      )
      takeLostFocus(title)
      // React hears nothing while it takes a dialog away, so the columns don't know yet who has the focus.
      if (title === document.activeElement) title?.dispatchEvent(new FocusEvent('focusin', { bubbles: true }))
    }
  }, [openId])

/** Follows each request for a card or a sprint once. */
const useFocusRequest = (
  { focusCardId, focusSprintId, onFocused }: BoardScreenProps,
  openCard: (id: string) => void,
  selectSprint: (id: string) => void,
): void => {
  const follow = useEffectEvent((cardId: string | undefined, sprintId: string | undefined): void => {
    if (cardId) openCard(cardId)
    if (sprintId) selectSprint(sprintId)
    onFocused()
  })
  useLayoutEffect(() => {
    if (focusCardId || focusSprintId) follow(focusCardId, focusSprintId)
  }, [focusCardId, focusSprintId])
}
