/** Markdown as a list of blocks. A text that is still being written keeps the blocks that are finished. */
import type { Code, Definition, Root, RootContent } from 'mdast'
import { blocksOf } from './blocks'
import { blocksApart } from './blocksApart'
import { isQuick } from './tooHard'

export type Parsed = {
  readonly text: string
  readonly blocks: readonly RootContent[]
  /** Where links and pictures lead that only name their address, by that name. */
  readonly definitions: Definitions
}

export type Definitions = ReadonlyMap<string, Definition>

const NO_DEFINITIONS: Definitions = new Map()

/** The blocks of a text; nothing when it is too hard, or may be and has to go by `parseApart`. */
export const parseMarkdown = (text: string): Parsed | undefined => {
  if (recent.has(text) || !isQuick(text)) return recent.get(text)
  return keep(text, blocksOf(text))
}

/** The blocks of any text, without holding the window; nothing when it is too hard. */
export const parseApart = async (text: string): Promise<Parsed | undefined> =>
  recent.has(text) || isQuick(text) ? parseMarkdown(text) : keep(text, await blocksApart(text))

const keep = (text: string, blocks: Parsed['blocks'] | undefined): Parsed | undefined => {
  const parsed = parsedOf(text, blocks)
  recent.set(text, parsed)
  const [oldest] = recent.keys()
  if (recent.size > KEPT && oldest !== undefined) recent.delete(oldest)
  return parsed
}

const parsedOf = (text: string, blocks: Parsed['blocks'] | undefined): Parsed | undefined =>
  blocks && { text, blocks, definitions: definitionsIn(blocks) }

/** The latest texts, so that a chat the person comes back to is there at once. */
const recent = new Map<string, Parsed | undefined>()
const KEPT = 500

/** The blocks of a text that has grown since it was last parsed: only its end is parsed again. */
export const parseMore = (before: Parsed | undefined, text: string): Parsed | undefined => {
  if (!before?.blocks.length || !text.startsWith(before.text)) return parsePiece(text)
  if (text.length === before.text.length) return before
  const kept = finished(before)
  const open = before.blocks[kept]
  const start = (open && startOf(open)) ?? 0
  const end = parsePiece(text.slice(start))
  return (
    end && {
      ...end,
      text,
      blocks: [...before.blocks.slice(0, kept), ...end.blocks.map(block => moved(block, start))],
    }
  )
}

const parsePiece = (text: string): Parsed | undefined => {
  const code = openCode(text)
  if (code) return { text, blocks: [code], definitions: NO_DEFINITIONS }
  return isQuick(text) ? parsedOf(text, blocksOf(text)) : undefined
}

/** A long code block that isn't closed yet needs no parser. */
const openCode = (text: string): Code | undefined => {
  const [opening, fence, lang = ''] = /^(`{3,}|~{3,})([\w+#-]*)\n/.exec(text) ?? []
  if (!opening || !fence || text.includes(`\n${fence}`, opening.length - 1) || /\n {1,3}[`~]{3}/.test(text))
    return undefined
  return {
    type: 'code',
    lang: lang || null,
    meta: null,
    value: text.slice(opening.length).replace(/\n$/, ''),
    position: { start: { line: 1, column: 1, offset: 0 }, end: { line: 1, column: 1, offset: text.length } },
  }
}

/**
 * How many blocks nothing more can change. The last one is open. So is the one before it while its successor is not
 * even a line long: a lone "#" is a heading, but "#1" goes on with the paragraph above.
 */
const finished = ({ text, blocks }: Parsed): number => {
  const last = blocks.at(-1)
  const before = blocks.at(-2)
  if (!last || !before) return 0
  const start = startOf(last) ?? 0
  const hasLine = start <= text.lastIndexOf('\n')
  const apart =
    before.type !== 'list' &&
    before.type !== 'footnoteDefinition' &&
    /\n[ \t]*\n[ \t]*$/.test(text.slice(before.position?.end.offset, start))
  return blocks.length - (hasLine || apart ? 1 : 2)
}

const startOf = (block: RootContent): number | undefined => block.position?.start.offset

/** A block whose place is counted from the beginning of the whole text. */
const moved = <Block extends RootContent>(block: Block, by: number): Block => {
  if (!by || !block.position) return block
  const { start, end } = block.position
  return {
    ...block,
    position: {
      start: { ...start, offset: (start.offset ?? 0) + by },
      end: { ...end, offset: (end.offset ?? 0) + by },
    },
  }
}

const definitionsIn = (blocks: readonly RootContent[]): Definitions => {
  const found = blocks.flatMap(definitionsOf)
  return found.length ? new Map(found.toReversed().map(each => [each.identifier, each])) : NO_DEFINITIONS
}

/** Also in quotes and lists. The first of a name counts. */
const definitionsOf = (node: Root | RootContent): readonly Definition[] => {
  if (node.type === 'definition') return [node]
  return 'children' in node && node.type !== 'paragraph' ? node.children.flatMap(definitionsOf) : []
}
