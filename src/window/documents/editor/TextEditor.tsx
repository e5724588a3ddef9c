import type { AnyExtension, EditorEvents } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Editor } from '@tiptap/react'
import { EditorContent } from '@tiptap/react'
import type { ReactNode } from 'react'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { useStable } from '../../app/state/stable'
import type { Parsed } from '../../markdown/parse'
import { parseApart } from '../../markdown/parse'
import type { NoteText } from '../text/noteText'
import { noteText } from '../text/noteText'
import type { RichTextProps } from './RichText'
import { Toolbar } from './Toolbar'
import { replaceText, useTextEditor } from './useTextEditor'
import '../../markdown/CardLink.css'
import '../../ui/fields/Checkbox.css'
import './MarkdownText.css'
import './TextEditor.css'

type TextEditorProps = Omit<RichTextProps, 'room'> & {
  readonly placeholder: string
  /** The value that it begins with, read already. */
  readonly first: Parsed
  /** A later value can't be shown as a formatted text. */
  readonly onTooHard: () => void
  readonly formats: readonly AnyExtension[]
  /** The text lives in a room. Without one the editor holds it itself. */
  readonly shared?: SharedText
  /** Between the tools and the text. */
  readonly children?: ReactNode
}

/** The places in the text between which it is selected. */
export type Caret = { readonly from: number; readonly to: number }

/** What a text in a room has besides its editor. Texts are Markdown. */
type SharedText = {
  /** May fill the room from the note's text. */
  readonly enter: (text: Node) => void
  /** Adds what was written here without the room to what the others have. */
  readonly bring: (theirs: string) => string
  /** Adds a value from outside. */
  readonly merge: (value: string, theirs: string) => string
  /** How long such a value may still come through the room, in milliseconds. */
  readonly wait: () => number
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
  shared,
  caretRef,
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
    const before = shown.current
    if (written === undefined || before === undefined || written === before) return
    shown.current = written
    own.current = [...own.current, written]
    hasTyped.current ||= !isFromRoom(transaction)
    isAhead.current = false
    onChange(written, before)
  }
  const editor = useTextEditor({
    extensions: formats,
    placeholder,
    readOnly,
    onBeforeCreate: created => {
      text.current = noteText(first, created.schema)
      if (!shared) created.options.content = text.current.doc.toJSON()
    },
    onCreate: created => {
      if (text.current) shared?.enter(text.current.doc)
      shown.current = text.current?.write(created.state.doc)
    },
    onUpdate: update,
    onFocus: () => {
      hasTyped.current = false
    },
    // Once, as the person leaves: at once, two people's windows would go on saving over each other.
    onBlur: () => {
      if (isAhead.current && shown.current !== undefined) onChange(shown.current, shown.current)
      isAhead.current = false
    },
  })

  const put = (into: Editor, parsed: Parsed): void => {
    text.current = noteText(parsed, into.schema)
    replaceText(into, text.current.doc)
    shown.current = text.current.write(into.state.doc)
  }
  const take = useStable((into: Editor, parsed: Parsed | undefined): void => {
    // What the person writes wins over what comes meanwhile.
    if (into.isDestroyed) return
    if (into.isFocused && hasTyped.current) {
      isAhead.current = true
      return
    }
    if (!parsed) return onTooHard()
    put(into, parsed)
    own.current = [parsed.text]
  })
  /** Changes the room's text, and nothing of what the others write meanwhile. */
  const putInRoom = useStable(async (into: Editor, merge: (theirs: string) => string): Promise<void> => {
    while (!into.isDestroyed && shown.current !== undefined) {
      const theirs = shown.current
      const merged = merge(theirs)
      if (merged.trimEnd() === theirs.trimEnd()) return
      const parsed = await parseApart(merged)
      if (!parsed) return onTooHard()
      if (into.isDestroyed || shown.current !== theirs) continue
      put(into, parsed)
      own.current = [...own.current, shown.current]
      return onChange(shown.current, theirs)
    }
  })
  const roomsWait = useStable(() => shared?.wait())
  const takeInRoom = useStable((into: Editor, value: string): void => {
    if (into.isFocused && hasTyped.current) isAhead.current = true
    else if (shared) void putInRoom(into, theirs => shared.merge(value, theirs))
  })
  const isNews = useStable((value: string): boolean => {
    const place = own.current.indexOf(value)
    if (place >= 0) own.current = own.current.slice(place)
    return place < 0 && value !== shown.current
  })
  useEffect(() => {
    if (!isNews(value)) return
    const wait = roomsWait()
    if (wait !== undefined) {
      const timer = setTimeout(() => takeInRoom(editor, value), wait)
      return () => clearTimeout(timer)
    }
    let isWanted = true
    void parseApart(value).then(parsed => isWanted && take(editor, parsed))
    return () => {
      isWanted = false
    }
  }, [editor, value, isNews, take, roomsWait, takeInRoom])

  const join = useStable(() => {
    if (shared) void putInRoom(editor, shared.bring)
  })
  useEffect(join, [join])

  // Whoever writes goes on where they were when another editor takes this one's place.
  useLayoutEffect(() => {
    return () => {
      const { from, to } = editor.state.selection
      if (caretRef) caretRef.current = editor.isFocused ? { from, to } : undefined
    }
  }, [editor, caretRef])
  useEffect(() => {
    if (!caretRef?.current) return
    editor.commands.setTextSelection(caretRef.current)
    editor.view.focus()
    caretRef.current = undefined
  }, [editor, caretRef])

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
