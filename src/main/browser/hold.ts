/** Whose turn it is at a project's browser. An agent keeps it from its first use until its turn ends. */

/** A holder that has left the browser alone for longer may be passed over. */
const HOLD_IDLE_MS = 90_000
const LOOK_EVERY_MS = 10_000

export type BrowserUser = {
  readonly owner: string
  /** As the person reads it. */
  readonly name: string
  /** Hears once, before a wait, who has the browser. */
  readonly onWait: (holder: string) => void
  /** Fires when its turn is stopped. */
  readonly signal: AbortSignal | undefined
}

type Holder = { readonly owner: string; readonly name: string; usedAt: number; calls: number }
type Wait = { readonly owner: string; readonly name: string; readonly end: (holder?: Holder) => void }

export class Hold {
  #holder: Holder | undefined
  /** In the order of arrival. */
  #waiting: readonly Wait[] = []

  /** Does something at the browser once it is the user's. */
  async use<Result>(user: BrowserUser, work: () => Promise<Result>): Promise<Result> {
    const holder = await this.#acquire(user)
    holder.calls++
    try {
      return await work()
    } finally {
      holder.calls--
      holder.usedAt = Date.now()
    }
  }

  /** An owner's turn has ended: it no longer waits, and the next one gets what it held. */
  release(owner: string): void {
    for (const wait of this.#waitsOf(owner)) wait.end()
    if (this.#holder?.owner === owner) this.#handOn()
  }

  async #acquire({ owner, name, onWait, signal }: BrowserUser): Promise<Holder> {
    if (this.#holder?.owner !== owner) this.#passOverIdle()
    const holder = (this.#holder ??= { owner, name, usedAt: Date.now(), calls: 0 })
    if (holder.owner === owner) return holder
    if (signal?.aborted) throw stopped()
    if (!this.#waitsOf(owner).length) onWait(holder.name)
    return new Promise((resolve, reject) => {
      const looking = setInterval(() => this.#passOverIdle(), LOOK_EVERY_MS)
      const leave = (): void => wait.end()
      const wait: Wait = {
        owner,
        name,
        end: granted => {
          clearInterval(looking)
          signal?.removeEventListener('abort', leave)
          this.#waiting = this.#waiting.filter(other => other !== wait)
          if (granted) resolve(granted)
          else reject(stopped())
        },
      }
      signal?.addEventListener('abort', leave)
      this.#waiting = [...this.#waiting, wait]
    })
  }

  #passOverIdle(): void {
    const holder = this.#holder
    if (holder && !holder.calls && Date.now() - holder.usedAt > HOLD_IDLE_MS) this.#handOn()
  }

  /** An agent may make several calls at once, and then waits with each. */
  #handOn(): void {
    const [next] = this.#waiting
    this.#holder = next && { owner: next.owner, name: next.name, usedAt: Date.now(), calls: 0 }
    for (const wait of next ? this.#waitsOf(next.owner) : []) wait.end(this.#holder)
  }

  #waitsOf(owner: string): readonly Wait[] {
    return this.#waiting.filter(wait => wait.owner === owner)
  }
}

const stopped = (): Error => new Error('Stopped while waiting for the browser.')
