/**
 * A Markdown text beside what the editor made of it. Whatever the person leaves alone is written back as it was, with
 * the space around it; only a block that changed is written anew.
 */
import type { Node, Schema } from '@tiptap/pm/model'
import type { Parsed } from '../../markdown/parse'
import type { EditorNode } from './editorNodes'
import { editorBlock, sourceBlock } from './fromMarkdown'
import type { Origin } from './origins'
import { originsOf } from './origins'
import type { Manner } from './toMarkdown'
import { blockToMarkdown, mannerOf } from './toMarkdown'

export type NoteText = {
  /** The text as the editor shows it. */
  readonly doc: Node
  /** What the editor holds now, as Markdown. */
  readonly write: (doc: Node) => string
}

/** A block as it was written. */
type Source = {
  readonly text: string
  /** What stands between the block before it and this one. */
  readonly gap: string
  readonly type: string
  /** It stands so far to the right that a list above would take it in. */
  readonly isIndented: boolean
  /** It takes in all that follows. */
  readonly isOpen: boolean
}

type Written = { readonly text: string; readonly type: string; readonly origin: Origin }

export const noteText = (parsed: Parsed, schema: Schema): NoteText => {
  const { text, definitions } = parsed
  const parts = partsOf(parsed)
  const sources = parts.map(({ source }) => source)
  const nodes = parts.map(({ node }) => schema.nodeFromJSON(node))
  const numberOf = numberBlocks()
  const was = nodes.map(numberOf)
  const manner = mannerOf(text)
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n'
  const end = text.slice(parts.at(-1)?.end)
  const anew = new WeakMap<Node, string>()

  const writeAnew = (block: Node, like: Source | undefined, other?: Partial<Manner>): string => {
    const json: EditorNode = block.toJSON()
    const own = { ...manner, ...(like?.type === block.type.name && mannerOf(like.text)), ...other }
    return blockToMarkdown(json, own, definitions.size > 0).replaceAll('\n', lineEnd)
  }
  const writeBlock = (block: Node, origin: Origin): string => {
    const known = anew.get(block)
    if (known !== undefined) return known
    const written = writeAnew(block, sources[origin.first ?? -1])
    anew.set(block, written)
    return written
  }

  const write = (doc: Node): string => {
    const blocks = doc.children.filter(block => !isBlank(block))
    const origins = originsOf(blocks.map(numberOf), was)
    let all = ''
    let before: Written | undefined
    for (const [at, block] of blocks.entries()) {
      const origin = origins[at] ?? {}
      const source = sources[origin.same ?? -1]
      const isAsWas =
        source &&
        !(source.isOpen && at < blocks.length - 1) &&
        !(source.isIndented && takesIn(before, (origin.same ?? 0) - 1))
      const type = block.type.name
      let own = isAsWas ? source.text : writeBlock(block, origin)
      // Two lists with the same sign would be one.
      const sign = before?.type === type && type.endsWith('List') && signOf(own)
      if (sign && sign === signOf(before?.text)) own = writeAnew(block, undefined, OTHER_SIGN[sign])
      const written = { text: own, type, origin }
      all += gapBetween(before, written, sources) ?? (before ? lineEnd + lineEnd : '')
      all += own
      before = written
    }
    return all + end
  }
  return { doc: schema.node('doc', null, nodes.length ? nodes : [schema.node('paragraph')]), write }
}

type Part = { readonly node: EditorNode; readonly source: Source; readonly end: number }

/** The blocks of a text. Definitions that follow each other line by line are one. */
const partsOf = ({ text, blocks }: Parsed): readonly Part[] => {
  const parts: Part[] = []
  for (const block of blocks) {
    const start = block.position?.start.offset ?? 0
    const end = block.position?.end.offset ?? start
    const before = parts.at(-1)
    const space = text.slice(before?.end ?? 0, start)
    const gap = space.replace(/[ \t]+$/, '')
    const isDefinition = block.type === 'definition'
    if (before && isDefinition && before.source.type === 'definition' && !BLANK_LINE.test(gap)) {
      const source = { ...before.source, text: before.source.text + space + text.slice(start, end) }
      parts.splice(-1, 1, { node: sourceBlock(source.text), source, end })
      continue
    }
    const node = editorBlock(block, text)
    const own = space.slice(gap.length) + text.slice(start, end)
    const isCode = block.type === 'code'
    const source = {
      text: own,
      gap,
      type: isDefinition ? block.type : node.type,
      isIndented: /^(?: {2}|\t)/.test(own),
      isOpen: isCode && /^ {0,3}[`~]/.test(own) && !isClosed(own),
    }
    parts.push({ node, source, end })
  }
  return parts
}

/** Whether an indented text would go on with the block above it, which isn't the one that stood there. */
const takesIn = (above: Written | undefined, place: number): boolean => {
  if (above?.type === 'codeBlock' || above?.type === 'sourceBlock') return above.origin.last !== place
  return above?.type.endsWith('List') === true && above.origin.same !== place
}

const BLANK_LINE = /\n[ \t]*\r?\n/

const isClosed = (code: string): boolean => /^ *(`{3,}|~{3,})[^]*\n[ \t>]*\1[`~]*[ \t]*$/.test(code)

const isBlank = ({ type, children }: Node): boolean =>
  type.name === 'paragraph' && children.every(({ text }) => text !== undefined && /^[ \t\n]*$/.test(text))

/** The space that stood between two blocks, where it still parts them; nothing where there was none. */
const gapBetween = (
  before: Written | undefined,
  { text, type, origin }: Written,
  sources: readonly Source[],
): string | undefined => {
  const { first = -1 } = origin
  const source = sources[first]
  if (!source || (before ? before.origin.last : -1) !== first - 1) return undefined
  const { gap } = source
  if (!before || BLANK_LINE.test(gap)) return gap
  const previous = sources[first - 1]
  if (text === source.text && before.text === previous?.text) return gap
  // Without a blank line, a block ends where the next one begins in a way that only its kind can.
  const staysApart =
    before.type === previous?.type &&
    type === source.type &&
    !(before.type === 'paragraph' && type.endsWith('List') && !/^(?:[-*+]|1[.)])[ \t]+\S/.test(text))
  return staysApart ? gap : undefined
}

type ListSign = '-' | '*' | '+' | '.' | ')'

/** What marks the items of a list. */
const signOf = (list = ''): ListSign | undefined => {
  const sign = /^ *\d*([-*+.)])/.exec(list)?.[1]
  return SIGNS.find(known => known === sign)
}

const SIGNS = ['-', '*', '+', '.', ')'] as const

const OTHER_SIGN: Readonly<Record<ListSign, Partial<Manner>>> = {
  '-': { bullet: '*' },
  '*': { bullet: '-' },
  '+': { bullet: '-' },
  '.': { bulletOrdered: ')' },
  ')': { bulletOrdered: '.' },
}

/** Gives equal blocks the same number. A live room drops marks from all but text, so they don't count there. */
const numberBlocks = (): ((block: Node) => number) => {
  const numbers = new Map<string, number>()
  const known = new WeakMap<Node, number>()
  return block => {
    const before = known.get(block)
    if (before !== undefined) return before
    const shape = JSON.stringify(shapeOf(block))
    const number = numbers.get(shape) ?? numbers.size
    numbers.set(shape, number)
    known.set(block, number)
    return number
  }
}

const shapeOf = ({ text, marks, type, attrs, children }: Node): unknown =>
  text === undefined
    ? [type.name, attrs, ...children.map(shapeOf)]
    : [text, ...marks.map(mark => [mark.type.name, mark.attrs])]
