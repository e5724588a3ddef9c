/**
 * The office of each project. They open one after another, and whoever asks for one that is still to come has it open at
 * once: to everybody else, all projects are open from the start.
 */
import { setImmediate as nextStep } from 'node:timers/promises'

export class Offices<Office> {
  readonly #open = new Map<string, Office>()
  /** What opens those that are still to come, by the project's id. */
  readonly #due = new Map<string, () => void>()
  #isOpening = false
  #settled = Promise.resolve()
  #settle = (): void => undefined

  /**
   * Resolves when all projects are open and the window can be used. What an opening sets off waits for that: what one
   * project knows, such as a plan that is used up, holds in all of them.
   */
  get settled(): Promise<void> {
    return this.#settled
  }

  /** Has projects open when somebody asks for them, or when it is their turn. Each is opened, or fails, by its step. */
  openLater(steps: ReadonlyMap<string, () => void>): void {
    for (const [id, step] of steps) this.#due.set(id, step)
    this.#settled = new Promise(resolve => {
      this.#settle = resolve
    })
  }

  /** Opens what is still to come, one project after another with room for all else in between, for as long as it may. */
  async openRest(mayGoOn: () => boolean = () => true): Promise<void> {
    for (const id of this.#due.keys()) {
      await nextStep()
      if (!mayGoOn()) return
      this.#openNow(id)
    }
  }

  settle(): void {
    this.#settle()
  }

  /** The app ends: what isn't open stays as it is. */
  leaveRest(): void {
    this.#due.clear()
  }

  /** The offices that are open by now, for news that an opening looks up by itself. */
  get opened(): Iterable<Office> {
    return this.#open.values()
  }

  get size(): number {
    this.#openAll()
    return this.#open.size
  }

  get(projectId: string): Office | undefined {
    this.#openNow(projectId)
    return this.#open.get(projectId)
  }

  has(projectId: string): boolean {
    return this.get(projectId) !== undefined
  }

  values(): Iterable<Office> {
    this.#openAll()
    return this.#open.values()
  }

  [Symbol.iterator](): Iterator<readonly [projectId: string, office: Office]> {
    this.#openAll()
    return this.#open.entries()
  }

  set(projectId: string, office: Office): void {
    this.#open.set(projectId, office)
  }

  delete(projectId: string): void {
    this.#open.delete(projectId)
  }

  clear(): void {
    this.#open.clear()
  }

  #openAll(): void {
    for (const id of this.#due.keys()) this.#openNow(id)
  }

  #openNow(id: string): void {
    const step = this.#due.get(id)
    // One that is opening finds those before it, as each of them did.
    if (!step || this.#isOpening) return
    this.#due.delete(id)
    this.#isOpening = true
    try {
      step()
    } finally {
      this.#isOpening = false
    }
  }
}
