import type { BoardCard } from '../../src/shared/board/board'

/** A card named like its id, in To do unless it says otherwise. */
export const card = (id: string, rest: Partial<BoardCard> = {}): BoardCard => ({
  id,
  title: id,
  description: '',
  column: 'todo',
  order: 0,
  noteIds: [],
  createdAt: 1,
  updatedAt: 1,
  ...rest,
})
