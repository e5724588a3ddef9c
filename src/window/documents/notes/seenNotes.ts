/** Which scratchpads someone else changed since the person last looked. It lasts over a restart. */
import { useCallback, useEffect, useMemo } from 'react'
import type { Note } from '../../../shared/documents/notes'
import { isScratchpad } from '../../../shared/documents/notes'
import type { IdRecord } from '../../app/state/idRecord'
import { idRecord, withEntry } from '../../app/state/idRecord'
import { recallJson, remember, storageKey } from '../../app/state/local'
import { readMap } from '../../app/state/storedMap'
import { windowMap } from '../../app/state/windowMap'
import { isRecord, isTime } from '../../../shared/basics/shapes'

/** When each note had last changed as the person saw it. */
type Seen = IdRecord<number>

type SeenNotes = {
  /** The ids of those that changed. */
  readonly unread: ReadonlySet<string>
  readonly markSeen: (note: Note) => void
}

/** The list and the sidebar ask for the same project, and both hear of every change. */
export const useSeenNotes = (projectId: string | undefined, notes: readonly Note[]): SeenNotes => {
  const seen = seenIn.useValue(projectId ?? '')
  useEffect(() => {
    // What is there at first use doesn't count as changed.
    if (projectId === undefined || seen || !notes.length) return
    const now = idRecord(Object.fromEntries(notes.map(({ id, updatedAt }) => [id, updatedAt])))
    seenIn.change(projectId, () => now)
  }, [projectId, seen, notes])
  const unread = useMemo(
    () => new Set(seen && notes.filter(note => changedForYou(note, seen)).map(({ id }) => id)),
    [seen, notes],
  )
  const markSeen = useCallback(
    ({ id, updatedAt }: Note) => {
      if (projectId === undefined) return
      seenIn.change(projectId, (before = idRecord()) =>
        (before[id] ?? -1) < updatedAt ? withEntry(before, id, updatedAt) : before,
      )
    },
    [projectId],
  )
  return { unread, markSeen }
}

const changedForYou = (note: Note, seen: Seen): boolean =>
  isScratchpad(note) && !note.individual && note.updatedBy !== 'me' && note.updatedAt > (seen[note.id] ?? 0)

const keyOf = (projectId: string): string => storageKey(`seenNotes:${projectId}`)

/** By project; nothing where no note was seen yet. */
const seenIn = windowMap<Seen | undefined>(undefined, {
  read: projectId => {
    const stored = recallJson(keyOf(projectId))
    return isRecord(stored) ? readMap(stored, isTime) : null
  },
  write: (projectId, seen) => remember(keyOf(projectId), JSON.stringify(seen)),
})
