/** How another text takes the place of the one in an editor, while someone may be writing there. */
import { Fragment, type Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'
import type { Editor } from '@tiptap/react'
import { align, MAX_ALIGNED } from '../../../shared/basics/align'
import { samePlace } from './samePlace'

/** Where somebody writes: the places in a text between which it is selected. */
export type Caret = { readonly text: Node; readonly from: number; readonly to: number }

/** Where the person writes, if they do. */
export const caretIn = ({ isFocused, state: { doc, selection } }: Editor): Caret | undefined =>
  isFocused ? { text: doc, from: selection.from, to: selection.to } : undefined

/**
 * Shows another text. Only what differs is replaced, so that the person can still undo what they wrote in between. The
 * caret keeps its place, and nothing goes into the history.
 */
export const replaceText = (editor: Editor, text: Node): void => {
  const { doc, tr: change } = editor.state
  const next = withOpenEnds(doc, text)
  for (const { from, to, nextFrom, nextTo } of differences(doc, next)) {
    const [old, now] = [doc.content.cut(from, to), next.content.cut(nextFrom, nextTo)]
    const start = old.findDiffStart(now)
    const end = old.findDiffEnd(now)
    if (start === null || !end) continue
    // The same text before and behind a change may overlap.
    const overlap = Math.max(0, start - Math.min(end.a, end.b))
    change.replace(
      from + start,
      from + end.a + overlap,
      next.slice(nextFrom + start, nextFrom + end.b + overlap),
    )
  }
  if (!change.docChanged) return
  if (!change.doc.eq(next)) change.replaceWith(0, change.doc.content.size, next.content)
  const caret = caretIn(editor)
  if (caret) putCaret(change, caret)
  editor.view.dispatch(change.setMeta('addToHistory', false).setMeta('preventUpdate', true))
}

type Difference = {
  readonly from: number
  readonly to: number
  readonly nextFrom: number
  readonly nextTo: number
}

/** What stands between the blocks that a text and the next one share, the last first: its place in each. */
const differences = (old: Node, next: Node): readonly Difference[] => {
  const found: Difference[] = []
  let [block, place, nextPlace] = [0, 0, 0]
  let [from, nextFrom] = [0, 0]
  const pass = (count: number): void => {
    for (const end = block + count; block < end; block++) place += old.child(block).nodeSize
  }
  const end = (): void => {
    if (place > from || nextPlace > nextFrom) found.unshift({ from, to: place, nextFrom, nextTo: nextPlace })
  }
  for (const shared of next.children) {
    const at = old.children.indexOf(shared, block)
    if (at >= 0) {
      pass(at - block)
      end()
      pass(1)
      from = place
      nextFrom = nextPlace + shared.nodeSize
    }
    nextPlace += shared.nodeSize
  }
  pass(old.childCount - block)
  end()
  return found
}

/**
 * Markdown knows no empty lines, and no blanks at a line's end. Somebody may be about to write behind either, here or in
 * another window of the room, so both stay.
 */
const withOpenEnds = (doc: Node, next: Node): Node => {
  const [old, now] = [doc.children, next.children]
  if (!doc.textContent || Math.max(old.length, now.length) > MAX_ALIGNED) return next
  const blocks: Node[] = []
  /** What stands in the place of old blocks, one for one. */
  const changed: Node[] = []
  for (const { kind, thing } of align(now, old, shapeOf, 'del')) {
    if (kind === 'del') changed.push(thing)
    else if (kind === 'same') blocks.push(...changed.splice(0), thing)
    else if (isBlank(thing)) blocks.push(thing)
    else blocks.push(...changed.splice(0, 1))
  }
  return next.copy(Fragment.from([...blocks, ...changed]))
}

/** A line on which nothing is written yet. A picture alone on its line has no text either. */
const isBlank = ({ type, textContent, children }: Node): boolean =>
  type.name === 'paragraph' && !textContent.trim() && children.every(({ isText }) => isText)

const shapeOf = (block: Node): string => JSON.stringify(block).replaceAll(/ +"\}/g, '"}')

/** Has the person write on in this editor where they did in another version of its text. */
export const resume = (editor: Editor, caret: Caret): void => {
  const change = editor.state.tr
  putCaret(change, caret)
  editor.view.dispatch(change.setMeta('addToHistory', false).setMeta('preventUpdate', true))
  editor.view.focus()
}

/**
 * Markdown knows no empty lines, and no blanks at a line's end. Where the caret stands, either is about to be written
 * behind, so it comes back.
 */
const putCaret = (change: Transaction, { text, from, to }: Caret): void => {
  const { schema } = change.doc.type
  const { parent, parentOffset, depth } = text.resolve(to)
  const isAtEnd = from === to && parentOffset === parent.content.size
  const blanks = isAtEnd ? (/ *$/.exec(parent.textContent)?.[0] ?? '') : ''
  const isEmptyLine = depth === 1 && isAtEnd && isBlank(parent)
  if (isEmptyLine && from > 1) {
    const above = change.doc.resolve(placeIn(text, text.resolve(from - parentOffset - 1).pos - 1, change.doc))
    const place = above.depth ? above.after(1) : above.pos
    const { textContent: written } = parent
    const next = change.doc.resolve(place).nodeAfter
    const isThere = next && isBlank(next) && next.textContent === written
    if (!isThere)
      change.insert(place, schema.node('paragraph', null, written ? schema.text(written) : undefined))
    change.setSelection(TextSelection.near(change.doc.resolve(place + 1 + written.length)))
    return
  }
  const start = placeIn(text, from - blanks.length, change.doc)
  const { parent: line, parentOffset: at } = change.doc.resolve(start)
  const isThere = line.textBetween(at, Math.min(at + blanks.length, line.content.size)) === blanks
  if (line.inlineContent && !isThere) change.insertText(blanks, start)
  const end = from === to ? start + blanks.length : placeIn(text, to, change.doc)
  change.setSelection(
    TextSelection.between(change.doc.resolve(from === to ? end : start), change.doc.resolve(end)),
  )
}

/** The place in a new version of a text that one in the old has become. */
const placeIn = (old: Node, place: number, next: Node): number =>
  samePlace(lettersOf(old), place, lettersOf(next))

/** One sign for each place in a text. */
const lettersOf = (doc: Node): readonly string[] => {
  const letters = Array<string>(doc.content.size).fill('\n')
  doc.descendants(({ text = '' }, start) => {
    for (let at = 0; at < text.length; at++) letters[start + at] = text.charAt(at)
  })
  return letters
}
