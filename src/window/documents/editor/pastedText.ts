/** What comes into a formatted text from the clipboard without formats of its own. */
import type { RootContent } from 'mdast'
import type { Node, Schema } from '@tiptap/pm/model'
import { Fragment, Slice } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { raise } from '../../app/appEvents'
import { parseMarkdown } from '../../markdown/parse'
import type { EditorNode } from '../text/editorNodes'
import { noteText } from '../text/noteText'

/**
 * A plain text that is Markdown, as an agent's answer is, with its formats; nothing for any other, whose lines stay as they
 * are. As plain signs, its headings and lists would be saved with a backslash before each.
 */
export const pastedMarkdown = (text: string, schema: Schema): Slice | undefined => {
  const parsed = parseMarkdown(text.replaceAll(/\r\n?/g, '\n'))
  if (!parsed?.blocks.some(block => isFormatted(block, parsed.text))) return undefined
  const doc = schema.nodeFromJSON(withLines(noteText(parsed, schema).doc.toJSON()))
  return new Slice(doc.content, 0, 0)
}

const FORMATS: ReadonlySet<string> = new Set([
  'heading',
  'list',
  'blockquote',
  'table',
  'strong',
  'emphasis',
  'delete',
  'inlineCode',
  'image',
])

const isFormatted = (node: RootContent, text: string): boolean => {
  const start = node.position?.start.offset ?? 0
  // Indented lines may be anything, and an address is a link without signs too.
  if (node.type === 'code') return /[`~]/.test(text.charAt(start))
  if (node.type === 'link' && text.charAt(start) === '[') return true
  return (
    FORMATS.has(node.type) || ('children' in node && node.children.some(child => isFormatted(child, text)))
  )
}

/** Whoever copied an address or a poem sees its lines, which Markdown would join. */
const withLines = (node: EditorNode): EditorNode =>
  node.type === 'softBreak'
    ? { type: 'hardBreak' }
    : { ...node, ...(node.content && { content: node.content.map(withLines) }) }

/** What comes into the cell of a table, as lines: a heading or a list among them would tear the table in two. */
export const fitForCell = (pasted: Slice, { selection: { $from }, schema }: EditorState): Slice => {
  const isInCell = Array.from({ length: $from.depth }, (_, depth) => $from.node(depth + 1)).some(isOfTable)
  const { content } = pasted
  // Cells that are pasted take the place of others.
  const isCells = content.childCount === 1 && content.firstChild && isOfTable(content.firstChild)
  const isLines = content.content.every(({ type }) => type.isInline || type.name === 'paragraph')
  if (!isInCell || isCells || isLines) return pasted
  const lines: Node[] = []
  let sign = ''
  content.descendants((block, _, list, at) => {
    if (block.type.name === 'listItem') sign = itemSign(list?.attrs.start, at)
    if (!block.isTextblock) return true
    const parts = block.type.spec.code
      ? block.textContent.split('\n').map(line => Fragment.from(line ? schema.text(line) : null))
      : [block.content]
    // The first may go on a line that is there.
    const isItem = sign !== '' && (lines.length > 0 || $from.parentOffset === 0)
    const start = Fragment.from(isItem ? schema.text(sign) : null)
    lines.push(...parts.map((part, line) => schema.node('paragraph', null, line ? part : start.append(part))))
    sign = ''
    return false
  })
  return new Slice(Fragment.from(lines), 1, 1)
}

const isOfTable = ({ type }: Node): boolean => type.spec.tableRole !== undefined

/** What is left of an item's bullet or number in a cell, which holds no list. */
export const itemSign = (start: unknown, at: number): string =>
  typeof start === 'number' ? `${start + at}. ` : '• '

/** Says of a picture that it can't be pasted. It would be gone without a word otherwise. */
export const refusePicture = (pasted: DataTransfer | null): boolean => {
  // A program may add a picture of the text that was copied in it.
  if (!pasted?.files.length || pasted.getData('text/plain') || pasted.getData('text/html')) return false
  raise('app:refused', "Pictures and files can't be pasted into a note. You can paste them into a chat.")
  return true
}
