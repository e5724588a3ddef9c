/**
 * Reply text while it streams in. It changes many times a second, so it stays out of the app state: a
 * chunk redraws only the components that show its agent.
 */
import { useCallback, useSyncExternalStore } from 'react'
import { idRecord, withEntry, withoutEntry } from './idRecord'
import type { IdRecord } from './idRecord'

/** The agents of one project that have text streaming in. The same record until one starts or ends. */
export type Typing = IdRecord<true>

type Listener = () => void

export type Streaming = {
  /** The agent's text so far, "" when none is streaming in. */
  readonly get: (projectId: string, agentId: string) => string
  readonly append: (projectId: string, agentId: string, chunk: string) => void
  readonly clear: (projectId: string, agentId: string) => void
  readonly typing: (projectId: string) => Typing
  /** Each gives a function that ends the subscription. */
  readonly subscribe: (projectId: string, agentId: string, listener: Listener) => () => void
  readonly subscribeTyping: (projectId: string, listener: Listener) => () => void
  /** Tells the listeners of everything that changed since the last time. */
  readonly notify: () => void
}

const NOBODY: Typing = Object.freeze(idRecord<true>())

export const createStreaming = (): Streaming => {
  const texts = new Map<string, string>()
  const typing = new Map<string, Typing>()
  const listeners = new Map<string, Set<Listener>>()
  const changed = new Set<string>()

  const setText = (projectId: string, agentId: string, text: string): void => {
    const key = textKey(projectId, agentId)
    if (text === (texts.get(key) ?? '')) return
    if (text) texts.set(key, text)
    else texts.delete(key)
    changed.add(key)

    const before = typing.get(projectId) ?? NOBODY
    if (Boolean(text) === Object.hasOwn(before, agentId)) return
    const now = text ? withEntry(before, agentId, true) : withoutEntry(before, agentId)
    typing.set(projectId, Object.freeze(now))
    changed.add(typingKey(projectId))
  }

  const listen = (key: string, listener: Listener): (() => void) => {
    const those = listeners.get(key) ?? new Set()
    listeners.set(key, those.add(listener))
    return () => {
      those.delete(listener)
      if (!those.size && listeners.get(key) === those) listeners.delete(key)
    }
  }

  const get: Streaming['get'] = (projectId, agentId) => texts.get(textKey(projectId, agentId)) ?? ''

  return {
    get,
    append: (projectId, agentId, chunk) => setText(projectId, agentId, get(projectId, agentId) + chunk),
    clear: (projectId, agentId) => setText(projectId, agentId, ''),
    typing: projectId => typing.get(projectId) ?? NOBODY,
    subscribe: (projectId, agentId, listener) => listen(textKey(projectId, agentId), listener),
    subscribeTyping: (projectId, listener) => listen(typingKey(projectId), listener),
    notify: () => {
      const keys = [...changed]
      changed.clear()
      for (const key of keys) {
        // A listener may add or remove others, who are told the next time.
        for (const listener of Array.from(listeners.get(key) ?? [])) listener()
      }
    },
  }
}

/** Ids hold no line feed and an agent's is never empty, so the two kinds of key can't meet. */
const textKey = (projectId: string, agentId: string): string => `${projectId}\n${agentId}`
const typingKey = (projectId: string): string => `${projectId}\n`

/** The window's one store of streamed text. */
export const streaming = createStreaming()

/** The text that is streaming in from an agent, "" when there is none or no agent is given. */
export const useStreaming = (projectId?: string, agentId?: string): string => {
  const subscribe = useCallback(
    (listener: Listener) =>
      projectId && agentId ? streaming.subscribe(projectId, agentId, listener) : nothingToEnd,
    [projectId, agentId],
  )
  return useSyncExternalStore(subscribe, () =>
    projectId && agentId ? streaming.get(projectId, agentId) : '',
  )
}

/** Which agents of a project are writing a reply just now. */
export const useTyping = (projectId?: string): Typing => {
  const subscribe = useCallback(
    (listener: Listener) => (projectId ? streaming.subscribeTyping(projectId, listener) : nothingToEnd),
    [projectId],
  )
  return useSyncExternalStore(subscribe, () => (projectId ? streaming.typing(projectId) : NOBODY))
}

const nothingToEnd = (): void => {}
