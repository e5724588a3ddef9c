/** What the editor holds, written as Markdown: one block at a time, in the manner of the text it belongs to. */
import type {
  AlignType,
  BlockContent,
  Link,
  ListItem,
  Node,
  Nodes,
  Parents,
  RootContent,
  TableCell,
  TableRow,
  Text,
} from 'mdast'
import { gfmToMarkdown } from 'mdast-util-gfm'
import type { Handle, Options } from 'mdast-util-to-markdown'
import { defaultHandlers, toMarkdown } from 'mdast-util-to-markdown'
import { isText } from '../../../shared/basics/shapes'
import { FORMULA } from '../../../shared/documents/formulas'
import type { EditorNode } from './editorNodes'
import { inlineTree } from './inlineTree'

/** Markdown that goes into the text as it is. */
type SourceNode = Node & { type: 'source'; value: string }

declare module 'mdast' {
  interface PhrasingContentMap {
    source: SourceNode
  }
  interface RootContentMap {
    source: SourceNode
  }
  interface BlockContentMap {
    source: SourceNode
  }
}

/** How a text spells what can be spelled in several ways. */
export type Manner = Pick<
  Options,
  'bullet' | 'bulletOrdered' | 'emphasis' | 'strong' | 'fence' | 'incrementListMarker'
> & {
  /** Cells are filled up with blanks, so that their columns stand under each other. */
  readonly tablePipeAlign: boolean
}

/** The manner of a text, taken from the first place that shows it. */
export const mannerOf = (text: string): Manner => ({
  bullet: oneOf(['-', '*', '+'], /^[ >]*([-*+])[ \t]+\S/m.exec(text)?.[1]),
  bulletOrdered: oneOf(['.', ')'], /^[ >]*\d+([.)])[ \t]+\S/m.exec(text)?.[1]),
  emphasis: /(?<![\w*_\\])_[^\s_]/.test(text) && !/(?<![\w*_\\])\*[^\s*]/.test(text) ? '_' : '*',
  strong: /(?<![\w\\])__[^\s_]/.test(text) && !/\*\*[^\s*]/.test(text) ? '_' : '*',
  fence: /^[ >]*~~~/m.test(text) && !/^[ >]*```/m.test(text) ? '~' : '`',
  incrementListMarker: !/^([ >]*)(\d+)[.)][ \t].*\n(?:\1[ \t]+.*\n)*\1\2[.)][ \t]/m.test(text),
  tablePipeAlign: /^[ >]*\|.*(?: {3}| -{5,}).*\|\s*$/m.test(text),
})

const oneOf = <Sign extends string>(signs: readonly [Sign, ...Sign[]], found: string | undefined): Sign =>
  signs.find(sign => sign === found) ?? signs[0]

/** A block as Markdown, without a line end. The text may have references, which "[words]" could be one of. */
export const blockToMarkdown = (block: EditorNode, manner: Manner, hasReferences: boolean): string => {
  const { tablePipeAlign, ...options } = manner
  return toMarkdown(
    { type: 'root', children: [blockNode(block)] },
    {
      ...options,
      handlers: {
        source: writeSource,
        text: writeText,
        link: writeLink,
        root: (node, parent, state, info) => {
          // Words, addresses and titles all pass through here.
          const safe = state.safe.bind(state)
          state.safe = (value, config) =>
            withoutNeedlessSigns(safe(value, config), {
              hasReferences,
              inLabel: state.stack.includes('label'),
              inPairedAddress: state.stack.at(-1) === 'destinationRaw' && hasPairedBrackets(value ?? ''),
            })
          return defaultHandlers.root(node, parent, state, info)
        },
      },
      listItemIndent: 'one',
      rule: '-',
      extensions: [tablePipeAlign ? WITH_ALIGNED_TABLES : WITH_PLAIN_TABLES],
    },
  ).replace(/\n$/, '')
}

/** Without its rules for bare addresses: they read "ana@a.example" as text and would write a backslash into it. */
const gfm = (tablePipeAlign: boolean): Options => ({
  extensions: (gfmToMarkdown({ tablePipeAlign }).extensions ?? []).filter(
    ({ unsafe }) => !unsafe?.some(({ character }) => character === '@'),
  ),
})
const WITH_ALIGNED_TABLES = gfm(true)
const WITH_PLAIN_TABLES = gfm(false)

const writeSource: Handle & { peek?: Handle } = ({ value }: SourceNode) => value
writeSource.peek = ({ value }: SourceNode) => value.charAt(0)

/** Formulas go into the text as they are, but for what would end the cell of a table. */
const writeText: Handle = ({ value }: Text, _, state, info) => {
  let written = ''
  let end = 0
  const writeWords = (start: number): void => {
    const before = written.at(-1) ?? info.before
    const after = value.charAt(start) || info.after
    if (start > end) written += state.safe(value.slice(end, start), { ...info, before, after })
  }
  for (const { 0: formula, index } of value.matchAll(FORMULA)) {
    writeWords(index)
    written += state.stack.includes('tableCell') ? formula.replaceAll('|', String.raw`\|`) : formula
    end = index + formula.length
  }
  writeWords(value.length)
  return written
}

/** An address that stands for itself needs no brackets where GitHub's Markdown finds it alone. */
const writeLink: Handle & { peek?: Handle } = (node, parent, state, info) =>
  bareAddress(node, parent) ?? defaultHandlers.link(node, parent, state, info)
writeLink.peek = (node, parent, state) =>
  bareAddress(node, parent)?.charAt(0) ?? defaultHandlers.link.peek(node, parent, state)

const bareAddress = (link: Link, parent: Parents | undefined): string | undefined => {
  const { url, title, children } = link
  const siblings: readonly Nodes[] = parent?.children ?? []
  const at = siblings.indexOf(link)
  const words = wordsOf(children[0])
  const isPlain =
    children.length === 1 && !title && ['', 'http://', 'mailto:'].some(start => url === start + words)
  // A sign that would get a backslash can't follow: the address would take that in.
  const standsAlone =
    /(?:^|[\s(])$/.test(wordsOf(siblings[at - 1])) && /^[?!.,:'")]*(?:\s|$)/.test(wordsOf(siblings[at + 1]))
  return isPlain && standsAlone && BARE.test(words) ? words : undefined
}

/** Without the rare signs, after which the end of an address is a matter of many rules. */
const BARE =
  /^(?:(?:https?:\/\/|www\.)[a-z\d-]+(?:\.[a-z\d-]+)+(?:[/?#][\w/?#=&%+.~:-]*)?(?<=[\w/=-])|[\w.+-]+@[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]+)$/i

/** The text beside a link; something else stands for a sign that an address doesn't end or begin at. */
const wordsOf = (node: Nodes | undefined): string => (node?.type === 'text' ? node.value : node ? 'x' : '')

type Place = {
  readonly hasReferences: boolean
  /** In the words of a link or a picture. */
  readonly inLabel: boolean
  /** In an address whose brackets can't be taken for the link's own. */
  readonly inPairedAddress: boolean
}

/** Whether each round bracket has its other one, and no more stand within each other than readers follow. */
export const hasPairedBrackets = (address: string): boolean => {
  let open = 0
  for (const sign of address) {
    if (sign === '(') open += 1
    if (sign === ')') open -= 1
    if (open < 0 || open > 32) return false
  }
  return open === 0
}

/** Takes back backslashes before signs that mean nothing where they stand, as people and agents would write them. */
const withoutNeedlessSigns = (written: string, { hasReferences, inLabel, inPairedAddress }: Place): string =>
  written.replaceAll(/\\(.)/g, (escaped, sign: string, at: number) => {
    const before = written.slice(0, at)
    const rest = written.slice(at + escaped.length)
    const means = (): boolean => {
      switch (sign) {
        case '&':
          return /^#?\w+;/.test(rest)
        case '*':
        case '_':
          return !/[^\n][ \t](?:\\[*_])*$/.test(before) || !/^(?:\\[*_])*[ \t]/.test(rest)
        case '#':
          return !/^#*[^#\s]/.test(rest)
        case '(':
        case ')':
          return !inPairedAddress
        case '~':
          return before.endsWith('~') || /^\\?~/.test(rest)
        case '[':
          return hasReferences || inLabel || /^(?:\^|[ x]?\]|[^\]]*\]:)/i.test(rest)
        default:
          return true
      }
    }
    return means() ? escaped : sign
  })

const blockNode = (node: EditorNode): RootContent & BlockContent => {
  const { type, attrs = {}, content = [] } = node
  switch (type) {
    case 'heading': {
      const depth = depthOf(attrs.level)
      return { type: 'heading', depth, children: inlineTree(content, depth < 3 ? 'paragraph' : 'heading') }
    }
    case 'blockquote':
      return { type: 'blockquote', children: blockNodes(content) }
    case 'bulletList':
    case 'orderedList':
      return {
        type: 'list',
        ordered: type === 'orderedList',
        start: typeof attrs.start === 'number' ? attrs.start : null,
        spread: attrs.loose === true,
        children: content.map(itemNode),
      }
    case 'codeBlock': {
      const [lang = '', ...meta] = isText(attrs.language) ? attrs.language.split(' ') : []
      return { type: 'code', lang: lang || null, meta: meta.join(' ') || null, value: textOf(node) }
    }
    case 'horizontalRule':
      return { type: 'thematicBreak' }
    case 'table':
      return {
        type: 'table',
        align: (content[0]?.content ?? []).flatMap(cellAligns),
        children: rowNodes(content),
      }
    case 'sourceBlock':
      return { type: 'source', value: textOf(node) }
    default:
      return { type: 'paragraph', children: inlineTree(content, 'paragraph') }
  }
}

/** Without empty paragraphs, which Markdown doesn't know. */
const blockNodes = (content: readonly EditorNode[]): (RootContent & BlockContent)[] =>
  content.filter(node => !isEmptyParagraph(node)).map(blockNode)

const isEmptyParagraph = ({ type, content = [] }: EditorNode): boolean =>
  type === 'paragraph' && content.every(({ text }) => text !== undefined && /^[ \t\n]*$/.test(text))

const itemNode = ({ attrs = {}, content = [] }: EditorNode): ListItem => {
  const checked = typeof attrs.checked === 'boolean' ? attrs.checked : null
  const [first] = content
  // A box without words would be left out.
  const box: BlockContent[] =
    checked !== null && first && isEmptyParagraph(first)
      ? [{ type: 'paragraph', children: [{ type: 'source', value: checked ? '[x]' : '[ ]' }] }]
      : []
  return {
    type: 'listItem',
    checked: box.length ? null : checked,
    spread: attrs.loose === true,
    children: [...box, ...blockNodes(content)],
  }
}

const depthOf = (level: unknown): 1 | 2 | 3 | 4 | 5 | 6 =>
  ([1, 2, 3, 4, 5, 6] as const).find(depth => depth === level) ?? 1

/** A pasted cell may be several columns wide, or several rows high. */
const spanOf = ({ attrs = {} }: EditorNode, side: 'colspan' | 'rowspan'): number => {
  const span = attrs[side]
  return typeof span === 'number' ? Math.max(span, 1) : 1
}

const cellAligns = (cell: EditorNode): AlignType[] => {
  const align = (['left', 'right', 'center'] as const).find(side => side === cell.attrs?.align) ?? null
  return Array.from({ length: spanOf(cell, 'colspan') }, () => align)
}

/** A cell stands on one line, so its paragraphs are parted by breaks. */
const cellContent = ({ content = [] }: EditorNode): readonly EditorNode[] =>
  content.flatMap(({ content = [] }, at) => (at ? [{ type: 'hardBreak' }, ...content] : content))

/** Markdown has a cell for each place. Those that a larger cell covers are empty, so that the rest keep their columns. */
const rowNodes = (rows: readonly EditorNode[]): TableRow[] => {
  /** For how many more rows a cell from above covers each column. */
  const covered: number[] = []
  return rows.map(({ content = [] }) => {
    const children: TableCell[] = []
    const passCovered = (): void => {
      for (let left = covered[children.length]; left; left = covered[children.length]) {
        covered[children.length] = left - 1
        children.push({ type: 'tableCell', children: [] })
      }
    }
    for (const cell of content) {
      passCovered()
      for (let at = 0; at < spanOf(cell, 'colspan'); at++) {
        covered[children.length] = spanOf(cell, 'rowspan') - 1
        children.push({ type: 'tableCell', children: at ? [] : inlineTree(cellContent(cell), 'cell') })
      }
    }
    passCovered()
    return { type: 'tableRow', children }
  })
}

const textOf = ({ text, content = [] }: EditorNode): string => text ?? content.map(textOf).join('')
