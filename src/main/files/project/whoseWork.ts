/** Whose work a folder holds: its place and even its name may be another folder's by now. */
import { isRecord, isText } from '../../../shared/basics/shapes'
import { boardCopy } from '../dataDir'
import { readIfThere } from '../readFile'
import { boardPath } from './boardFile'

/** The ids of a project's cards, by the copy of its board that is kept outside its folder. */
export const cardsKept = (stateFile: string): readonly string[] => cardsIn(boardCopy(stateFile))

/** Whether a folder has some of these cards on its board. */
export const holdsWorkOf = (folder: string, cards: () => readonly string[]): boolean => {
  const found = cardsIn(boardPath(folder))
  const known = new Set(found.length ? cards() : [])
  return found.some(id => known.has(id))
}

/** Whoever needs such a file itself tells the person where it can't be read. */
const cardsIn = (board: string): readonly string[] => {
  try {
    const saved: unknown = JSON.parse(readIfThere(board) ?? '')
    const cards = isRecord(saved) && Array.isArray(saved.cards) ? saved.cards : []
    return cards.flatMap(card => (isRecord(card) && isText(card.id) ? card.id : []))
  } catch {
    return []
  }
}
