/** The words within one paragraph of a Word file. */
import { ExternalHyperlink, type ParagraphChild, TextRun } from 'docx'
import type { PhrasingContent } from 'mdast'
import { assertNever } from '../../shared/basics/assertNever'
import { linkAddress } from '../../shared/documents/addresses'

/** What a text names and another block of it defines. */
export type References = {
  /**
   * May give undefined, and runsOf then hands link an empty address in its place.
   */
  readonly addressOf: (identifier: string) => string | undefined
  /** As "[1]". */
  readonly footnoteMark: (identifier: string) => string
}

type Marks = { readonly bold?: true; readonly italics?: true; readonly strike?: true }

export const CODE_FONT = 'Menlo'

/** XML forbids most control characters, and one of them makes the whole file unreadable. */
export const xmlText = (text: string): string =>
  text.replaceAll(/[^\t\n\r -\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, '')

/** HTML without what its writer keeps from readers. */
export const withoutComments = (html: string): string => html.replaceAll(/<!--[^]*?-->/g, '')

/**
 * Marks gather on the way down and land on the runs at the leaves: strong around emphasis around
 * "a" gives one run that is both bold and italic. Each level spreads them into a new object, so
 * they don't reach its siblings, and flatMap joins the nested lists.
 */
export const runsOf = (
  nodes: readonly PhrasingContent[],
  references: References,
  marks: Marks = {},
): readonly ParagraphChild[] =>
  nodes.flatMap((node): ParagraphChild | readonly ParagraphChild[] => {
    switch (node.type) {
      case 'strong':
        return runsOf(node.children, references, { ...marks, bold: true })
      case 'emphasis':
        return runsOf(node.children, references, { ...marks, italics: true })
      case 'delete':
        return runsOf(node.children, references, { ...marks, strike: true })
      case 'inlineCode':
        return new TextRun({ ...marks, text: wordsOf(node), font: CODE_FONT })
      case 'link':
        // The words come as one string, so formatting inside a link is dropped and only marks from
        // around it count.
        return link(wordsOf(node), node.url, marks)
      case 'linkReference':
        return link(wordsOf(node), references.addressOf(node.identifier) ?? '', marks)
      case 'footnoteReference':
        return new TextRun({ ...marks, text: references.footnoteMark(node.identifier) })
      case 'break':
        return new TextRun({ break: 1 })
      case 'html':
        // A br tag without attributes becomes a line break. Other HTML is shown as written, tags
        // included.
        return new TextRun(
          /^<br\s*\/?>$/i.test(node.value)
            ? { break: 1 }
            : { ...marks, text: withoutComments(wordsOf(node)) },
        )
      case 'text':
      case 'image':
      case 'imageReference':
        return new TextRun({ ...marks, text: wordsOf(node) })
      default:
        return assertNever(node)
    }
  })

const link = (text: string, written: string, { bold, italics }: Marks): ParagraphChild => {
  // The address goes into the XML too, so it needs the cleaning that wordsOf has already given the
  // words.
  const address = linkAddress(xmlText(written))
  if (!address) return new TextRun({ text, bold, italics })
  return new ExternalHyperlink({
    link: address,
    children: [new TextRun({ text, bold, italics, style: 'Hyperlink' })],
  })
}

/** Without formatting, and on one line. */
const wordsOf = (node: PhrasingContent): string => {
  if ('children' in node) return node.children.map(wordsOf).join('')
  if ('value' in node) return xmlText(node.value).replaceAll(/\r?\n/g, ' ')
  // An empty or null alt text reads "[image]". A break has no such field and becomes a space, so
  // "a", a break and "b" in a link read "a b".
  return 'alt' in node ? xmlText(node.alt || '[image]') : ' '
}
