/** People who change the same cards, notes and sprints while the server's news come late, answers get lost and connections break. */
import { vi } from 'vitest'
import type { Table } from '../../../src/main/server/serverCopy'
import { setUserDataFolder } from '../../../src/shell/folders'
import { temporaryFolder } from '../../kit/project'
import { noRows } from '../../kit/standInCopy'
import { Desk } from './desk'

const BEGINNING = '2031-01-06T08:00:00'
const REST_MS = 7
/** Longer than changes are gathered, here and on their way. */
const A_ROUND_MS = 400
const ROUNDS = 6

export class Crowd {
  readonly desks: readonly Desk[]
  /** What somebody typed and nobody has deleted. */
  readonly words = new Set<string>()
  readonly #rows = noRows()
  /** When each row was written that everybody has been told of. */
  readonly #told = new Map<string, number | undefined>()
  #count = 0
  #quietSince = 0

  static async gather(seed: number): Promise<Crowd> {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: new Date(BEGINNING) })
    setUserDataFolder(await temporaryFolder())
    const crowd = new Crowd(['Ana', 'Ben', 'Cleo'].slice(0, seed % 3 ? 2 : 3), seed)
    for (const desk of crowd.desks) await desk.start()
    return crowd
  }

  private constructor(names: readonly string[], seed: number) {
    this.desks = names.map((name, at) => new Desk(name, this.#rows, seed + at + 1, () => this.#tell()))
  }

  next(): number {
    this.#count += 1
    return this.#count
  }

  /** Somebody types a word that nobody else types. */
  write(): string {
    const word = `word${this.next()}.`
    this.words.add(word)
    return word
  }

  /** Whoever deletes a card or a note knows what it says there: what others have just written isn't meant. */
  forget(text: string): void {
    for (const word of this.words.keys()) if (text.includes(word)) this.words.delete(word)
  }

  /** The server tells everybody of what was written since. */
  #tell(): void {
    const now = new Map<string, number>()
    for (const table of ['cards', 'notes', 'sprints'] as const)
      for (const [id, row] of this.#rows[table]) now.set(`${table} ${id}`, Date.parse(row.updated_at))
    for (const key of new Set([...now.keys(), ...this.#told.keys()])) {
      const at = now.get(key)
      if (this.#told.has(key) && this.#told.get(key) === at) continue
      this.#told.set(key, at)
      const [table, id = ''] = key.split(' ')
      for (const desk of this.desks) desk.hear(table as Table, id, at)
    }
  }

  /** A moment passes, too short for anything to get anywhere. */
  async rest(): Promise<void> {
    await vi.advanceTimersByTimeAsync(REST_MS)
  }

  /** All that is under way gets where it can. */
  async settle(): Promise<void> {
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const desk of this.desks) desk.takeNews()
      await vi.advanceTimersByTimeAsync(A_ROUND_MS)
    }
  }

  /** Everybody is in the team and has a network, and nobody does anything. */
  async becalm(): Promise<void> {
    for (const desk of this.desks) {
      desk.line = 'up'
      desk.isLate = false
      desk.setOut(false)
    }
    await Promise.all(this.desks.map(desk => desk.catchUp()))
    await this.settle()
    this.#quietSince = Date.now()
  }

  /** Whether nothing has happened since all got where it could. */
  get isQuiet(): boolean {
    return Date.now() - this.#quietSince <= REST_MS
  }

  async close(): Promise<void> {
    for (const desk of this.desks) desk.close()
    vi.useRealTimers()
  }
}
