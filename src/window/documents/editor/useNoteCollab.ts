import { useEffect, useState } from 'react'
import { AVATAR_COLORS } from '../../agents/agentIcons'
import { raise } from '../../app/appEvents'
import { api } from '../../app/state/api'
import type { LiveRoom } from './liveRoom'
import type { LiveNote, SentText } from './noteCollab'
import { loadSharedText } from './sharedText'

/** How long a note without a room waits until it looks for it again, in milliseconds. */
const AGAIN = 5000

/**
 * Whether a text may be written in a room, where it travels whole in one message: with all its paragraphs and cells, which
 * take more than their letters. Longer ones are written apart, and joined as they are saved.
 */
export const fitsRoom = (text: string): boolean =>
  text.length <= LONGEST && (text.match(/[\n|]/g)?.length ?? 0) <= MOST_PARTS

const LONGEST = 100_000
const MOST_PARTS = 5000

/** A note's live room, once it is known who else is there; nothing for an individual note. */
export const useNoteCollab = (
  projectId: string | undefined,
  noteId: string,
  individual: boolean,
): LiveRoom | undefined => {
  const [room, setRoom] = useState<LiveRoom>()
  useEffect(() => {
    if (!projectId || individual) return
    return stayInRoom(projectId, noteId, setRoom)
  }, [projectId, noteId, individual])
  return room
}

/** Enters a note's room whenever there is one. Gives what leaves it for good. */
const stayInRoom = (
  projectId: string,
  noteId: string,
  show: (room: LiveRoom | undefined) => void,
): (() => void) => {
  let isOver = false
  let note: LiveNote | undefined
  let beginAnew: (() => void) | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const enter = async (): Promise<void> => {
    // Without a room the note is written alone.
    const member = await api.noteCollabJoin(projectId, noteId).catch(() => null)
    const parts = member && (await loadSharedText().catch(() => null))
    if (isOver) return
    if (!parts) {
      timer = setTimeout(() => void enter(), AGAIN)
      return
    }
    const user = { name: member.name, color: colorFor(member.userId || member.name) }
    const begin = (text?: SentText): void => {
      note?.destroy()
      show(undefined)
      const begun = new parts.LiveNote({
        send: message => void api.noteCollabSend(projectId, noteId, message),
        user,
        onOther: begin,
        text,
      })
      note = begun
      void begun.ready.then(({ heardFromPeers }) => {
        if (note === begun) show({ collab: begun, user, heardFromPeers })
      })
    }
    beginAnew = begin
    begin()
  }
  const close = (): void => {
    note?.destroy()
    note = undefined
    show(undefined)
  }
  const isThisNote = (project: string, id: string): boolean => project === projectId && id === noteId
  const stopListening = [
    api.onNoteCollab((project, id, message) => {
      if (isThisNote(project, id)) note?.receive(message)
    }),
    api.onNoteRoom((project, id, isThere, why) => {
      if (!isThisNote(project, id)) return
      if (why) raise('app:refused', why)
      clearTimeout(timer)
      // What is written meanwhile is brought together as it is saved.
      if (isThere) return beginAnew?.()
      close()
      timer = setTimeout(() => void enter(), AGAIN)
    }),
  ]
  const leave = (): void => {
    isOver = true
    clearTimeout(timer)
    for (const stop of stopListening) stop()
    close()
    void api.noteCollabLeave(projectId, noteId)
    window.removeEventListener('pagehide', leave)
  }
  window.addEventListener('pagehide', leave)
  void enter()
  return leave
}

/** The same for a person on every computer. */
const colorFor = (person: string): string => {
  let hash = 7
  for (const character of person) hash = (hash * 31 + character.charCodeAt(0)) >>> 0
  return AVATAR_COLORS[hash % AVATAR_COLORS.length] ?? ''
}
