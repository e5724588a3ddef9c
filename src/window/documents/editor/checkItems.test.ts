/*
 * Runs the list buttons on whole texts: each row's Markdown is parsed, loaded into an editor
 * without a page, selected from end to end, toggled and written back as Markdown.
 */
import { Editor, getSchema } from '@tiptap/core'
import { AllSelection } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { parseMarkdown } from '../../markdown/parse'
import { noteText } from '../text/noteText'
import { formats } from './formats'
import { selectedText } from './selectedText'

// In the last three rows the selection already has that kind, so the button dissolves the list,
// nested items too. In the first, the list begun at 7 joins the one before it, so "e" becomes 5.
test.each([
  ['a\n\n- b\n  1. deep\n- c\n\nd\n\n7. e', 'numbers', '1. a\n2. b\n   1. deep\n3. c\n4. d\n5. e'],
  ['- a\n\nb', 'bullets', '- a\n- b'],
  ['- [x] a\n- b\n\nc', 'checks', '- [x] a\n- [ ] b\n- [ ] c'],
  ['- a\n- [x] b', 'checks', '- [ ] a\n- [x] b'],
  ['1. a\n\n- [x] b', 'bullets', '- a\n- b'],
  ['> a\n>\n> - b', 'numbers', '> 1. a\n> 2. b'],
  ['a\n\nb', 'bullets', '- a\n- b'],
  ['- a\n- b', 'bullets', 'a\n\nb'],
  ['- a\n  - b\n\n    > c', 'bullets', 'a\n\nb\n\n> c'],
  ['- [x] a\n  - b\n    1. c\n  - d\n- e', 'checks', 'a\n\nb\n\nc\n\nd\n\ne'],
] as const)('all of %j with the button for %s becomes %j', (text, kind, list) => {
  const extensions = formats({ history: true })
  // The editor builds a schema of its own, so the document reaches it as JSON.
  const { doc, write } = noteText(parseMarkdown(text) ?? expect.unreachable(), getSchema(extensions))
  const editor = new Editor({ element: null, extensions, content: doc.toJSON(), injectCSS: false })
  editor
    .chain()
    .command(({ tr }) =>
      Boolean(tr.setSelection(selectedText({ doc: tr.doc, selection: new AllSelection(tr.doc) }))),
    )
    .toggleListKind(kind)
    .run()
  expect(write(editor.state.doc)).toBe(list)
  editor.destroy()
})
