import { Collaboration } from '@tiptap/extension-collaboration'
import { CollaborationCaret } from '@tiptap/extension-collaboration-caret'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import type { ComponentProps } from 'react'
import { useState } from 'react'
import { formats } from './formats'
import type { RichTextProps } from './RichText'
import { TextEditor } from './TextEditor'
import { useOthers } from './useOthers'

type SharedRichTextProps = Omit<ComponentProps<typeof TextEditor>, 'formats' | 'enter'> & {
  readonly room: NonNullable<RichTextProps['room']>
}

/** The text of a note that several people write at once. Its room holds it; the Markdown follows. */
export const SharedRichText = ({ room, ...text }: SharedRichTextProps) => {
  const { collab, user, noteId } = room
  const [sharedFormats] = useState(() => [
    ...formats({ history: false }),
    Collaboration.configure({ fragment: collab.doc.getXmlFragment(FRAGMENT) }),
    CollaborationCaret.configure({ provider: collab.provider, user }),
  ])
  return (
    <TextEditor
      {...text}
      formats={sharedFormats}
      enter={doc => {
        if (collab.isBegun()) return
        // As nobody's own change: or one Ctrl+Z would empty the note for everyone.
        collab.seed(noteId, text.value.trim(), () => {
          if (!text.value.trim()) return
          collab.doc.transact(() => prosemirrorToYXmlFragment(doc, collab.doc.getXmlFragment(FRAGMENT)))
        })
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
