/**
 * Decides when the person hears of their agents. What needs them is told in a moment, and once only until it is
 * resolved. What finished waits until its team has settled, unless the person waits for that reply. So a burst of
 * either makes one notice. Whatever is on screen anyway isn't told.
 */
import type { Project } from '../../../shared/app/projects'
import { after } from '../../basics/timers'

/** One thing for the person to notice. */
export type AttentionItem = {
  readonly project: Project
  readonly agentId: string
  readonly agentName: string
  readonly reason: 'needs_you' | 'finished' | 'stopped'
  readonly text: string
  /** What it is about, such as "card:<id>"; the office resolves it by this key. */
  readonly key?: string | undefined
  /** It is the reply to what the person wrote, and waits for no other agent's work. */
  readonly isReply?: boolean | undefined
}

/** At least one item; several have one reason. */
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
  /** What needs the person and was just said: more of the same turn may follow. */
  #needs: readonly AttentionItem[] = []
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
      if (!this.#needs.length) after(GATHER_MS, () => this.#tellNeeds())
      this.#needs = [...this.#needs, item]
    }
  }

  /** The next item with this key is news again. */
  resolve(projectId: string, key: string): void {
    this.#asked.delete(askedId(projectId, key))
    this.#needs = this.#needs.filter(need => need.project.id !== projectId || need.key !== key)
  }

  setBusy(projectId: string, busy: boolean): void {
    if (busy) this.#busy.add(projectId)
    else this.#busy.delete(projectId)
    if (!busy && this.#pending.some(({ project }) => project.id === projectId)) this.#arm()
  }

  /** For a project that is removed. */
  forget(projectId: string): void {
    this.#pending = this.#pending.filter(({ project }) => project.id !== projectId)
    this.#busy.delete(projectId)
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

  /** Starts the settling anew. */
  #arm(): void {
    this.#cancelFlush?.()
    this.#cancelFlush = after(this.#settleMs, () => this.#flush())
  }

  /** Tells of what has settled. The rest waits until its own team says that it is done. */
  #flush(): void {
    const isSettled = ({ project, isReply }: AttentionItem) => isReply || !this.#busy.has(project.id)
    const settled = this.#pending.filter(isSettled)
    this.#pending = this.#pending.filter(item => !isSettled(item))
    this.#tellUnseen(settled)
  }

  #tellNeeds(): void {
    const needs = this.#needs
    this.#needs = []
    this.#tellUnseen(needs)
  }

  #tellUnseen(items: readonly AttentionItem[]): void {
    const [first, ...others] = items.filter(item => !this.onScreen(item))
    if (first) this.#tell([first, ...others])
  }

  #tell(items: AttentionItems): void {
    this.#output.chime(items[0].reason)
    this.#output.deliver(items)
  }
}

/** How long the first of several asks waits for the others, unnoticed by anyone. */
const GATHER_MS = 300

const sameAgent = (a: AttentionItem, b: AttentionItem): boolean =>
  a.project.id === b.project.id && a.agentId === b.agentId

/** Some keys, such as "auto-pause", are the same in every project. */
const askedId = (projectId: string, key: string): string => `${projectId} ${key}`
