/** What a card hangs together with: other cards, and scratchpads. */
import { useMemo, useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { Note } from '../../../shared/documents/notes'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import type { Option } from '../../ui/fields/option'
import { Select } from '../../ui/fields/Select'
import { CardTitleLink } from '../status/CardLine'
import type { CardScene } from './cardScene'

export const Relations = (scene: CardScene) => {
  const {
    card,
    office: { board },
    onOpenCard,
  } = scene
  // This direction isn't read from the card itself: it is worked out from the `blockedBy` of all
  // the others. The card's own save can't change it, so these entries have no remove button.
  const blocking = useMemo(
    () => board.filter(({ blockedBy }) => blockedBy?.includes(card.id)),
    [board, card.id],
  )
  return (
    <section>
      <h3>Relations</h3>
      <dl className="card-pairs">
        <dt>Blocked by</dt>
        <Blockers {...scene} />
        <dt>Blocking</dt>
        <dd>
          {blocking.map(other => (
            <CardTitleLink key={other.id} card={other} onOpen={onOpenCard} />
          ))}
          {!blocking.length && <span className="muted">Nothing</span>}
        </dd>
        <dt>Parent card</dt>
        <Parent {...scene} />
      </dl>
    </section>
  )
}

/** Ids of cards that are gone show nothing, and stay in the list. */
const Blockers = ({ card: { id, blockedBy = [] }, office: { board }, save, onOpenCard }: CardScene) => {
  // Leaves out the card itself and all that wait on it, which keeps the choices from closing a
  // circle, and those that block it already.
  const [options, onOpen] = useOnOpening(() => {
    const waiters = withWaiters(id, board)
    return board.filter(other => !waiters.has(other.id) && !blockedBy.includes(other.id))
  })
  return (
    <dd>
      {blockedBy.map(named => {
        // The stored text serves as the key and for removal, so exactly the entry that was found
        // through it goes away.
        const blocker = cardsById(board).named(named)
        return (
          blocker && (
            <span
              key={named}
              className={classes('card-blocker', blocker.column === 'done' && 'card-blocker-done')}
            >
              {blocker.column === 'done' && <Icon name="check" size={12} />}
              <CardTitleLink card={blocker} onOpen={onOpenCard} />
              <Button
                icon="close"
                size="small"
                label="Remove"
                onClick={() => save({ blockedBy: blockedBy.filter(other => other !== named) })}
              />
            </span>
          )
        )
      })}
      <Select
        acts
        quiet
        aria-label="Add a blocker"
        value=""
        options={[{ value: '', label: '+ Add' }, ...options]}
        onOpen={onOpen}
        onChange={added => {
          // The empty value is the "+ Add" entry. The second check is needed because the options
          // date from the last opening, and the card may have gained this blocker since.
          if (added && !blockedBy.includes(added)) save({ blockedBy: [...blockedBy, added] })
        }}
      />
    </dd>
  )
}

/** A card and all that wait on it, also through others. If it waited on one of them, none could ever start. */
const withWaiters = (cardId: string, board: readonly BoardCard[]): ReadonlySet<string> => {
  // Starts with the card itself. With B blocked by A and C blocked by B, asking for A finds B in
  // the first pass and C in the next, giving A, B and C.
  const found = new Set([cardId])
  // This goes on to those that it adds.
  for (const id of found) {
    // A set holds each id once, so the loop ends even when the board already has a circle. It
    // reads the whole board for each id found, which is why it runs on opening and not on
    // rendering.
    for (const { id: other, blockedBy } of board) if (blockedBy?.includes(id)) found.add(other)
  }
  return found
}

const Parent = ({ card, task, office: { board, worktrees }, save }: CardScene) => {
  // Undefined when the card has no parent or the parent is gone. The picker shows "None" in both
  // cases.
  const parent = cardsById(board).get(card.parentId)
  // A card that has a parent itself isn't offered, and a card with children is fixed below, so
  // these choices keep the tree one level deep. The present parent is let through first, even when
  // it is done.
  const [options, onOpen] = useOnOpening(() =>
    board.filter(
      other => other === parent || (other.id !== card.id && !other.parentId && other.column !== 'done'),
    ),
  )
  // Its agent would find itself in another checkout than its work, or in the person's own folder.
  const isFixed =
    card.id in worktrees || isUnderWay(task) || board.some(({ parentId }) => parentId === card.id)
  // The options are empty until the first opening, so the parent has to be added for the picker to
  // show its title. Once they contain it, adding it again would list it twice.
  const isListed = options.some(({ value }) => value === parent?.id)
  return (
    <dd
      data-tip={
        isFixed
          ? "It can't change its parent now."
          : 'Cards under a parent share its branch and land together, as one PR'
      }
    >
      <Select
        acts
        className="card-parent"
        aria-label="Parent card"
        disabled={isFixed}
        value={parent?.id ?? ''}
        options={[
          { value: '', label: 'None' },
          ...(parent && !isListed ? [asOption(parent)] : []),
          ...options,
        ]}
        onOpen={onOpen}
        onChange={parentId => save({ parentId: parentId || undefined })}
      />
    </dd>
  )
}

/** The options of a list that may have thousands, which it gets each time it opens. */
const useOnOpening = (
  cards: () => readonly BoardCard[],
): readonly [readonly Option<string>[], () => void] => {
  // Empty until the list first opens, then a snapshot that lasts until the next opening. Board
  // changes in between don't show in it.
  const [options, setOptions] = useState<readonly Option<string>[]>([])
  return [options, () => setOptions(cards().map(asOption))]
}

/**
 * Asks for an id and a title only, so it serves cards and scratchpads alike.
 */
const asOption = ({ id, title }: Pick<BoardCard, 'id' | 'title'>): Option<string> => ({
  value: id,
  label: title,
})

export const Scratchpads = ({
  card: { id, title, noteIds },
  office: { notes },
  act,
  onOpenNote,
}: CardScene) => {
  // Follows the order of the card's ids. An id without a note yields an empty list, which
  // `flatMap` drops, so notes that are gone leave no gap.
  const linked = noteIds.flatMap(noteId => notes.find(note => note.id === noteId) ?? [])
  const others = notes.filter(note => !noteIds.includes(note.id))
  // A link is changed from the note's side, by sending its new `cardIds`; the card isn't saved
  // here. This card is taken out first and then added if wanted, so linking twice can't store it
  // twice: c1, c2 with c2 linked again stays c1, c2.
  const link = (note: Note, isLinked: boolean): void => {
    const cardIds = note.cardIds.filter(other => other !== id)
    act({ type: 'note_save', note: { id: note.id, cardIds: isLinked ? [...cardIds, id] : cardIds } })
  }
  return (
    <section>
      <h3>Scratchpads</h3>
      {linked.map(note => (
        <div key={note.id} className="card-inline">
          <Icon name="note" />
          <Button kind="link" className="clip" onClick={() => onOpenNote(note.id)}>
            {visibleText(note.title)}
          </Button>
          {note.individual && (
            <span
              className="muted small"
              data-tip="Individual: the agent on this card doesn't get it. Share it from Scratchpads."
            >
              only you
            </span>
          )}
          <Button icon="close" size="small" label="Unlink" onClick={() => link(note, false)} />
        </div>
      ))}
      <div className="card-inline">
        <Select
          acts
          aria-label="Link a scratchpad"
          value=""
          options={[{ value: '', label: 'Link a scratchpad…' }, ...others.map(asOption)]}
          onChange={noteId => {
            // The placeholder's empty value matches no note, so picking it does nothing.
            const note = others.find(other => other.id === noteId)
            if (note) link(note, true)
          }}
        />
        <Button
          kind="quiet"
          onClick={() =>
            act({ type: 'note_save', note: { title, body: `Notes for “${title}”.\n`, cardIds: [id] } })
          }
        >
          New scratchpad for this card
        </Button>
      </div>
    </section>
  )
}
