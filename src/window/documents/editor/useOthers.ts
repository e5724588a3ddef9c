/*
 * Reads who else is in a room from its awareness, again at each change, and never shows the people
 * of a room that was left.
 */
import { useEffect, useState } from 'react'
import type { NoteCollab, Presence } from './liveRoom'

/** Everyone else in a note's room, as they come and go. */
export const useOthers = (collab: NoteCollab): readonly Presence[] => {
  const [latest, setLatest] = useState<{
    readonly collab: NoteCollab
    readonly others: readonly Presence[]
  }>()
  useEffect(() => {
    const read = (): void => setLatest({ collab, others: collab.peers() })
    collab.awareness.on('change', read)
    return () => collab.awareness.off('change', read)
  }, [collab])
  // Until the new room's first change, the state may still hold the former room's list.
  return latest && latest.collab === collab ? latest.others : collab.peers()
}
