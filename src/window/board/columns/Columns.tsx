/*
 * Draws the lanes side by side, with the pointer, key and focus handlers on the one element around
 * them. The columns thus share one held card, one focused card and one flash, and a card can pass
 * from lane to lane. What a move by keys says is read out through the live paragraph.
 */
import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import type { BoardScene } from './CardFace'
import type { Flash } from './Column'
import { Column } from './Column'
import { useCardMoves } from './useCardMoves'
import './columns.css'

type ColumnsProps = {
  /** Those that pass the filters. */
  readonly cards: readonly BoardCard[]
  readonly withReview: boolean
  readonly scene: BoardScene
  readonly flash: Flash | undefined
  readonly onAdd: (column: BoardColumn) => void
}

export const Columns = ({ cards, withReview, scene, flash, onAdd }: ColumnsProps) => {
  const { lanes, held, focusedId, spoken, handlers } = useCardMoves(cards, withReview, scene)
  return (
    <div className="board-columns" {...handlers}>
      {lanes.map(lane => (
        <Column key={lane.id} {...{ lane, scene, held, focusedId, flash, onAdd }} />
      ))}
      <p className="spoken" aria-live="assertive">
        {spoken}
      </p>
    </div>
  )
}
