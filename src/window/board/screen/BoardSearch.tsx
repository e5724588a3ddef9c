/* oxlint-disable jsx-a11y/prefer-tag-over-role -- a field with a list of groups under it has no tags of its own */
import type { KeyboardEvent } from 'react'
import { useId, useMemo, useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import type { OtherProject } from '../../../shared/board/search'
import { searchBoards } from '../../../shared/board/search'
import type { Task } from '../../../shared/tasks/tasks'
import { tasksById } from '../../app/state/taskList'
import { visibleText } from '../../markdown/visibleText'
import { SearchField } from '../../ui/fields/TextField'

type BoardSearchProps = {
  readonly board: readonly BoardCard[]
  /** The sprint whose cards come first. */
  readonly sprintId: string | undefined
  readonly tasks: readonly Task[]
  readonly otherProjects: readonly OtherProject[]
  readonly onOpen: (cardId: string) => void
  /**
   * Called for a row whose group has a projectId; the other rows go to onOpen.
   */
  readonly onOpenOther: (projectId: string, cardId: string) => void
}

/** Of each group. */
const SHOWN = 6

/** Finds cards as the person types, here and in their other projects. */
export const BoardSearch = ({
  board,
  sprintId,
  tasks,
  otherProjects,
  onOpen,
  onOpenOther,
}: BoardSearchProps) => {
  // The stem of the ids in the list: row 3 is `${id}-3`. The field's aria-activedescendant and the
  // scrolling in light both rely on that form.
  const id = useId()
  const [query, setQuery] = useState('')
  const [hasFocus, setHasFocus] = useState(false)
  /** The row that the person went to. Cards that come or move must not put another in its place. */
  const [wanted, setWanted] = useState<string>()
  // Spaces alone don't open the list. Losing the focus closes it but keeps the query, so it opens
  // again when the person comes back to the field.
  const isOpen = hasFocus && query.trim() !== ''
  // No search runs while the list is closed. While it is open, a change to the board, tasks or
  // other projects searches again.
  const groups = useMemo(
    () => (isOpen ? searchBoards(query, { board, sprintId, tasks: tasksById(tasks) }, otherProjects) : []),
    [isOpen, query, board, sprintId, tasks, otherProjects],
  )
  // One numbering runs through all the groups, so that the arrow keys can cross from one to the
  // next. A first group of 9 cards fills places 0 to 5, and the next group starts at 6.
  const rows = groups.flatMap(group =>
    group.cards
      .slice(0, SHOWN)
      .map(found => ({ ...found, group, key: `${group.projectId}/${found.card.id}` })),
  )
  // findIndex gives -1 when no row was chosen or the chosen one is gone, and the first row is then
  // lit. With no rows it is 0 too, which choose copes with.
  const lit = Math.max(
    0,
    rows.findIndex(({ key }) => key === wanted),
  )

  // Does nothing when the place has no row, as when Enter is pressed with nothing found.
  const choose = (place: number): void => {
    const row = rows[place]
    if (!row) return
    if (row.group.projectId) onOpenOther(row.group.projectId, row.card.id)
    else onOpen(row.card.id)
    // An empty query closes the list, though the focus may stay in the field.
    setQuery('')
  }
  // Stops at both ends instead of going round: with 9 rows, down from place 8 asks for 9 and gets
  // 8. It stores the row's key, not its place, so the choice survives a reordering.
  const light = (place: number): void => {
    const next = Math.max(0, Math.min(place, rows.length - 1))
    setWanted(rows[next]?.key)
    // The row is already drawn, lit or not, so there is no need to wait for the next render.
    document.getElementById(`${id}-${next}`)?.scrollIntoView({ block: 'nearest' })
  }
  const pressKey = (press: KeyboardEvent): void => {
    // While an input method is composing, Enter and the arrows belong to it.
    if (press.nativeEvent.isComposing) return
    if (press.key === 'ArrowDown' || press.key === 'ArrowUp')
      light(lit + (press.key === 'ArrowDown' ? 1 : -1))
    else if (press.key === 'Enter') choose(lit)
    else if (press.key === 'Escape' && query) setQuery('')
    else return
    // Reached just by the keys handled above. The rest keep their usual effect, as does Escape in
    // an empty field.
    press.preventDefault()
  }

  // Pressing the mouse on the list must not take the focus: the blur would close the list before
  // the click could choose a row. A group of 9 shows 6 rows and "+3 more".
  return (
    <search className="board-search">
      <SearchField
        role="combobox"
        aria-label="Search cards"
        aria-expanded={rows.length > 0}
        aria-controls={rows.length ? id : undefined}
        aria-activedescendant={rows.length ? `${id}-${lit}` : undefined}
        placeholder="Search this board and your other projects"
        autoComplete="off"
        value={query}
        onChange={typed => {
          setQuery(typed)
          // Other text brings other results, so the light goes back to the first row.
          setWanted(undefined)
        }}
        onKeyDown={pressKey}
        onFocus={() => setHasFocus(true)}
        onBlur={() => setHasFocus(false)}
      />
      {isOpen && !rows.length && (
        <p role="status" className="board-results muted">{`No cards match “${query.trim()}”.`}</p>
      )}
      {rows.length > 0 && (
        // The focus stays in the field, whose keys move through the list.
        <div
          id={id}
          role="listbox"
          aria-label="Cards found"
          tabIndex={-1}
          className="board-results"
          onMouseDown={press => press.preventDefault()}
        >
          {groups.map(group => (
            <div key={group.key} role="group" aria-label={group.label}>
              <p aria-hidden className="board-results-label">
                {group.label}
              </p>
              {rows.map(
                ({ key, card, column, group: own }, place) =>
                  own === group && (
                    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the field has the keys
                    <div
                      key={card.id}
                      id={`${id}-${place}`}
                      role="option"
                      tabIndex={-1}
                      aria-selected={place === lit}
                      data-tip={visibleText(card.title)}
                      onPointerMove={() => setWanted(key)}
                      onClick={() => choose(place)}
                    >
                      <span className="clip">{visibleText(card.title)}</span>
                      {!group.key.startsWith('column:') && <span className="muted small">{column}</span>}
                    </div>
                  ),
              )}
              {group.cards.length > SHOWN && (
                <p className="board-results-more">{`+${group.cards.length - SHOWN} more: narrow the search`}</p>
              )}
            </div>
          ))}
        </div>
      )}
    </search>
  )
}
