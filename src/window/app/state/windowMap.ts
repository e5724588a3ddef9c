import { useCallback, useSyncExternalStore } from 'react'

/**
 * Values by key that last as long as the window, while what shows them comes and goes. Each is at first what was
 * `kept` of it, or else `none`.
 */
export const windowMap = <Value>(none: Value, kept?: (key: string) => Value | null) => {
  const values = new Map<string, Value>()
  const watchers = new Map<string, Set<() => void>>()
  const get = (key: string): Value => {
    if (kept && !values.has(key)) values.set(key, kept(key) ?? none)
    return values.get(key) ?? none
  }
  return {
    get,
    change: (key: string, next: (now: Value) => Value): void => {
      values.set(key, next(get(key)))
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
