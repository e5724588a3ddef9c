import { useEffect, useLayoutEffect, useState } from 'react'
import type { NoteTexts } from '../../../shared/channels/editor'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import { useStable } from '../../app/state/stable'
import { raise } from '../../app/appEvents'
import { api } from '../../app/state/api'
import { visibleText } from '../../markdown/visibleText'
import { type Joined, NoteDraft } from './noteDraft'

type Draft = NoteTexts & {
  readonly draft: NoteDraft
  /** The room in which the body is written, if it is. */
  readonly joined: Joined | undefined
}

/** The draft of one note, for as long as its editor is open. What isn't saved by then is saved as it closes. */
export const useNoteDraft = (
  projectId: string | undefined,
  { id, title, body }: Note,
  act: (action: OfficeAction) => void,
): Draft => {
  const [texts, show] = useState<NoteTexts>({ title, body })
  const [joined, move] = useState<Joined>()
  const send = useStable(act)
  const [draft] = useState(
    () =>
      new NoteDraft({
        texts,
        save: (patch, before, isHeard) =>
          send({
            type: 'note_save',
            note: { ...patch, id },
            ...(before !== undefined && { before }),
            ...(isHeard && { isHeard }),
          }),
        read: async () => (projectId ? api.readNote(projectId, id) : null),
        show,
        move,
        tellLost,
      }),
  )
  // The text is still there to be read then, and the room to be left.
  useLayoutEffect(() => {
    const end = (): void => draft.end()
    window.addEventListener('pagehide', end)
    return () => {
      window.removeEventListener('pagehide', end)
      end()
    }
  }, [draft])
  useEffect(() => draft.hear({ title, body }), [draft, title, body])
  return { ...texts, draft, joined }
}

const tellLost = (title: string, written: string): void => {
  const words = written && ` What was written last: ${written}`
  const name = title || 'Untitled'
  raise(
    'app:refused',
    visibleText(`Somebody deleted “${name}” while you had it open, or keeps it to themselves now.${words}`),
  )
}
