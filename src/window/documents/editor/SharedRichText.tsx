import { Collaboration } from '@tiptap/extension-collaboration'
import { CollaborationCaret } from '@tiptap/extension-collaboration-caret'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import type { ComponentProps } from 'react'
import { useRef, useState } from 'react'
import { formats } from './formats'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import type { NoteCollab } from './liveRoom'
import type { RoomOfNote } from './RichText'
import { TextEditor } from './TextEditor'
import { useOthers } from './useOthers'

type SharedRichTextProps = Omit<ComponentProps<typeof TextEditor>, 'formats' | 'shared'> & {
  readonly room: RoomOfNote
}

/** The text of a note that several people write at once. Its room holds it; the Markdown follows. */
export const SharedRichText = ({ room, ...text }: SharedRichTextProps) => {
  const { collab, user, heardFromPeers, noteId, commonRef, before, isFromHere } = room
  /** What was written here apart is in the room already. */
  const isJoined = useRef(entered.has(collab))
  /** The text before that was written. */
  const old = useRef<string>(undefined)
  const [sharedFormats] = useState(() => [
    ...formats({ history: false }),
    Collaboration.configure({ fragment: collab.doc.getXmlFragment(FRAGMENT) }),
    CollaborationCaret.configure({ provider: collab.provider, user }),
  ])
  return (
    <TextEditor
      {...text}
      formats={sharedFormats}
      shared={{
        enter: doc => {
          const fragment = collab.doc.getXmlFragment(FRAGMENT)
          if (heardFromPeers || fragment.length) return
          isJoined.current = true
          // As nobody's own change: or one Ctrl+Z would empty the note for everyone.
          collab.seed(noteId, text.value.trim(), () => {
            if (text.value.trim()) collab.doc.transact(() => prosemirrorToYXmlFragment(doc, fragment))
          })
        },
        bring: theirs => {
          entered.add(collab)
          if (isJoined.current) return theirs
          old.current ??= commonRef.current
          commonRef.current = theirs
          // Whoever is there may not have heard yet that the note isn't empty any more.
          return theirs.trim() ? mergeTexts(old.current, text.value, theirs) : text.value
        },
        merge: (value, theirs) => mergeTexts(before, value, theirs),
        wait: () => (isFromHere ? 0 : LATE * placeAmong(collab)),
      }}
    >
      <Others room={room} />
    </TextEditor>
  )
}

const FRAGMENT = 'default'

/** The rooms whose text this window has joined with its own. */
const entered = new WeakSet<NoteCollab>()

/**
 * How long a text that a teammate saved may take to come through the room, in milliseconds. What hasn't by then was
 * written elsewhere, and one window after the other looks whether it is there.
 */
const LATE = 3000

/** Nobody waits who is alone. */
const placeAmong = ({ doc, awareness }: NoteCollab): number => {
  const ids = [...awareness.getStates().keys()].toSorted((a, b) => a - b)
  return ids.length > 1 ? ids.indexOf(doc.clientID) + 1 : 0
}

const Others = ({ room }: Pick<SharedRichTextProps, 'room'>) => {
  const others = useOthers(room.collab)
  if (!others.length) return null
  return (
    <ul className="text-others" data-tip="Editing this note now">
      {others.map(({ name, color }, at) => (
        // oxlint-disable-next-line react/no-array-index-key -- one person may be there twice
        <li key={at} style={{ background: color }}>
          {name}
        </li>
      ))}
    </ul>
  )
}
