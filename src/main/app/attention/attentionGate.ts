/**
 * Decides when the person hears of their agents. What needs them is told at once, and once only until it is
 * resolved. What finished waits until its team has settled, so that a burst of finishes makes one notice.
 * Whatever is on screen anyway isn't told.
 */
import type { Project } from '../../../shared/app/projects'
import { after } from '../../basics/timers'

/** One thing for the person to notice. */
export type AttentionItem = {
  readonly project: Project
  readonly agentId: string
  readonly agentName: string
  readonly reason: 'needs_you' | 'finished'
  readonly text: string
  /** What it is about, such as "card:<id>"; the office resolves it by this key. */
  readonly key?: string | undefined
}

/** At least one item; several are always finished ones. */
export type AttentionItems = readonly [AttentionItem, ...AttentionItem[]]

type AttentionOutput = {
  readonly chime: (reason: AttentionItem['reason']) => void
  readonly deliver: (items: AttentionItems) => void
}

/** What the window shows: a project, and the agent whose chat is open there. */
export type OnScreen = { readonly projectId?: string | undefined; readonly agentId?: string | undefined }

export class AttentionGate {
  view: OnScreen = {}
  readonly #output: AttentionOutput
  readonly #focused: () => boolean
  readonly #settleMs: number
  /** Finished items, the latest of each agent. */
  #pending: readonly AttentionItem[] = []
  #cancelFlush: (() => void) | undefined
  /** The projects whose agents are working. */
  readonly #busy = new Set<string>()
  /** What the person was asked about and hasn't resolved. */
  readonly #asked = new Set<string>()

  /** `focused` tells whether the person is looking at the window. */
  constructor(output: AttentionOutput, focused: () => boolean, settleMs: number) {
    this.#output = output
    this.#focused = focused
    this.#settleMs = settleMs
  }

  add(item: AttentionItem): void {
    if (item.reason === 'finished') {
      this.#pending = [...this.#pending.filter(other => !sameAgent(other, item)), item]
      this.#arm()
    } else if (this.#isNew(item) && !this.onScreen(item)) {
      this.#tell([item])
    }
  }

  /** The next item with this key is news again. */
  resolve(projectId: string, key: string): void {
    this.#asked.delete(askedId(projectId, key))
  }

  setBusy(projectId: string, busy: boolean): void {
    if (busy) {
      this.#busy.add(projectId)
      if (this.#pending.some(({ project }) => project.id === projectId)) this.#disarm()
    } else {
      this.#busy.delete(projectId)
      this.#arm()
    }
  }

  /** For a project that is removed: nobody will say that its team has settled, and everything would wait for it. */
  forget(projectId: string): void {
    this.#pending = this.#pending.filter(({ project }) => project.id !== projectId)
    this.setBusy(projectId, false)
  }

  onScreen({ project, agentId }: AttentionItem): boolean {
    const { view } = this
    return this.#focused() && view.projectId === project.id && (!view.agentId || view.agentId === agentId)
  }

  #isNew({ project, key }: AttentionItem): boolean {
    if (!key) return true
    const id = askedId(project.id, key)
    if (this.#asked.has(id)) return false
    this.#asked.add(id)
    return true
  }

  /** Starts the settling anew, unless a team is still at work: then everything waits for it. */
  #arm(): void {
    this.#disarm()
    if (!this.#pending.length || this.#pending.some(({ project }) => this.#busy.has(project.id))) return
    this.#cancelFlush = after(this.#settleMs, () => this.#flush())
  }

  #disarm(): void {
    this.#cancelFlush?.()
  }

  #flush(): void {
    const [first, ...others] = this.#pending.filter(item => !this.onScreen(item))
    this.#pending = []
    if (first) this.#tell([first, ...others])
  }

  #tell(items: AttentionItems): void {
    this.#output.chime(items[0].reason)
    this.#output.deliver(items)
  }
}

const sameAgent = (a: AttentionItem, b: AttentionItem): boolean =>
  a.project.id === b.project.id && a.agentId === b.agentId

/** Some keys, such as "auto-pause", are the same in every project. */
const askedId = (projectId: string, key: string): string => `${projectId} ${key}`
