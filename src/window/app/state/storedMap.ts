/** Preferences by id, such as the place that each project shows. Each map is stored whole, as JSON. */
import { useCallback, useRef, useState } from 'react'
import { isRecord } from '../../../shared/basics/shapes'
import type { IdRecord } from './idRecord'
import { idRecord, withEntry } from './idRecord'
import { recallJson, remember } from './local'

/** The map under a full key and what puts an entry into it, at once and for the next start. */
export const useStoredMap = <Value>(
  key: string,
  holds: (value: unknown) => value is Value,
): readonly [map: IdRecord<Value>, put: (id: string, value: Value) => void] => {
  const [map, setMap] = useState(() => readMap(recallJson(key), holds))
  /** Ahead of the map on screen while several entries change in one step. */
  const latest = useRef(map)
  const put = useCallback(
    (id: string, value: Value) => {
      latest.current = withEntry(latest.current, id, value)
      setMap(latest.current)
      remember(key, JSON.stringify(latest.current))
    },
    [key],
  )
  return [map, put]
}

/** The entries of a stored value that hold what they should; none when it is no map. */
export const readMap = <Value>(
  stored: unknown,
  holds: (value: unknown) => value is Value,
): IdRecord<Value> => {
  const map = idRecord<Value>()
  for (const [id, value] of Object.entries(isRecord(stored) ? stored : {})) {
    if (holds(value)) map[id] = value
  }
  return map
}
