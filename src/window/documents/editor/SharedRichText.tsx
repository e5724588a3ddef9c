import { Collaboration } from '@tiptap/extension-collaboration'
import { CollaborationCaret } from '@tiptap/extension-collaboration-caret'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import type { ComponentProps } from 'react'
import { useState } from 'react'
import { formats } from './formats'
import type { RoomOfNote } from './RichText'
import { TextEditor } from './TextEditor'
import { useOthers } from './useOthers'

type SharedRichTextProps = Omit<
  ComponentProps<typeof TextEditor>,
  'formats' | 'enterRoom' | 'takesValues'
> & {
  readonly room: RoomOfNote
}

/** The text of a note that several people write at once. Its room holds it; the Markdown follows. */
export const SharedRichText = ({ room, ...text }: SharedRichTextProps) => {
  const { collab, user, heardFromPeers, noteId, takesValues } = room
  const [shared] = useState(() => [
    ...formats({ history: false }),
    Collaboration.configure({ fragment: collab.doc.getXmlFragment(FRAGMENT) }),
    CollaborationCaret.configure({ provider: collab.provider, user }),
  ])
  return (
    <TextEditor
      {...text}
      formats={shared}
      takesValues={takesValues}
      enterRoom={doc => {
        const fragment = collab.doc.getXmlFragment(FRAGMENT)
        if (heardFromPeers || fragment.length || !text.value.trim()) return
        // As nobody's own change: or one Ctrl+Z would empty the note for everyone.
        collab.seed(noteId, text.value, () =>
          collab.doc.transact(() => prosemirrorToYXmlFragment(doc, fragment)),
        )
      }}
    >
      <Others room={room} />
    </TextEditor>
  )
}

const FRAGMENT = 'default'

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
