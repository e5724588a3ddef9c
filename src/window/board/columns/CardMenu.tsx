/*
 * Holds the menu on a card, with its moves, people, copy and deletion. Entries is a small set of
 * pages: the main one opens the others in place, and each of them leads back by its first line or
 * its Cancel. Nothing is changed here directly; each choice becomes an action passed to act, with
 * the patches for people worked out by cardPeople. Opening, editing and starting early are left to
 * the caller.
 */
import { useState } from 'react'
import { newId } from '../../../shared/basics/newId'
import type { BoardCard, BoardColumn, CardPatch } from '../../../shared/board/board'
import type { Person } from '../../../shared/board/people'
import { openBlockers } from '../../../shared/board/waitStatus'
import type { OfficeAction } from '../../../shared/channels/actions'
import { canStart } from '../../../shared/tasks/startable'
import { isFinished } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { columnTitle } from '../../markdown/cardLinks'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { MenuItem, MenuLine } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'
import type { Option } from '../../ui/fields/option'
import { ownerChoices, workerChoices } from '../cardChoices'
import { agentPatch, cardAgent, cardOwner, ownerPatch, stopsWithCard } from '../cardPeople'

type CardMenuProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly people: readonly Person[]
  readonly act: (action: OfficeAction) => void
  readonly onOpen: () => void
  readonly onEdit: () => void
  /** Starts the card before those that it is blocked by are done. */
  readonly onStartAnyway?: () => void
}

/** A card's quick actions, without opening it. */
export const CardMenu = (props: CardMenuProps) => (
  <MenuButton
    icon="more"
    size="small"
    className="board-card-more"
    label={`Card menu: ${props.card.title}`}
    tip="More"
    align="end"
    menu={<Entries {...props} />}
  />
)

/**
 * The order is that of the menu. Review isn't offered, so for a card in that column no line is
 * checked.
 */
const MOVE_TO: readonly BoardColumn[] = ['todo', 'backlog', 'doing', 'done']

/**
 * The capitalized names are also shown as the heading of their page, so renaming one changes what
 * people read.
 */
type Page = 'main' | 'Move to' | 'Owner' | 'Agent' | 'delete'

const Entries = ({ card, office, people, act, onOpen, onEdit, onStartAnyway }: CardMenuProps) => {
  const [page, setPage] = useState<Page>('main')
  const { id } = card
  // Sends the id and the changed fields only, not the whole card.
  const save = (patch: CardPatch): void => act({ type: 'card_save', card: { id, ...patch } })
  // Builds a page of choices with the way back on top. The current value is checked, and picking
  // it again does nothing, so no needless save or move is sent.
  const list = <Value extends string>(
    options: readonly Option<Value>[],
    now: string,
    pick: (value: Value) => void,
  ) => (
    <>
      <MenuItem stay icon="arrow-left" onClick={() => setPage('main')}>
        {page}
      </MenuItem>
      {options.map(({ value, label }) => (
        <MenuItem key={value} checked={value === now} onClick={() => value !== now && pick(value)}>
          {label}
        </MenuItem>
      ))}
    </>
  )

  if (page === 'Move to') {
    const columns = MOVE_TO.map(column => ({ value: column, label: columnTitle(column) ?? column }))
    return list(columns, card.column, column => act({ type: 'card_move', id, column }))
  }
  // The owner shown may be the person in the agent's place. If Ann holds that place and no owner
  // is named, Ann is checked; picking Ben saves him as owner and empties her place.
  if (page === 'Owner')
    return list(ownerChoices(people), cardOwner(card) ?? '', owner => save(ownerPatch(card, owner)))
  // The reverse case: if Ann holds the place and no owner is named, picking an agent puts it there
  // and makes her the owner in the same save. A named owner stays untouched.
  if (page === 'Agent') {
    return list(workerChoices(office.agents), cardAgent(card) ?? '', agent => save(agentPatch(card, agent)))
  }
  // Deleting takes a second step, with the focus meant for Cancel. The middle sentence drops out
  // when no work would stop, which filter sees to before the join.
  if (page === 'delete') {
    return (
      <div role="alertdialog" aria-label="Delete this card?" className="board-card-delete">
        <p>
          {[`Delete “${visibleText(card.title)}”?`, stopsWithCard(card, office), "This can't be undone."]
            .filter(Boolean)
            .join(' ')}
        </p>
        <div>
          <Button kind="quiet" size="small" data-autofocus onClick={() => setPage('main')}>
            Cancel
          </Button>
          <Button size="small" kind="danger" onClick={() => act({ type: 'card_delete', id })}>
            Delete
          </Button>
        </div>
      </div>
    )
  }

  // Reached only on the main page. No hook may be added from here on, since the pages above return
  // earlier.
  const tasks = tasksById(office.tasks)
  return (
    <>
      <MenuItem onClick={onOpen}>Open</MenuItem>
      <MenuItem onClick={onEdit}>Edit</MenuItem>
      {onStartAnyway && canStart(card, tasks) && openBlockers(card, office.board).length > 0 && (
        <MenuItem tip="Start it now, before the cards it's waiting on are done" onClick={onStartAnyway}>
          Start anyway
        </MenuItem>
      )}
      {card.waiting && card.column !== 'done' && (
        <MenuItem
          tip="Go on now, without the cards it's waiting on"
          onClick={() => act({ type: 'wait_stop', id })}
        >
          Stop waiting
        </MenuItem>
      )}
      <MenuItem stay onClick={() => setPage('Move to')}>
        Move to…
      </MenuItem>
      <MenuItem stay onClick={() => setPage('Owner')}>
        Assign owner
      </MenuItem>
      {!isFinished(card, tasks) && (
        <MenuItem stay onClick={() => setPage('Agent')}>
          Delegate to agent
        </MenuItem>
      )}
      <MenuItem onClick={() => copiesOf(card).forEach(patch => act({ type: 'card_save', card: patch }))}>
        Duplicate
      </MenuItem>
      <MenuItem
        tip="Copies the card's title and id; pasted in a chat, it opens the card"
        onClick={() => void navigator.clipboard.writeText(`${card.title} (${id})`)}
      >
        Copy link
      </MenuItem>
      <MenuLine />
      <MenuItem stay danger onClick={() => setPage('delete')}>
        Delete
      </MenuItem>
    </>
  )
}

/** The saves that make a card's copy. A new card takes no owner, so that comes in a second one. */
const copiesOf = (card: BoardCard): readonly CardPatch[] => {
  // Only what describes the work is copied. The task, the blockers, the worktree and the pull
  // request belong to the first card's own run and stay behind.
  const { description, assignee, sprintId, problem, solution, doneWhen, files, scope, reviewer, estimate } =
    card
  // Made here and not left to the receiver, because the second save has to name the same card as
  // the first.
  const id = newId()
  const owner = cardOwner(card)
  const copy: CardPatch = {
    id,
    title: `${card.title} (copy)`,
    column: card.column === 'doing' || card.column === 'review' ? 'todo' : card.column,
    description,
    problem,
    solution,
    doneWhen,
    files,
    scope,
    assignee,
    reviewer,
    sprintId,
    estimate,
  }
  // The order matters, as the card must exist before its owner is saved. A card owned by “me”
  // gives two saves; one without an owner or a person in the agent's place gives one.
  return owner ? [copy, { id, owner }] : [copy]
}
