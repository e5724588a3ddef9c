import type { EditorState, Selection } from '@tiptap/pm/state'
import { AllSelection, TextSelection } from '@tiptap/pm/state'

/** "Select all" takes the document itself, which stands in no list and no quote. Its text does. */
export const selectedText = ({ doc, selection }: Pick<EditorState, 'doc' | 'selection'>): Selection =>
  selection instanceof AllSelection
    ? TextSelection.between(doc.resolve(0), doc.resolve(doc.content.size))
    : selection
