/*
 * Shows the line of facts above a note's text: a warning while its file can't be written, and when
 * it was edited and by which agent. In the developer view the linked cards follow as chips, with a
 * menu to link one more. Linking goes out through `act` as a save of the note.
 */
import { memo } from 'react'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { Chip } from '../../ui/signs/Chip'
import { timeAgo } from '../../ui/format'
import { Select } from '../../ui/fields/Select'
import { useNow } from '../../ui/useNow'

type NoteFactsProps = Pick<OfficeState, 'board' | 'agents'> & {
  readonly note: Note
  /** Its file can't be written. */
  readonly isUnsaved: boolean
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard: (cardId: string) => void
}

/** Who changed a note last and when, and its cards. */
export const NoteFacts = memo(({ note, isUnsaved, board, agents, act, onOpenCard }: NoteFactsProps) => {
  const { id, cardIds, updatedAt, updatedBy } = note
  const now = useNow()
  const isAdvanced = useView() === 'developer'
  // Undefined when no agent has the id in `updatedBy`; the line then gives the time without a
  // name.
  const agent = agents.find(agent => agent.id === updatedBy)
  // Splits the board in two: cards in the set become chips, the rest are offered for linking. An
  // id that is no longer on the board shows up in neither.
  const linked = new Set(cardIds)
  const others = board.filter(card => !linked.has(card.id))
  return (
    <div className="note-facts">
      {isUnsaved && (
        <p className="note-unsaved" role="alert">
          {`This can't be saved to its file now. ${PRODUCT_NAME} keeps the text and tries again.`}
        </p>
      )}
      <p>{`Edited ${timeAgo(updatedAt, now)}${agent ? ` by ${agent.name}` : ''}`}</p>
      {isAdvanced &&
        board
          .filter(card => linked.has(card.id))
          .map(card => (
            <Chip key={card.id} icon="board" data-tip={card.title} onClick={() => onOpenCard(card.id)}>
              <span className="clip">{card.title}</span>
            </Chip>
          ))}
      {isAdvanced && others.length > 0 && (
        <Select
          quiet
          acts
          aria-label="Link card"
          value=""
          options={[NO_CARD, ...others.map(({ id, title }) => ({ value: id, label: title }))]}
          onChange={cardId => {
            // The empty value is that of `NO_CARD` and links nothing. The list is sent whole, with
            // the new id at its end, so `[a, b]` and `c` give `[a, b, c]`.
            if (cardId) act({ type: 'note_save', note: { id, cardIds: [...cardIds, cardId] } })
          }}
        />
      )}
    </div>
  )
})

const NO_CARD = { value: '', label: '+ Link card' }
