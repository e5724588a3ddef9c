/** What the team server told of since the last look. It may tell late, so what is there now is always asked. */
import type { Timestamp } from '../../shared/basics/timestamp'

type Known = { readonly timeOf: (id: string) => Timestamp }

export class Told {
  /** When each record was written. */
  private readonly times = new Map<string, Timestamp>()

  /** A record was written at that time, or deleted. */
  hear(id: string, at: Timestamp = Infinity): void {
    this.times.set(id, Math.max(at, this.times.get(id) ?? at))
  }

  /** Has `look` see to those whose last version isn't `known` here. If it fails, they are seen to the next time. */
  async take(known: Known, look: (ids: readonly string[]) => Promise<void>): Promise<void> {
    const told = [...this.times]
    this.times.clear()
    const news = told.flatMap(([id, at]) => (at > known.timeOf(id) ? id : []))
    try {
      if (news.length) await look(news)
    } catch (error) {
      for (const [id, at] of told) this.hear(id, at)
      throw error
    }
  }
}
