/** How often each card was started, and how often agents worked on it. */
import type { Crew } from './crew'
import type { Seat } from './seat'

export class Runs {
  readonly #seats: readonly Seat[]
  /** By card: how many runs people have asked for. */
  readonly #asked = new Map<string, number>()

  constructor(seats: readonly Seat[]) {
    this.#seats = seats
  }

  /** Somebody starts a card, on which no other run follows if one is under way that the server can tell them of. */
  start({ members, returning, turns }: Crew, by: Seat, cardId: string): void {
    const isReached = (seat: Seat): boolean => members.includes(seat) && seat.line.state === 'up'
    // One that somebody ended from afar may go on until its computer hears of that.
    const ended = by.office.board.get(cardId)?.stoppedRun
    const isTaken = turns.some(({ seat, turn: { call } }) => {
      const { card, item } = call.asker ?? {}
      const isKnown = isReached(seat) && !returning.has(seat)
      return seat !== by && isKnown && card?.id === cardId && item?.taskId !== ended
    })
    if (isReached(by) && isTaken) return
    this.#asked.set(cardId, (this.#asked.get(cardId) ?? 0) + 1)
  }

  /** The cards that were worked on more often than anybody asked for. */
  surplus(): readonly string[] {
    const runs = new Map<string, Map<string, string>>()
    for (const { name, calls } of this.#seats) {
      for (const { asker } of calls) {
        const { card, item } = asker ?? {}
        if (!card || !item?.taskId) continue
        const known = runs.get(card.id) ?? new Map<string, string>()
        runs.set(card.id, known.set(item.taskId, name))
      }
    }
    return [...runs].flatMap(([cardId, by]) => {
      const asked = this.#asked.get(cardId) ?? 0
      if (by.size <= asked) return []
      return `${cardId} was done ${by.size} times, by agents of ${[...by.values()].join(', ')}, and started ${asked} times.`
    })
  }
}
