/** Which scratchpads someone else changed since the person last looked. It lasts over a restart. */
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { Note } from '../../../shared/documents/notes'
import { isScratchpad } from '../../../shared/documents/notes'
import type { IdRecord } from '../../app/state/idRecord'
import { idRecord, withEntry } from '../../app/state/idRecord'
import { recallJson, remember, storageKey } from '../../app/state/local'
import { readMap } from '../../app/state/storedMap'
import { isRecord } from '../../../shared/basics/shapes'

/** When each note had last changed as the person saw it. */
type Seen = IdRecord<number>

type SeenNotes = {
  /** The ids of those that changed. */
  readonly unread: ReadonlySet<string>
  readonly markSeen: (note: Note) => void
}

/** The list and the sidebar ask for the same project, and both hear of every change. */
export const useSeenNotes = (projectId: string | undefined, notes: readonly Note[]): SeenNotes => {
  const seen = useSyncExternalStore(watch, () => (projectId === undefined ? undefined : seenIn(projectId)))
  useEffect(() => {
    // What is there at first use doesn't count as changed.
    if (projectId === undefined || seen || !notes.length) return
    store(projectId, idRecord(Object.fromEntries(notes.map(({ id, updatedAt }) => [id, updatedAt]))))
  }, [projectId, seen, notes])
  const unread = useMemo(
    () => new Set(seen && notes.filter(note => changedForYou(note, seen)).map(({ id }) => id)),
    [seen, notes],
  )
  const markSeen = useCallback(
    ({ id, updatedAt }: Note) => {
      if (projectId === undefined) return
      const before = seenIn(projectId) ?? idRecord<number>()
      if ((before[id] ?? -1) < updatedAt) store(projectId, withEntry(before, id, updatedAt))
    },
    [projectId],
  )
  return { unread, markSeen }
}

const changedForYou = (note: Note, seen: Seen): boolean =>
  isScratchpad(note) && !note.individual && note.updatedBy !== 'me' && note.updatedAt > (seen[note.id] ?? 0)

const records = new Map<string, Seen | undefined>()
const watchers = new Set<() => void>()

const watch = (watcher: () => void): (() => void) => {
  watchers.add(watcher)
  return () => watchers.delete(watcher)
}

const isTime = (value: unknown): value is number => typeof value === 'number'

const keyOf = (projectId: string): string => storageKey(`seenNotes:${projectId}`)

const seenIn = (projectId: string): Seen | undefined => {
  if (!records.has(projectId)) {
    const stored = recallJson(keyOf(projectId))
    records.set(projectId, isRecord(stored) ? readMap(stored, isTime) : undefined)
  }
  return records.get(projectId)
}

const store = (projectId: string, seen: Seen): void => {
  records.set(projectId, seen)
  remember(keyOf(projectId), JSON.stringify(seen))
  for (const watcher of watchers) watcher()
}
