/**
 * Whose work a folder holds. Drives that come one after another in the same place bring different projects by one path, and
 * nothing of one client may get to the other.
 */
import { isRecord, isText } from '../../../shared/basics/shapes'
import { sameName } from '../../../shared/basics/words'
import { repositoryPlace } from '../../../shared/permissions/webHosts'
import { boardCopy } from '../dataDir'
import { remoteAddresses } from '../gitSettings'
import { readIfThere } from '../readFile'
import { boardPath } from './boardFile'

/** What tells a project's work from others'. */
type Work = {
  /** The ids of its cards. */
  readonly cards: readonly string[]
  /** The repositories that it comes from and goes to, by their places. */
  readonly places: readonly string[]
}

/** Of a project that isn't open, by what is kept of it outside its folder. */
export const workKept = (stateFile: string): Work => {
  const { pushPlaces, cameFrom } = recordIn(stateFile)
  const places = [pushPlaces, isRecord(cameFrom) ? cameFrom.places : undefined].flat().filter(isText)
  return { cards: cardsIn(boardCopy(stateFile)), places }
}

/** Whether a folder has a board with none of the project's cards, or without one, the clone of another repository. */
export const holdsOthersWork = (folder: string, own: Work): boolean => {
  const cards = cardsIn(boardPath(folder))
  if (cards.length && own.cards.length) {
    const known = new Set(own.cards)
    return !cards.some(id => known.has(id))
  }
  return isCloneOf(folder, own) === false
}

/**
 * Whether a folder is a clone of the project's repository; nothing where one of them has no other place. A repository that
 * has moved to another server keeps its name.
 */
export const isCloneOf = (folder: string, { places }: Work): boolean | undefined => {
  const names = remoteAddresses(folder).flatMap(address => nameIn(repositoryPlace(address)))
  const ownNames = places.flatMap(nameIn)
  if (!names.length || !ownNames.length) return undefined
  return names.some(name => ownNames.some(each => sameName(each, name)))
}

/** Whether a folder has some of the project's cards on its board. */
export const holdsWorkOf = (folder: string, { cards }: Work): boolean => {
  const known = new Set(cards)
  return cardsIn(boardPath(folder)).some(id => known.has(id))
}

const nameIn = (place: string | undefined): readonly string[] => place?.split('/').slice(-1) ?? []

const cardsIn = (board: string): readonly string[] => {
  const { cards } = recordIn(board)
  return Array.isArray(cards) ? cards.flatMap(card => (isRecord(card) && isText(card.id) ? card.id : [])) : []
}

/** Whoever needs such a file itself tells the person where it can't be read. */
const recordIn = (file: string): Readonly<Record<string, unknown>> => {
  try {
    const saved: unknown = JSON.parse(readIfThere(file) ?? '')
    return isRecord(saved) ? saved : {}
  } catch {
    return {}
  }
}
