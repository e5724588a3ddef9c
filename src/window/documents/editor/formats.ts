/** What a formatted text can hold. `text/` reads it from Markdown and writes it back. */
import type { AnyExtension, KeyboardShortcutCommand } from '@tiptap/core'
import { Extension, flattenExtensions, Mark, Node } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node as TextNode } from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { StarterKit } from '@tiptap/starter-kit'
import { CheckItems, checkItemView } from './checkItems'
import { Link } from './link'
import { NoteImage } from './NoteImage'
import { typedFootnotes, typedSigns } from './typedSigns'

/** In a live room the shared document has the history, so the editor keeps none. */
export const formats = ({ history }: { readonly history: boolean }): AnyExtension[] => [
  // What a click or an empty line at the end would add to a text that nobody changed.
  ...flattenExtensions([StarterKit.configure({ link: false, underline: false, trailingNode: false })])
    .filter(({ name }) => name !== 'starterKit' && (history || name !== 'undoRedo'))
    .map(fitted),
  AsWritten,
  ToTheEnds,
  CheckItems,
  Link,
  NoteImage,
  Table.configure({ View: null, renderWrapper: true }),
  TableRow,
  TableHeader.extend({ content: 'paragraph+' }),
  TableCell.extend({ content: 'paragraph+' }),
  SoftBreak,
  SourceBlock,
  SourceText,
]

/** Agents write code within links and bold text, and lists whose items begin with code or another list. */
const fitted = (extension: AnyExtension): AnyExtension => {
  // What an extension brings along stands in the list already.
  const keys = { addKeyboardShortcuts: ownKeys, addExtensions: () => [] }
  if (extension instanceof Mark)
    return extension.extend(
      extension.name === 'code' ? { ...keys, excludes: '' } : { ...keys, ...typedSigns(extension.name) },
    )
  if (!(extension instanceof Node)) return extension.extend(keys)
  return extension.extend(
    extension.name === 'listItem' ? { ...keys, content: 'block+', addNodeView: () => checkItemView } : keys,
  )
}

/** The formats' other shortcuts belong to the window: Ctrl+Shift+B opens the board. */
function ownKeys(this: { readonly parent: (() => Shortcuts) | undefined }): Shortcuts {
  const all = Object.entries(this.parent?.() ?? {})
  return Object.fromEntries(all.filter(([keys]) => OWN_KEYS.has(keys) || !/(?:Mod|Alt|Ctrl)-/.test(keys)))
}

type Shortcuts = Record<string, KeyboardShortcutCommand>

const OWN_KEYS = new Set(['Mod-b', 'Mod-i', 'Mod-e', 'Mod-Shift-s', 'Mod-z', 'Shift-Mod-z', 'Mod-y'])

/** What a text says beyond its formats, kept for the Markdown. */
const AsWritten = Extension.create({
  name: 'asWritten',
  addGlobalAttributes: () => [
    {
      types: ['bulletList', 'orderedList', 'listItem'],
      attributes: { loose: { default: false, rendered: false } },
    },
    { types: ['hardBreak'], attributes: { tag: { default: null, rendered: false } } },
  ],
})

/**
 * The keys that lead to the ends of a text. The browser knows no place behind a table or a line that ends it, and loses
 * its way where a long text isn't laid out.
 */
const ToTheEnds = Extension.create({
  name: 'toTheEnds',
  addKeyboardShortcuts() {
    const keyTo =
      (end: (state: EditorState) => Transaction): KeyboardShortcutCommand =>
      ({ editor: { state, view } }) => {
        view.dispatch(end(state).scrollIntoView())
        return true
      }
    const selectTo = (change: Transaction, { anchor }: Selection, place: number): Transaction =>
      change.setSelection(TextSelection.between(change.doc.resolve(anchor), change.doc.resolve(place)))
    const toStart = keyTo(({ doc, tr }) => tr.setSelection(Selection.atStart(doc)))
    const toEnd = keyTo(({ doc, tr }) =>
      tr.setSelection(endsClosed(doc) ? new GapCursor(doc.resolve(doc.content.size)) : Selection.atEnd(doc)),
    )
    const selectToStart = keyTo(({ selection, tr }) => selectTo(tr, selection, 0))
    const selectToEnd = keyTo(({ doc, schema, selection, tr }) => {
      // What is selected ends in a text: in an empty line, which isn't saved.
      if (endsClosed(doc))
        tr.insert(doc.content.size, schema.node('paragraph')).setMeta('addToHistory', false)
      return selectTo(tr, selection, tr.doc.content.size)
    })
    return {
      'Ctrl-Home': toStart,
      'Meta-ArrowUp': toStart,
      'Ctrl-End': toEnd,
      'Meta-ArrowDown': toEnd,
      'Ctrl-Shift-Home': selectToStart,
      'Meta-Shift-ArrowUp': selectToStart,
      'Ctrl-Shift-End': selectToEnd,
      'Meta-Shift-ArrowDown': selectToEnd,
    }
  },
})

const endsClosed = ({ lastChild: last }: TextNode): boolean =>
  last !== null && !last.isTextblock && (last.isAtom || last.type.spec.isolating === true)

/** Where the source of a paragraph goes on in a new line. Readers see a blank. */
const SoftBreak = Node.create({
  name: 'softBreak',
  group: 'inline',
  inline: true,
  selectable: false,
  parseHTML: () => [{ tag: 'span[data-soft-break]' }],
  renderHTML: () => ['span', { 'data-soft-break': '' }, ' '],
  renderText: () => ' ',
})

/** Markdown that has no format here, such as HTML and footnotes. It shows as it was written. */
const SourceBlock = Node.create({
  name: 'sourceBlock',
  group: 'block',
  content: 'text*',
  marks: '',
  code: true,
  defining: true,
  parseHTML: () => [{ tag: 'pre[data-source]', preserveWhitespace: 'full', priority: 60 }],
  renderHTML: () => ['pre', { 'data-source': '', class: 'prose-source' }, 0],
})

const SourceText = Mark.create({
  name: 'source',
  inclusive: false,
  ...typedFootnotes,
  parseHTML: () => [{ tag: 'span[data-source]' }],
  renderHTML: () => ['span', { 'data-source': '', class: 'prose-source' }, 0],
})
