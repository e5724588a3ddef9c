import { useSyncExternalStore } from 'react'
import { recall, remember, storageKey } from '../app/local'

/**
 * What the person has written and not sent, by chat. Local storage has it too, so that no word is lost when the page
 * loads again or the app ends. That goes for a message on its way as well: nobody answers that it arrived, so it is
 * kept until it shows in the chat.
 */
export class Drafts {
  readonly #texts = new Map<string, string>()
  readonly #onTheirWay = new Map<string, string>()
  readonly #watchers = new Set<() => void>()

  /** A chat's unsent text, "" when there is none. */
  get(chatKey: string): string {
    const known = this.#texts.get(chatKey)
    if (known !== undefined) return known
    const stored = recall(storedAs(chatKey)) ?? ''
    this.#texts.set(chatKey, stored)
    return stored
  }

  set(chatKey: string, text: string): void {
    this.#texts.set(chatKey, text)
    this.#store(chatKey)
    for (const watcher of this.#watchers) watcher()
  }

  /** Puts a line below what the person has already written. */
  add(chatKey: string, line: string): void {
    const text = this.get(chatKey).trimEnd()
    this.set(chatKey, text ? `${text}\n${line}` : line)
  }

  /** The text goes to the engine now. What was written since stays. */
  send(chatKey: string, text: string): void {
    const draft = this.get(chatKey)
    this.#onTheirWay.set(chatKey, text)
    this.set(chatKey, draft.startsWith(text) ? draft.slice(text.length) : draft)
  }

  /** What was sent stands in the chat. */
  arrived(chatKey: string): void {
    if (this.#onTheirWay.delete(chatKey)) this.#store(chatKey)
  }

  readonly watch = (watcher: () => void): (() => void) => {
    this.#watchers.add(watcher)
    return () => this.#watchers.delete(watcher)
  }

  #store(chatKey: string): void {
    const texts = [this.#onTheirWay.get(chatKey), this.#texts.get(chatKey)]
    remember(storedAs(chatKey), texts.filter(Boolean).join('\n') || null)
  }
}

const storedAs = (chatKey: string): string => storageKey(`draft:${chatKey}`)

/** A chat's unsent text, as it changes. */
export const useDraft = (drafts: Drafts, chatKey: string): string =>
  useSyncExternalStore(drafts.watch, () => drafts.get(chatKey))
