import type { AnyExtension, EditorEvents } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorContent } from '@tiptap/react'
import type { ReactNode } from 'react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useStable } from '../../app/state/stable'
import type { Parsed } from '../../markdown/parse'
import { parseApart, parseMarkdown } from '../../markdown/parse'
import { classes } from '../../ui/classes'
import type { NoteText } from '../text/noteText'
import { noteText } from '../text/noteText'
import type { Page } from './page'
import type { RichTextProps } from './RichText'
import { Toolbar } from './Toolbar'
import { keepPlace, showPlace } from './readingPlace'
import { caretIn, replaceText, resume } from './replaceText'
import { useTextEditor } from './useTextEditor'
import '../../markdown/CardLink.css'
import '../../ui/fields/Checkbox.css'
import './MarkdownText.css'
import './TextEditor.css'

type TextEditorProps = Omit<RichTextProps, 'room' | 'onTooHard'> & {
  readonly placeholder: string
  /** The value that it begins with, read already, */
  readonly first: Parsed
  /** or only its beginning: nobody writes until the whole comes in its place. */
  readonly isPart?: boolean
  /** A later value can't be shown as a formatted text. */
  readonly onTooHard: () => void
  readonly formats: readonly AnyExtension[]
  /** Fills the room that the text lives in, if nobody has. Without one the editor holds it itself. */
  readonly enter?: (text: Node) => void
  /** Between the tools and the text. */
  readonly children?: ReactNode
}

/** Shows a Markdown text as a formatted one, and writes it back with every change. */
export const TextEditor = ({
  value,
  onChange,
  onPage,
  onLeave,
  placeholder,
  simple = false,
  readOnly = false,
  first,
  isPart = false,
  onTooHard,
  formats,
  enter,
  caretRef,
  placeKey,
  children,
}: TextEditorProps) => {
  const text = useRef<NoteText>(undefined)
  /** What the editor holds, as Markdown. */
  const shown = useRef<string>(undefined)
  const [isLong] = useState(isPart)
  /** Since the editor got the focus. */
  const hasTyped = useRef(false)

  const update = ({ editor, transaction }: EditorEvents['update']): void => {
    const written = text.current?.write(editor.state.doc)
    if (written === undefined || shown.current === undefined || written === shown.current) return
    shown.current = written
    hasTyped.current ||= !isFromRoom(transaction)
    onChange?.(written)
  }
  const editor = useTextEditor({
    extensions: formats,
    placeholder,
    readOnly,
    isPart,
    onBeforeCreate: created => {
      text.current = noteText(first, created.schema)
      if (!enter) Object.assign(created.options, { content: text.current.doc })
    },
    onCreate: created => {
      if (text.current) enter?.(text.current.doc)
      shown.current = text.current?.write(created.state.doc)
    },
    onUpdate: update,
    onFocus: () => {
      hasTyped.current = false
    },
    onBlur: () => {
      hasTyped.current = false
      onLeave?.()
    },
  })

  const show = useStable((parsed: Parsed): void => {
    text.current = noteText(parsed, editor.schema)
    replaceText(editor, text.current.doc)
    shown.current = text.current.write(editor.state.doc)
  })
  const begun = useRef(first)
  useLayoutEffect(() => {
    if (begun.current !== first) show(first)
    begun.current = first
  }, [first, show])

  const revise = useStable(async (change: (text: string) => string): Promise<boolean> => {
    while (!editor.isDestroyed && shown.current !== undefined) {
      const before = shown.current
      const revised = change(before)
      if (revised.trimEnd() === before.trimEnd()) return true
      // Mostly at once, so that nobody sees or types anything in between.
      const parsed = parseMarkdown(revised) ?? (await parseApart(revised))
      if (!parsed) {
        onTooHard()
        return false
      }
      if (editor.isDestroyed || shown.current !== before) continue
      show(parsed)
      return true
    }
    return false
  })
  // Whoever writes here says what comes into the text. Who only reads is shown each value.
  const isWritten = onPage !== undefined && !readOnly && !isPart
  const isFirst = useRef(true)
  useEffect(() => {
    if (!isFirst.current && !isWritten && !isPart) void revise(() => value)
    isFirst.current = false
  }, [value, isWritten, isPart, revise])
  const turnTo = useStable((page: Page | undefined) => onPage?.(page))
  // Before the next key is pressed, which may be in the middle of a word.
  const isShared = enter !== undefined
  useLayoutEffect(() => {
    if (!isWritten) return
    turnTo({
      text: () => shown.current ?? '',
      revise,
      isInUse: () => !isShared && editor.isFocused && hasTyped.current,
    })
    return () => turnTo(undefined)
  }, [editor, isWritten, isShared, turnTo, revise])

  // Whoever writes goes on where they were when another editor takes this one's place.
  useLayoutEffect(() => {
    if (!caretRef || isPart) return
    if (caretRef.current) resume(editor, caretRef.current)
    caretRef.current = undefined
    return () => {
      caretRef.current = caretIn(editor)
    }
  }, [editor, caretRef, isPart])
  const scrolled = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { current } = scrolled
    if (placeKey === undefined || isPart || !current) return
    showPlace(current, placeKey)
    return () => keepPlace(current, placeKey)
  }, [placeKey, isPart])

  return (
    <>
      {!readOnly && (
        <div className="text-tools-host" inert={isPart}>
          <Toolbar editor={editor} simple={simple} />
        </div>
      )}
      {children}
      <EditorContent
        className={classes('text-scroll', isLong && 'text-long')}
        editor={editor}
        ref={scrolled}
        data-image-group=""
      />
    </>
  )
}

/** Whether a change came from someone else in the room. */
const isFromRoom = (change: EditorEvents['update']['transaction']): boolean =>
  change.getMeta('y-sync$') !== undefined
