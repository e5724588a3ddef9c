/** Lanes: which cards can run side by side, by the files that they name and the cards that they come after. */
import type { Overlap } from '../board/touches'
import { lastPart, overlap } from '../board/touches'

export type LaneCard = {
  readonly id: string
  readonly title: string
  readonly files?: readonly string[] | undefined
  readonly after?: readonly string[] | undefined
  /** Its files count as the folders they are in. */
  readonly cautious?: boolean
}

type Lanes = {
  /** The cards of one round can run at the same time. */
  readonly rounds: readonly (readonly LaneCard[])[]
  /** By a card's id, the first clash that kept it out of an earlier round, in words. */
  readonly waits: ReadonlyMap<string, string>
}

type Hot = readonly string[] | undefined

/** Puts each card into the earliest round that has room for it. A card that is listed later holds nobody back. */
export const planLanes = (cards: readonly LaneCard[], slots: number, hot?: Hot): Lanes => {
  const { place, ...lanes } = emptyLanes(slots, hot)
  for (const card of cards) place(card)
  return lanes
}

/** How many of the cards can run at once. */
export const width = (cards: readonly LaneCard[], slots: number, hot?: Hot): number => {
  const { place } = emptyLanes(slots, hot)
  let widest = 0
  for (const card of cards) {
    widest = Math.max(widest, place(card))
    if (widest >= slots) break
  }
  return widest
}

/** Lanes in one line: "Together: A + B · then C (after “A” (both touch menu.md))". One card has none. */
export const lanesLine = (cards: readonly LaneCard[], slots: number): string | undefined => {
  if (cards.length < 2) return undefined
  const { rounds, waits } = planLanes(
    cards.map(card => ({ ...card, cautious: false })),
    slots,
  )
  const named = ({ id, title }: LaneCard): string => (waits.has(id) ? `${title} (${waits.get(id)})` : title)
  const opening = rounds[0]?.length === 1 ? 'First: ' : 'Together: '
  return opening + rounds.map(round => round.map(named).join(' + ')).join(' · then ')
}

/** `place` gives how many cards the round has that took the card. */
const emptyLanes = (slots: number, hot: Hot): Lanes & { readonly place: (card: LaneCard) => number } => {
  const rounds: LaneCard[][] = []
  const waits = new Map<string, string>()
  const roundOf = new Map<string, number>()
  /** The rounds that are full, or have a card that runs alone. */
  const closed = new Set<readonly LaneCard[]>()
  const searched = new Map<string, number>()

  const clashOf = (other: LaneCard, { files, cautious }: Pick<LaneCard, 'files' | 'cautious'>) =>
    overlap(other.files, files, { hot, cautious: { a: other.cautious, b: cautious } })

  /** Rounds only fill, so the search for the first that could take a file goes on where it last ended. */
  const firstOpenTo = (file: string): number => {
    const refuses = (round: readonly LaneCard[] | undefined): boolean =>
      round !== undefined &&
      (closed.has(round) || round.some(other => 'on' in (clashOf(other, { files: [file] }) ?? {})))
    let at = searched.get(file) ?? 0
    while (refuses(rounds[at])) at++
    searched.set(file, at)
    return at
  }

  const place = (card: LaneCard): number => {
    const runsAlone = 'unknown' in (overlap(card.files, card.files) ?? {})
    const fits = (round: readonly LaneCard[]): boolean => {
      for (const other of round) {
        const clash = clashOf(other, card)
        if (!clash) continue
        if (!waits.has(card.id)) waits.set(card.id, waitText(other, clash))
        return false
      }
      return round.length < slots
    }
    const earliest = Math.max(0, ...(card.after ?? []).map(id => (roundOf.get(id) ?? -1) + 1))
    const likely = runsAlone ? rounds.length : Math.max(0, ...(card.files ?? []).map(firstOpenTo))
    // The rounds before that are looked at only for the first clash, which is told.
    const found = rounds.findIndex(
      (round, at) => at >= earliest && (at >= likely || !waits.has(card.id)) && fits(round),
    )
    const round = rounds[found] ?? []
    roundOf.set(card.id, found < 0 ? rounds.push(round) - 1 : found)
    if (round.push(card) >= slots || runsAlone) closed.add(round)
    return round.length
  }
  return { rounds, waits, place }
}

const waitText = ({ title }: LaneCard, clash: Overlap): string =>
  `after “${title}” (${'on' in clash ? `both touch ${lastPart(clash.on)}` : 'no files listed'})`
