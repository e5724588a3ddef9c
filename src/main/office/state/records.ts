/** Records by id, in the order they were added. A changed record is a new object in the old one's place. */
export class Records<T extends { readonly id: string }> implements Iterable<T> {
  private readonly byId = new Map<string, T>()
  private listed: readonly T[] | undefined

  constructor(records: Iterable<T> = []) {
    for (const record of records) this.byId.set(record.id, record)
  }

  /** Takes an id that may be missing, since nearly every id here is an optional field of another record. */
  get(id: string | undefined): T | undefined {
    return id === undefined ? undefined : this.byId.get(id)
  }

  /** Adds a record at the end, or puts it in the place of the one with its id. */
  put(record: T): void {
    this.byId.set(record.id, record)
    this.listed = undefined
  }

  delete(id: string): boolean {
    this.listed = undefined
    return this.byId.delete(id)
  }

  /** Puts other records in the place of all. */
  replaceAll(records: Iterable<T>): void {
    const next = [...records]
    for (const id of this.byId.keys()) this.delete(id)
    for (const record of next) this.put(record)
  }

  get size(): number {
    return this.byId.size
  }

  get ids(): readonly string[] {
    return [...this.byId.keys()]
  }

  /** All records: the same list until one of them changes. */
  get list(): readonly T[] {
    return (this.listed ??= [...this.byId.values()])
  }

  [Symbol.iterator](): Iterator<T> {
    return this.byId.values()
  }
}
