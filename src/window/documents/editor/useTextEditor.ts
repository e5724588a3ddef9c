/** The editor beneath a formatted text. */
import type { AnyExtension, EditorEvents } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import type { Slice } from '@tiptap/pm/model'
import { Editor } from '@tiptap/react'
import { useEffect, useLayoutEffect, useState } from 'react'
import { useStable } from '../../app/state/stable'
import { CardRefs, withCards } from './cardRefs'
import { readableHtml } from './pastedHtml'
import { fitForCell, pastedMarkdown, refusePicture } from './pastedText'
import { useCardLookup } from './useCardLookup'

type TextEditorOptions = {
  readonly extensions: readonly AnyExtension[]
  readonly placeholder: string
  readonly readOnly: boolean
  /** It is yet to get the rest of its text, and can't be written in until then. */
  readonly isPart: boolean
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
  const { readOnly, isPart } = options
  const [editor] = useState(() => newEditor(options))
  const update = useStable(options.onUpdate)
  const focus = useStable(options.onFocus)
  const blur = useStable(options.onBlur)
  useEffect(() => {
    editor.on('update', update).on('focus', focus).on('blur', blur)
    return () => editor.destroy()
  }, [editor, update, focus, blur])
  // Without a word about it: that is no change of the text.
  useLayoutEffect(() => editor.setEditable(!readOnly && !isPart, false), [editor, readOnly, isPart])

  const cards = useCardLookup()
  useEffect(() => editor.view.dispatch(withCards(editor.state.tr, cards)), [editor, cards])
  return editor
}

const newEditor = ({
  extensions,
  placeholder,
  readOnly,
  isPart,
  onBeforeCreate,
  onCreate,
}: TextEditorOptions): Editor => {
  const editor = new Editor({
    extensions: [...extensions, CardRefs, Placeholder.configure({ placeholder })],
    editable: !readOnly && !isPart,
    // They are in the style sheet.
    injectCSS: false,
    editorProps: {
      transformPastedHTML: readableHtml,
      // Pasted as plain text, signs stay signs.
      clipboardTextParser: (text, _, isPlain, { state }) =>
        (isPlain ? undefined : pastedMarkdown(text, state.schema)) as Slice,
      transformPasted: (pasted, { state }) => fitForCell(pasted, state),
      handlePaste: (_, { clipboardData }) => refusePicture(clipboardData),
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
