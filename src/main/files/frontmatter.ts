/**
 * Markdown files that begin with YAML between two "---" lines: notes, handoffs and agents. People, git and
 * other programs read and change these files too, so a rewrite touches only what really changed: other keys,
 * their order, comments and line ends stay as they are.
 */
import { isDeepStrictEqual } from 'node:util'
import { isMap, isScalar, isSeq, parseDocument, stringify, type Document, type ParsedNode } from 'yaml'
import { isRecord } from '../../shared/basics/shapes'

export type Frontmatter = {
  /** Each key's value as YAML reads it. */
  readonly values: Readonly<Record<string, unknown>>
  /** A value as it was typed, for titles, names and ids: YAML takes "007" and "1234e567" for numbers. */
  readonly text: (key: string) => string | undefined
  /** The entries of a list, each as it was typed. */
  readonly texts: (key: string) => readonly string[] | undefined
  /** All that follows the block; the whole file when it has none. Its line ends are "\n", whatever the file's. */
  readonly body: string
}

/** Reads a file's text. Fails when the block isn't valid YAML, with a sentence that says where. */
export const parseFrontmatter = (file: string): Frontmatter => {
  const known = latest.get(file)
  if (known) return known
  const parsed = read(partsOf(file))
  const [oldest] = latest.size < MOST_KEPT ? [] : latest.keys()
  if (oldest !== undefined) latest.delete(oldest)
  latest.set(file, parsed)
  return parsed
}

/**
 * The texts that were read last. A project's opening reads its agents' files several times, those of the built-in agents
 * are the same in all projects, and YAML takes long.
 */
const latest = new Map<string, Frontmatter>()
const MOST_KEPT = 50

/**
 * Gives a file's text with some keys changed: undefined removes one, new ones come last. A body replaces all
 * that followed the block, in the form in which it is read. An empty text makes a new file.
 */
export const changeFrontmatter = (
  file: string,
  changes: Readonly<Record<string, unknown>>,
  body?: string,
): string => {
  if (file.startsWith(MARK)) return MARK + changeFrontmatter(file.slice(MARK.length), changes, body)
  const parts = partsOf(file)
  const before = read(parts)
  const lineEnd = /\r?\n/.exec(file)?.[0] ?? '\n'
  const below = body === undefined || body === before.body ? parts.below : body.replaceAll(/\r?\n/g, lineEnd)
  const changed = Object.entries(changes).filter(([key, value]) => !holds(before, key, value))
  // A file may end right after the closing "---".
  const closing = below ? parts.closing.replace(/-$/, `-${lineEnd}`) : parts.closing
  if (!changed.length) return parts.block + closing + below
  if (!parts.document) return changeFrontmatter(`---${lineEnd}---${lineEnd}${below}`, changes)
  const block = inLines(parts.block, parts.document)
  return (
    changed.reduce((block, [key, value]) => changeKey(block, key, value, lineEnd), block) + closing + below
  )
}

/** Some editors put this invisible character before the first one. */
const MARK = '\uFEFF'

type Block = Document.Parsed

type Parts = {
  /** From the file's start to the closing line. */
  readonly block: string
  readonly document?: Block
  readonly closing: string
  readonly below: string
}

const partsOf = (file: string): Parts => {
  const text = file.startsWith(MARK) ? file.slice(MARK.length) : file
  const opening = /^---[ \t]*\r?\n/.exec(text)?.[0].length ?? 0
  // The search begins at the opening line's own end, so that an empty block is found too.
  const closing = opening ? /\n(---[ \t]*(?:\r?\n|$))/.exec(text.slice(opening - 1)) : null
  if (closing) {
    const [, line = ''] = closing
    const block = text.slice(0, opening + closing.index)
    const document = parseBlock(block)
    // Between two rules may stand plain text.
    if (isMap(document.contents) || document.toJS() === null) {
      return { block, document, closing: line, below: text.slice(block.length + line.length) }
    }
  }
  return { block: '', closing: '', below: text }
}

const parseBlock = (block: string): Block => {
  const document = parseDocument(block)
  try {
    const [error] = document.errors
    if (error) throw error
    // An alias without its anchor, such as a title in *stars*, only shows here.
    document.toJS()
    return document
  } catch (error) {
    const [reason] = String(error instanceof Error ? error.message : error).split(/:?\n/)
    throw new Error(`The lines between "---" at the top aren't valid YAML: ${reason}.`, { cause: error })
  }
}

const read = ({ document, below }: Parts): Frontmatter => {
  const values: unknown = document?.toJS()
  const node = (key: string) => document?.get(key, true)
  return {
    values: isRecord(values) ? values : {},
    text: key => asTyped(node(key)),
    texts: key => {
      const list = node(key)
      return isSeq(list) ? list.items.map(asTyped).filter(entry => entry !== undefined) : undefined
    },
    body: below.replaceAll('\r\n', '\n'),
  }
}

const asTyped = (node: unknown): string | undefined => {
  if (!isScalar(node) || node.value === null) return undefined
  return typeof node.value === 'string' ? node.value : node.source
}

const holds = ({ values, text, texts }: Frontmatter, key: string, value: unknown) => {
  const held = typeof value === 'string' ? text(key) : Array.isArray(value) ? texts(key) : values[key]
  return isDeepStrictEqual(held, value)
}

/** The block with each key on a line of its own, where a key can be changed without the others. */
const inLines = (block: string, document: Block): string => {
  const { contents } = document
  if (!isMap<ParsedNode>(contents) || contents.items.every(({ key }) => block[key.range[0] - 1] === '\n')) {
    return block
  }
  contents.flow = false
  return document.toString({ lineWidth: 0 })
}

/** Changes one key where it stands; a new one comes last. */
const changeKey = (block: string, key: string, value: unknown, lineEnd: string): string => {
  const { contents } = parseBlock(block)
  const pairs = isMap<ParsedNode, ParsedNode | null>(contents) ? contents.items : []
  const pair = pairs.find(pair => isScalar(pair.key) && pair.key.value === key)
  const line = value === undefined ? '' : `${key}: ${inOneLine(value)}`
  if (!pair) return block + line + lineEnd
  const start = pair.key.range[0]
  const end = (pair.value ?? pair.key).range[1]
  // A value of several lines ends with its line; behind another may stand a comment.
  const below = block[end - 1] === '\n' ? end : block.indexOf('\n', end) + 1
  if (!line) return block.slice(0, start) + block.slice(below)
  return block.slice(0, start) + line + (below === end ? lineEnd : '') + block.slice(end)
}

/** Quotes what other readers of YAML would take for a date or a yes. */
const inOneLine = (value: unknown): string => {
  const style = {
    collectionStyle: 'flow',
    flowCollectionPadding: false,
    lineWidth: 0,
    compat: 'yaml-1.1',
  } as const
  const text = stringify(value, style).replace(/\n$/, '')
  return text.includes('\n') ? JSON.stringify(value) : text
}
