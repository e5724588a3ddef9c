/** Markdown as the editor shows it. What it has no format for stands there as it was written. */
import type { ListItem, PhrasingContent, RootContent, Table } from 'mdast'
import type { EditorNode, Mark } from './editorNodes'
import { BREAK_TAG } from './editorNodes'

/** One block of a text. The text is the whole one, which the block's place counts in. */
export const editorBlock = (block: RootContent, text: string): EditorNode => {
  const inside = (children: readonly RootContent[]): readonly EditorNode[] =>
    children.length ? children.map(child => editorBlock(child, text)) : [EMPTY]
  switch (block.type) {
    case 'paragraph':
      return withContent({ type: 'paragraph' }, inline(block.children, text))
    case 'heading':
      return withContent({ type: 'heading', attrs: { level: block.depth } }, inline(block.children, text))
    case 'blockquote':
      return { type: 'blockquote', content: inside(block.children) }
    case 'list': {
      const content = block.children.map(item => {
        const [first, ...others] = item.children
        const box = first && emptyBox(first, text)
        return box
          ? listItem({ ...item, checked: box !== '[ ]' }, [
              EMPTY,
              ...others.map(other => editorBlock(other, text)),
            ])
          : listItem(item, inside(item.children))
      })
      const loose = block.spread === true
      return block.ordered
        ? { type: 'orderedList', attrs: { start: block.start ?? 1, loose }, content }
        : { type: 'bulletList', attrs: { loose }, content }
    }
    case 'code': {
      const language = [block.lang, block.meta].filter(Boolean).join(' ') || null
      return { type: 'codeBlock', attrs: { language }, ...textOnly(block.value) }
    }
    case 'thematicBreak':
      return { type: 'horizontalRule' }
    case 'table':
      return table(block, text)
    default:
      return sourceBlock(sourceOf(block, text))
  }
}

export const sourceBlock = (source: string): EditorNode => ({
  type: 'sourceBlock',
  ...textOnly(source.trimStart()),
})

const EMPTY: EditorNode = { type: 'paragraph' }

const withContent = (node: EditorNode, content: readonly EditorNode[]): EditorNode =>
  content.length ? { ...node, content } : node

const textOnly = (text: string): Pick<EditorNode, 'content'> =>
  text ? { content: [{ type: 'text', text: text.replaceAll(/\r\n?/g, '\n') }] } : {}

const listItem = ({ checked, spread }: ListItem, content: readonly EditorNode[]): EditorNode => ({
  type: 'listItem',
  attrs: { checked: checked ?? null, loose: spread === true },
  content,
})

/** Readers take a box for one only where words follow. In a list that is being written, they are still to come. */
const emptyBox = (block: RootContent, text: string): string | undefined => {
  const isText = block.type === 'paragraph' && block.children.every(({ type }) => type === 'text')
  return isText ? /^\[[ x]\]$/i.exec(sourceOf(block, text))?.[0] : undefined
}

/** Every row gets as many cells as the longest has. */
const table = ({ align, children }: Table, text: string): EditorNode => {
  const columns = Math.max(...children.map(row => row.children.length))
  return {
    type: 'table',
    content: children.map((row, place) => ({
      type: 'tableRow',
      content: Array.from({ length: columns }, (_, at) => ({
        type: place ? 'tableCell' : 'tableHeader',
        attrs: { align: align?.[at] ?? null },
        content: [withContent(EMPTY, inline(row.children[at]?.children ?? [], text))],
      })),
    })),
  }
}

const inline = (
  nodes: readonly PhrasingContent[],
  text: string,
  marks: readonly Mark[] = [],
): readonly EditorNode[] =>
  nodes.flatMap(node => {
    const marked = (mark: Mark, children: readonly PhrasingContent[]): readonly EditorNode[] =>
      inline(children, text, [...marks, mark])
    const asSource = (): readonly EditorNode[] => lines(sourceOf(node, text), [...marks, { type: 'source' }])
    switch (node.type) {
      case 'text':
        return lines(node.value, marks)
      case 'strong':
        return marked({ type: 'bold' }, node.children)
      case 'emphasis':
        return marked({ type: 'italic' }, node.children)
      case 'delete':
        return marked({ type: 'strike' }, node.children)
      case 'inlineCode':
        return [{ type: 'text', text: node.value, marks: [...marks, { type: 'code' }] }]
      case 'break':
        return [{ type: 'hardBreak' }]
      case 'html':
        return BREAK_TAG.test(node.value) ? [{ type: 'hardBreak', attrs: { tag: node.value } }] : asSource()
      case 'image': {
        const { url: src, alt, title } = node
        const link = marks.find(({ type }) => type === 'link')?.attrs ?? null
        return [{ type: 'image', attrs: { src, alt: alt ?? null, title: title ?? null, link } }]
      }
      case 'link': {
        const { url: href, title } = node
        const words = marked({ type: 'link', attrs: { href, title: title ?? null } }, node.children)
        return words.length ? words : asSource()
      }
      default:
        return asSource()
    }
  })

/** The text of one paragraph. Where its source goes on in a new line, the editor does too, without showing it. */
const lines = (text: string, marks: readonly Mark[]): readonly EditorNode[] =>
  text
    .split(/\r\n?|\n/)
    .flatMap((line, at) => [
      ...(at ? [{ type: 'softBreak' }] : []),
      ...(line ? [{ type: 'text', text: line, marks }] : []),
    ])

/** A part of the text as it was written. Further lines lose the signs of the quotes and lists that they stand in. */
const sourceOf = ({ position }: RootContent, text: string): string => {
  const source = text.slice(position?.start.offset, position?.end.offset)
  const before = (position?.start.column ?? 1) - 1
  return before ? source.replaceAll(new RegExp(`(?<=\\n)[ \\t>]{0,${before}}`, 'g'), '') : source
}
