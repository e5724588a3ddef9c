/** A document as a Word file. Lengths are in twips, a twentieth of a point. */
import type { ILevelsOptions, IParagraphOptions } from 'docx'
import {
  AlignmentType,
  Document,
  HeadingLevel,
  LevelFormat,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx'
import type * as Markdown from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { gfm } from 'micromark-extension-gfm'
import { hideFormulas, showFormulasIn } from '../../shared/documents/formulas'
import { GITHUB_MARKS } from '../../shared/documents/markdown'
import type { Note } from '../../shared/documents/notes'
import { withoutTitle } from '../../shared/documents/withoutTitle'
import { type Paper, personsPaper } from '../../shell/paper'
import { CODE_FONT, type References, runsOf, withoutComments, xmlText } from './wordRuns'

export const docDocx = async (note: Pick<Note, 'title' | 'body'>): Promise<Uint8Array> => {
  const title = xmlText(note.title)
  // Formulas are hidden while the Markdown is parsed, and put back into the tree before the writer
  // reads it.
  const tree = fromMarkdown(hideFormulas(withoutTitle(note.body, note.title)), {
    extensions: [gfm(GITHUB_MARKS)],
    mdastExtensions: [gfmFromMarkdown()],
  })
  showFormulasIn(tree)
  const { children } = tree
  const paper = await personsPaper()
  const writer = new WordWriter(children, paper)
  // The blocks must be written before the Document is made, since each numbered list adds its
  // definition to the writer's numberings on the way.
  const blocks = [new Paragraph({ text: title, heading: HeadingLevel.TITLE }), ...writer.blocks(children)]
  return Packer.toBuffer(
    new Document({
      title,
      numbering: { config: writer.numberings },
      styles: { default: { document: { paragraph: { spacing: { after: 120 } } } } },
      sections: [{ properties: { page: { size: pageSize(paper) } }, children: blocks }],
    }),
  )
}

type Block = Paragraph | Table

/** Where a block stands: how far in, and within how many lists. */
type Depth = { readonly indent: number; readonly level: number }

/**
 * Counted from 0, so there are six levels. Lists that are nested deeper share the last one.
 */
const DEEPEST_LEVEL = 5
const INCH = 1440
/** On each side, as the writer leaves it by itself. */
const MARGIN = INCH
const HEADINGS = [1, 2, 3, 4, 5, 6].map(depth => `Heading${depth}`)

/**
 * Paper comes in inches: 8.5 by 11 becomes 12240 by 15840 twips.
 */
const pageSize = ({ width, height }: Paper) => ({
  width: Math.round(width * INCH),
  height: Math.round(height * INCH),
})

/**
 * Turns the parsed tree into Word's paragraphs and tables, calling itself for whatever is nested.
 * A writer serves one document only, because its footnote numbers and list definitions grow as it
 * goes.
 */
class WordWriter {
  /**
   * Bullets are shared by all lists without numbers, and their signs repeat after three levels, so
   * the fourth has the first one's again.
   */
  readonly numberings = [
    {
      reference: 'bullets',
      levels: levels(level => ({ format: LevelFormat.BULLET, text: '•◦▪'.charAt(level % 3) })),
    },
  ]
  readonly #references: References
  /** Between the margins. */
  readonly #textWidth: number

  constructor(blocks: readonly Markdown.RootContent[], paper: Paper) {
    // On paper 8.5 inches wide this is 12240 - 2880 = 9360.
    this.#textWidth = pageSize(paper).width - 2 * MARGIN
    // A Map keeps the last value set for a key. Reversed, the first definition of an identifier
    // wins, as Markdown has it.
    const addresses = new Map(
      definitionsIn(blocks)
        .toReversed()
        .map(({ identifier, url }) => [identifier, url]),
    )
    const footnotes: string[] = []
    this.#references = {
      addressOf: identifier => addresses.get(identifier),
      // A known identifier gives its position plus one. For a new one that sum is 0, so it is
      // pushed, and the new length is its number. Footnotes are thus numbered by first mention,
      // and a repeated mention gets the same number.
      footnoteMark: identifier => `[${footnotes.indexOf(identifier) + 1 || footnotes.push(identifier)}]`,
    }
  }

  blocks(nodes: readonly Markdown.RootContent[], depth: Depth = { indent: 0, level: 0 }): readonly Block[] {
    return nodes.flatMap(node => this.#block(node, depth))
  }

  #block(node: Markdown.RootContent, depth: Depth): Block | readonly Block[] {
    const indent = depth.indent ? { left: depth.indent } : undefined
    switch (node.type) {
      case 'heading':
        return new Paragraph({ style: HEADINGS[node.depth - 1], indent, children: this.#runs(node) })
      case 'paragraph':
        return new Paragraph({ indent, children: this.#runs(node) })
      case 'list':
        return this.#list(node, Math.min(depth.level, DEEPEST_LEVEL))
      case 'code':
        // The size is in half points, so 19 is 9.5 points.
        return lines(node.value, { indent: { left: depth.indent + 360 } }, { font: CODE_FONT, size: 19 })
      // HTML is shown as the text it was written as. A block that holds nothing but comments
      // leaves no empty paragraph.
      case 'html': {
        const shown = withoutComments(node.value)
        return shown.trim() ? lines(shown, { indent }) : []
      }
      case 'blockquote':
        // A quote moves its blocks in but isn't a list, so the level stays.
        return this.blocks(node.children, { ...depth, indent: depth.indent + 540 })
      case 'thematicBreak':
        return new Paragraph({ thematicBreak: true })
      case 'table':
        // Word joins two tables that touch.
        return [this.#table(node, depth.indent), new Paragraph({})]
      case 'footnoteDefinition':
        return this.#begunBy(
          `${this.#references.footnoteMark(node.identifier)} `,
          node.children,
          { indent },
          depth,
        )
      default:
        // Link definitions end up here: they print nothing, and the constructor has already
        // collected their addresses.
        return []
    }
  }

  #list({ ordered, start, children }: Markdown.List, level: number): readonly Block[] {
    // A definition restarts only at its top level, so each numbered list gets its own.
    const reference = ordered ? `numbers-${this.numberings.length}` : 'bullets'
    if (ordered) {
      const numbered = (at: number) => ({
        format: LevelFormat.DECIMAL,
        text: `%${at + 1}.`,
        start: start ?? 1,
      })
      this.numberings.push({ reference, levels: levels(numbered) })
    }
    // What follows an item's first paragraph lines up with its text: 720 twips in for the
    // outermost list, 1440 for one inside it.
    const within = { indent: 720 * (level + 1), level: level + 1 }
    return children.flatMap(({ checked, children }) => {
      // An item without a checkbox has null here, not false, and must not get an empty box.
      const box = typeof checked === 'boolean' ? `${checked ? '☑' : '☐'} ` : ''
      return this.#begunBy(box, children, { numbering: { reference, level } }, within)
    })
  }

  /** Blocks whose first paragraph carries a mark. Where they begin with something else, the mark gets a line of its own. */
  #begunBy(
    mark: string,
    nodes: readonly Markdown.RootContent[],
    first: IParagraphOptions,
    depth: Depth,
  ): readonly Block[] {
    const [opening] = nodes
    const runs = opening?.type === 'paragraph' ? this.#runs(opening) : undefined
    const children = [...(mark ? [new TextRun(mark)] : []), ...(runs ?? [])]
    // An opening paragraph is already in the marked one, so it is skipped. Even an empty item
    // gives a paragraph, which keeps its bullet or number.
    return [new Paragraph({ ...first, children }), ...this.blocks(nodes.slice(runs ? 1 : 0), depth)]
  }

  #table({ children: rows }: Markdown.Table, indent: number): Table {
    // The header row sets the number of columns. Shorter rows are filled up with empty cells, so
    // every row has as many.
    const columns = rows[0]?.children.length ?? 0
    // Deep inside lists a table still gets a quarter of the text's width. With 9360 in all and an
    // indent of 8000, that is 2340 and not 1360.
    const width = Math.max(this.#textWidth - indent, this.#textWidth / 4)
    const cell = (content: Markdown.TableCell | undefined, isHeader: boolean): TableCell => {
      const children = runsOf(content?.children ?? [], this.#references, isHeader ? { bold: true } : {})
      return new TableCell({ children: [new Paragraph({ children })] })
    }
    return new Table({
      width: { size: Math.round((100 * width) / this.#textWidth), type: WidthType.PERCENTAGE },
      indent: { size: indent, type: WidthType.DXA },
      columnWidths: Array.from({ length: columns }, () => Math.floor(width / columns)),
      rows: rows.map(
        (row, at) =>
          new TableRow({
            ...(at === 0 && { tableHeader: true }),
            children: Array.from({ length: columns }, (_, column) => cell(row.children[column], at === 0)),
          }),
      ),
    })
  }

  #runs({ children }: Markdown.Paragraph | Markdown.Heading) {
    return runsOf(children, this.#references)
  }
}

/**
 * The text hangs 360 twips behind its mark, so at level 1 the mark stands at 1080 and the text at
 * 1440.
 */
function levels(own: (level: number) => Pick<ILevelsOptions, 'format' | 'text' | 'start'>): ILevelsOptions[] {
  return Array.from({ length: DEEPEST_LEVEL + 1 }, (_, level) => ({
    ...own(level),
    level,
    alignment: AlignmentType.LEFT,
    style: { paragraph: { indent: { left: 720 * (level + 1), hanging: 360 } } },
  }))
}

/** One paragraph for each line, with no space between them. */
const lines = (text: string, paragraph: IParagraphOptions, run = {}): readonly Paragraph[] =>
  xmlText(text)
    .split(/\r?\n/)
    .map((line, at, all) => {
      // The last line keeps the document's usual space, which sets the block off from the next
      // one.
      const spacing = at < all.length - 1 ? { after: 0 } : undefined
      return new Paragraph({ ...paragraph, spacing, children: [new TextRun({ ...run, text: line })] })
    })

/**
 * Also finds definitions inside quotes and lists, in the order of the document, which the
 * constructor relies on to let the first one win.
 */
const definitionsIn = (nodes: readonly Markdown.RootContent[]): readonly Markdown.Definition[] =>
  nodes.flatMap(node =>
    node.type === 'definition' ? node : definitionsIn('children' in node ? node.children : []),
  )
