/** The editor beneath a formatted text, and how another text takes its place. */
import type { AnyExtension, EditorEvents } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import { Editor } from '@tiptap/react'
import { useEffect, useState } from 'react'
import { useStable } from '../../app/state/stable'
import { CardRefs, withCards } from './cardRefs'
import { useCardLookup } from './useCardLookup'

type TextEditorOptions = {
  readonly extensions: readonly AnyExtension[]
  readonly placeholder: string
  readonly readOnly: boolean
  /** The moment to give it a text. */
  readonly onBeforeCreate: (editor: Editor) => void
  readonly onCreate: (editor: Editor) => void
  /** Hears of changes from then on. */
  readonly onUpdate: (change: EditorEvents['update']) => void
  readonly onFocus: () => void
  readonly onBlur: () => void
}

/** An editor for the component's life. */
export const useTextEditor = (options: TextEditorOptions): Editor => {
  const { readOnly } = options
  const [editor] = useState(() => newEditor(options))
  const update = useStable(options.onUpdate)
  const focus = useStable(options.onFocus)
  const blur = useStable(options.onBlur)
  useEffect(() => {
    editor.on('update', update).on('focus', focus).on('blur', blur)
    return () => editor.destroy()
  }, [editor, update, focus, blur])
  // Without a word about it: that is no change of the text.
  useEffect(() => editor.setEditable(!readOnly, false), [editor, readOnly])

  const cards = useCardLookup()
  useEffect(() => editor.view.dispatch(withCards(editor.state.tr, cards)), [editor, cards])
  return editor
}

const newEditor = ({
  extensions,
  placeholder,
  readOnly,
  onBeforeCreate,
  onCreate,
}: TextEditorOptions): Editor => {
  const editor = new Editor({
    extensions: [...extensions, CardRefs, Placeholder.configure({ placeholder })],
    editable: !readOnly,
    // They are in the style sheet.
    injectCSS: false,
    editorProps: {
      attributes: {
        class: 'prose',
        spellcheck: 'true',
        ...(!readOnly && { role: 'textbox', 'aria-multiline': 'true', 'aria-label': 'Text' }),
      },
    },
    onBeforeCreate: created => onBeforeCreate(created.editor),
  })
  onCreate(editor)
  return editor
}

/** Shows another text. Only what differs is replaced, so the caret keeps its place, and nothing goes into the history. */
export const replaceText = ({ state, view }: Editor, next: Node): void => {
  const { doc, tr: change } = state
  const start = doc.content.findDiffStart(next.content)
  const end = doc.content.findDiffEnd(next.content)
  if (start === null || !end) return
  // The same text before and behind a change may overlap.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  change.replace(start, end.a + overlap, next.slice(start, end.b + overlap))
  if (!change.doc.eq(next)) change.replaceWith(0, change.doc.content.size, next.content)
  view.dispatch(change.setMeta('addToHistory', false).setMeta('preventUpdate', true))
}
