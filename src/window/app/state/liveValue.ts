import { useSyncExternalStore } from 'react'

/**
 * Makes the hook for a value that the engine keeps: it is asked for when something first shows it, and every
 * change replaces it. Whatever shows it later has it at once. Nothing until the first answer is here.
 */
export const liveValue = <Value>(
  get: () => Promise<Value>,
  onChange: (changed: (value: Value) => void) => () => void,
): (() => Value | undefined) => {
  let value: Value | undefined
  let stop: (() => void) | undefined
  const watchers = new Set<() => void>()

  const take = (next: Value): void => {
    value = next
    for (const watcher of watchers) watcher()
  }
  const begin = (): (() => void) => {
    let changed = false
    const end = onChange(next => {
      changed = true
      take(next)
    })
    // A change that arrives first is newer than the answer. Without one, the last known value stays.
    get().then(
      answer => changed || stop !== end || take(answer),
      () => undefined,
    )
    return end
  }
  const watch = (watcher: () => void): (() => void) => {
    watchers.add(watcher)
    stop ??= begin()
    return () => {
      watchers.delete(watcher)
      if (watchers.size) return
      stop?.()
      stop = undefined
    }
  }
  return () => useSyncExternalStore(watch, () => value)
}
