/** How many versions of one record are remembered. */
const MOST = 20

/** The versions that were sent of some records, oldest first. The server may have taken one, though no answer said so. */
export class Unanswered<Version> {
  private readonly versions = new Map<string, readonly Version[]>()

  of(id: string): readonly Version[] {
    return this.versions.get(id) ?? []
  }

  sending(id: string, version: Version): void {
    this.versions.set(id, [...this.of(id), version].slice(-MOST))
  }

  /** The server answered that it didn't take the last one. */
  refused(id: string): void {
    this.versions.set(id, this.of(id).slice(0, -1))
  }

  /** By now it is known what the server has. */
  settle(id: string): void {
    this.versions.delete(id)
  }

  clear(): void {
    this.versions.clear()
  }
}
