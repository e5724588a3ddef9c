import { useCallback, useSyncExternalStore } from 'react'

/** Where values last longer than the window. */
type Store<Value> = {
  /** Null for a key that has none yet. */
  readonly read: (key: string) => Value | null
  readonly write: (key: string, value: Value) => void
}

/**
 * Values by key that last as long as the window, while what shows them comes and goes. Each is at first what is stored
 * of it, or else `none`.
 */
export const windowMap = <Value>(none: Value, store?: Store<Value>) => {
  const values = new Map<string, Value>()
  const watchers = new Map<string, Set<() => void>>()
  const get = (key: string): Value => {
    if (store && !values.has(key)) values.set(key, store.read(key) ?? none)
    return values.get(key) ?? none
  }
  return {
    get,
    change: (key: string, next: (now: Value) => Value): void => {
      const value = next(get(key))
      values.set(key, value)
      store?.write(key, value)
      for (const tell of watchers.get(key) ?? []) tell()
    },
    isShown: (key: string): boolean => Boolean(watchers.get(key)?.size),
    /** The value, kept current. */
    useValue: (key: string): Value => {
      const watch = useCallback(
        (tell: () => void) => {
          const all = watchers.get(key) ?? new Set()
          watchers.set(key, all.add(tell))
          return () => void all.delete(tell)
        },
        [key],
      )
      return useSyncExternalStore(watch, () => get(key))
    },
  }
}

/** One such value. */
export const windowValue = <Value>(first: Value) => {
  const values = windowMap(first)
  return {
    get: (): Value => values.get(''),
    set: (next: Value): void => values.change('', () => next),
    /** The value, kept current. */
    useValue: (): Value => values.useValue(''),
  }
}
