/**
 * What was sent to the team server and hasn't come back live yet. Changes come in the order in which the server took
 * them, so until then whatever others did to the same record came before, and is overwritten there.
 */
import type { Timestamp } from '../../shared/basics/timestamp'

/** How long the server may take to tell. It may also leave a change out. */
const ECHO_MS = 10_000

type Writes = { readonly count: number; readonly until: Timestamp }

export class Unheard {
  private readonly writes = new Map<string, Writes>()

  sending(ids: readonly string[]): void {
    for (const id of ids) this.writes.set(id, { count: this.countOf(id) + 1, until: Infinity })
  }

  /** The server took them, or refused. */
  sent(ids: readonly string[]): void {
    const until = Date.now() + ECHO_MS
    for (const id of ids) if (this.has(id)) this.writes.set(id, { count: this.countOf(id), until })
  }

  heard(id: string): void {
    const count = this.countOf(id) - 1
    if (count > 0) this.writes.set(id, { count, until: this.writes.get(id)?.until ?? 0 })
    else this.writes.delete(id)
  }

  /** Changes are only heard from now on: what was written before doesn't come. */
  live(): void {
    for (const [id, { until }] of this.writes) if (until !== Infinity) this.writes.delete(id)
  }

  has(id: string): boolean {
    return this.countOf(id) > 0
  }

  private countOf(id: string): number {
    const { count, until } = this.writes.get(id) ?? { count: 0, until: 0 }
    return Date.now() < until ? count : 0
  }
}
