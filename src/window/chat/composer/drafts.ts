import { useSyncExternalStore } from 'react'
import { parsedJson } from '../../../shared/basics/parsedJson'
import { recall, remember, storageKey } from '../../app/state/local'
import { windowMap } from '../../app/state/windowMap'

/**
 * What the person has written and not sent, by chat. Local storage has it too, so that no word is lost when the page
 * loads again or the app ends. That goes for a message on its way as well: nobody answers that it arrived.
 */
export class Drafts {
  readonly #texts = new Map<string, string>()
  /** The chats with a message on its way that left from this page. */
  readonly #sending = new Set<string>()
  readonly #watchers = new Set<() => void>()
  /** The chats whose latest text isn't stored yet. */
  readonly #unstored = new Set<string>()

  constructor() {
    // A page that loads again or closes tells of it; only a crash costs the last moment of typing.
    globalThis.addEventListener?.('pagehide', () => this.#store())
  }

  /** A chat's unsent text, "" when there is none. */
  get(chatKey: string): string {
    const known = this.#texts.get(chatKey)
    if (known !== undefined) return known
    const stored = recall(draftOf(chatKey)) ?? ''
    this.#texts.set(chatKey, stored)
    return stored
  }

  set(chatKey: string, text: string): void {
    this.#texts.set(chatKey, text)
    // Storing takes too long to do it at every key.
    if (!this.#unstored.size) setTimeout(() => this.#store(), STORE_MS)
    this.#unstored.add(chatKey)
    for (const watcher of this.#watchers) watcher()
  }

  /** Puts a line below what the person has already written, unless that ends with it. */
  add(chatKey: string, line: string): void {
    const text = this.get(chatKey).trimEnd()
    const before = text.endsWith(line.trimEnd()) ? text.slice(0, -line.trimEnd().length) : text && `${text}\n`
    this.set(chatKey, before + line)
  }

  /** The text goes to the engine now; what was written since stays. `newestId` is as in `showing`. */
  send(chatKey: string, text: string, newestId = ''): void {
    this.#sending.add(chatKey)
    remember(sendingOf(chatKey), `${newestId}\n${text}`)
    const draft = this.get(chatKey)
    this.set(chatKey, draft.startsWith(text) ? draft.slice(text.length) : draft)
    this.#store() // or after a crash the message would be there twice
  }

  /**
   * The newest message of the person in the chat is this one. If it is still the same as before the last was sent,
   * and the page has loaded again since, that one never arrived: the person gets it back.
   */
  showing(chatKey: string, newestId = ''): void {
    const [, before, text = ''] = /^(.*)\n([^]*)$/.exec(recall(sendingOf(chatKey)) ?? '') ?? []
    const arrived = before !== newestId
    if (!arrived && this.#sending.has(chatKey)) return
    this.#sending.delete(chatKey)
    remember(sendingOf(chatKey), null)
    if (!arrived) this.set(chatKey, text + this.get(chatKey))
  }

  readonly watch = (watcher: () => void): (() => void) => {
    this.#watchers.add(watcher)
    return () => this.#watchers.delete(watcher)
  }

  #store(): void {
    for (const chatKey of this.#unstored) remember(draftOf(chatKey), this.get(chatKey) || null)
    this.#unstored.clear()
  }
}

const STORE_MS = 300

const draftOf = (chatKey: string): string => storageKey(`draft:${chatKey}`)
const sendingOf = (chatKey: string): string => storageKey(`sending:${chatKey}`)

/** A chat's unsent text, as it changes. */
export const useDraft = (drafts: Drafts, chatKey: string): string =>
  useSyncExternalStore(drafts.watch, () => drafts.get(chatKey))

/** A `windowMap` of what the person types outside the chats, which outlives the page in the same way. */
export const draftMap = <Value>(name: string, none: Value, isDraft: (stored: unknown) => stored is Value) => {
  const drafts = new Drafts()
  const blank = JSON.stringify(none)
  const keyOf = (key: string): string => `${name}:${key}`
  return windowMap(none, {
    read: key => {
      const stored = parsedJson(drafts.get(keyOf(key)))
      return isDraft(stored) ? stored : null
    },
    write: (key, draft) => {
      const text = JSON.stringify(draft)
      drafts.set(keyOf(key), text === blank ? '' : text)
    },
  })
}
