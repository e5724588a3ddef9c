import type { AnyExtension, EditorEvents } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Editor } from '@tiptap/react'
import { EditorContent } from '@tiptap/react'
import type { ReactNode } from 'react'
import { useEffect, useRef } from 'react'
import { useStable } from '../../app/stable'
import type { Parsed } from '../../markdown/parse'
import { parseApart } from '../../markdown/parse'
import type { NoteText } from '../text/noteText'
import { noteText } from '../text/noteText'
import type { RichTextProps } from './RichText'
import { Toolbar } from './Toolbar'
import { replaceText, useTextEditor } from './useTextEditor'
import '../../markdown/CardLink.css'
import '../../ui/Checkbox.css'
import './MarkdownText.css'
import './TextEditor.css'

type TextEditorProps = Omit<RichTextProps, 'room'> & {
  readonly placeholder: string
  /** The value that it begins with, read already. */
  readonly first: Parsed
  /** A later value can't be shown as a formatted text. */
  readonly onTooHard: () => void
  readonly formats: readonly AnyExtension[]
  /** The text lives in a room; this may fill it from the note's. Without a room the editor holds the text itself. */
  readonly enterRoom?: (text: Node) => void
  /** Whether a value from outside is shown at all. */
  readonly takesValues?: boolean
  /** Between the tools and the text. */
  readonly children?: ReactNode
}

/** Shows a Markdown text as a formatted one, and writes it back with every change. */
export const TextEditor = ({
  value,
  onChange,
  placeholder,
  simple = false,
  readOnly = false,
  first,
  onTooHard,
  formats,
  enterRoom,
  takesValues = true,
  children,
}: TextEditorProps) => {
  const text = useRef<NoteText>(undefined)
  /** What the editor holds, as Markdown. */
  const shown = useRef<string>(undefined)
  /** The values that come from here, until a later one is back, and the last one taken in. */
  const own = useRef<readonly string[]>([value])
  /** Since the editor got the focus. */
  const hasTyped = useRef(false)
  /** A value came meanwhile that isn't shown, so what is shown isn't what was saved last. */
  const isAhead = useRef(false)

  const update = ({ editor, transaction }: EditorEvents['update']): void => {
    const written = text.current?.write(editor.state.doc)
    if (written === undefined || shown.current === undefined || written === shown.current) return
    shown.current = written
    own.current = [...own.current, written]
    hasTyped.current ||= !isFromRoom(transaction)
    isAhead.current = false
    onChange(written)
  }
  const editor = useTextEditor({
    extensions: formats,
    placeholder,
    readOnly,
    onBeforeCreate: created => {
      text.current = noteText(first, created.schema)
      if (!enterRoom) created.options.content = text.current.doc.toJSON()
    },
    onCreate: created => {
      if (text.current) enterRoom?.(text.current.doc)
      shown.current = text.current?.write(created.state.doc)
    },
    onUpdate: update,
    onFocus: () => {
      hasTyped.current = false
    },
    // Once, as the person leaves: at once, two people's windows would go on saving over each other.
    onBlur: () => {
      if (isAhead.current && shown.current !== undefined) onChange(shown.current)
      isAhead.current = false
    },
  })

  const take = useStable((into: Editor, parsed: Parsed | undefined): void => {
    // What the person writes wins over what comes meanwhile.
    if (into.isDestroyed) return
    if (into.isFocused && hasTyped.current) {
      isAhead.current = true
      return
    }
    if (!parsed) return onTooHard()
    text.current = noteText(parsed, into.schema)
    replaceText(into, text.current.doc)
    shown.current = text.current.write(into.state.doc)
    own.current = [parsed.text]
  })
  const isNews = useStable((value: string): boolean => {
    const place = own.current.indexOf(value)
    if (place >= 0) own.current = own.current.slice(place)
    return place < 0 && takesValues && value !== shown.current
  })
  useEffect(() => {
    if (!isNews(value)) return
    let isWanted = true
    void parseApart(value).then(parsed => isWanted && take(editor, parsed))
    return () => {
      isWanted = false
    }
  }, [editor, value, isNews, take])

  return (
    <>
      {!readOnly && <Toolbar editor={editor} simple={simple} />}
      {children}
      <EditorContent className="text-scroll" editor={editor} data-image-group="" />
    </>
  )
}

/** Whether a change came from someone else in the room. */
const isFromRoom = (change: EditorEvents['update']['transaction']): boolean =>
  change.getMeta('y-sync$') !== undefined
