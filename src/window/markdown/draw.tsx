/** Draws Markdown trees. Only what is named here can appear: markup in a text shows as the text it is. */
import type { ListItem, Nodes, Table } from 'mdast'
import type { ComponentType, ReactNode } from 'react'
import { Fragment } from 'react'
import { linkAddress } from '../../shared/documents/addresses'
import { classes } from '../ui/classes'
import { plain } from './cardLinks'
import type { Definitions } from './parse'

/** The elements that a screen may draw in its own way. */
export type MarkdownComponents = {
  /** `words` are its children as plain text. */
  readonly a: ComponentType<{ readonly href: string; readonly words: string; readonly children: ReactNode }>
  /** Around the `code` element of a code block, whose class names its language. */
  readonly pre: ComponentType<{ readonly children: ReactNode }>
  /** Code within a line. */
  readonly code: ComponentType<{ readonly children: string }>
  readonly img: ComponentType<{ readonly src: string; readonly alt: string }>
  readonly 'card-link'?: ComponentType<{ readonly 'data-card': string; readonly 'data-compact'?: '1' }>
}

/** Links of kinds that only one screen knows. */
export type OwnLinks = {
  /** Where a link leads, if anywhere. */
  readonly addressOf: (written: string) => string | undefined
  readonly a: MarkdownComponents['a']
}

type Drawing = {
  readonly components: MarkdownComponents
  readonly addressOf?: OwnLinks['addressOf'] | undefined
  readonly definitions: Definitions
}

/** Deeper than this, only the text is drawn: the browser and React go down level by level, too. */
const DEEPEST = 60

export const drawNode = (node: Nodes, drawing: Drawing, depth = 0): ReactNode => {
  const { components, definitions } = drawing
  if (depth > DEEPEST) return plain(node)
  const inside = (): ReactNode => ('children' in node ? drawAll(node.children, drawing, depth + 1) : null)
  switch (node.type) {
    case 'root':
      return inside()
    case 'paragraph':
      return <p>{inside()}</p>
    case 'heading': {
      // The page has a title of its own.
      const Heading = HEADINGS[node.depth - 1] ?? 'h6'
      return <Heading data-depth={node.depth}>{inside()}</Heading>
    }
    case 'text':
    case 'source':
      return node.value
    case 'html':
      return depth === 0 ? <p className="md-source">{node.value}</p> : node.value
    case 'emphasis':
      return <em>{inside()}</em>
    case 'strong':
      return <strong>{inside()}</strong>
    case 'delete':
      return <del>{inside()}</del>
    case 'break':
      return <br />
    case 'thematicBreak':
      return <hr />
    case 'blockquote':
      return <blockquote>{inside()}</blockquote>
    case 'list':
      return node.ordered ? <ol start={node.start ?? 1}>{inside()}</ol> : <ul>{inside()}</ul>
    case 'listItem':
      return drawItem(node, drawing, depth)
    case 'table':
      return drawTable(node, drawing, depth)
    case 'tableRow':
    case 'tableCell':
      return inside()
    case 'inlineCode':
      return <components.code>{node.value}</components.code>
    case 'code':
      return (
        <components.pre>
          <code className={node.lang ? `language-${node.lang}` : undefined}>{node.value}</code>
        </components.pre>
      )
    case 'link':
      return drawLink(node.url, node, inside(), drawing)
    case 'linkReference':
      return drawLink(definitions.get(node.identifier)?.url, node, inside(), drawing)
    case 'image':
      return <components.img src={node.url} alt={node.alt ?? ''} />
    case 'imageReference':
      return <components.img src={definitions.get(node.identifier)?.url ?? ''} alt={node.alt ?? ''} />
    case 'cardLink': {
      const Chip = components['card-link']
      return Chip && <Chip data-card={node.cardId} data-compact={node.compact ? '1' : undefined} />
    }
    case 'footnoteReference':
      return <sup>{node.label ?? node.identifier}</sup>
    case 'footnoteDefinition':
      return (
        <div className="md-footnote">
          <sup>{node.label ?? node.identifier}</sup>
          <div>{inside()}</div>
        </div>
      )
    case 'definition':
    case 'yaml':
      return null
    default:
      node satisfies never
      return null
  }
}

const HEADINGS = ['h3', 'h4', 'h5', 'h6'] as const

const drawAll = (nodes: readonly Nodes[], drawing: Drawing, depth: number): ReactNode =>
  // oxlint-disable-next-line react/no-array-index-key -- the parts of a text have no other name
  nodes.map((node, at) => <Fragment key={at}>{drawNode(node, drawing, depth)}</Fragment>)

/** Words that lead nowhere safe stay words. */
const drawLink = (
  url: string | undefined,
  node: Nodes,
  inside: ReactNode,
  { components, addressOf = usualAddress }: Drawing,
): ReactNode => {
  const href = url === undefined ? undefined : addressOf(url)
  if (href === undefined) return inside
  return (
    <components.a href={href} words={plain(node)}>
      {inside}
    </components.a>
  )
}

/** Agents also name a file by its whole address, and mean its path. */
const usualAddress = (written: string): string | undefined =>
  linkAddress(written.replace(/^file:\/\/(?=\/)/i, ''))

/** The text of a tight list's items stands without the space around paragraphs. */
const drawItem = (
  { children, checked, spread, data }: ListItem,
  drawing: Drawing,
  depth: number,
): ReactNode => {
  const parts = children.flatMap<Nodes>(child =>
    !spread && child.type === 'paragraph' ? child.children : [child],
  )
  return (
    <li className={classes(typeof checked === 'boolean' && 'md-task', data?.goesOn && 'md-goes-on')}>
      {typeof checked === 'boolean' && (
        <input
          type="checkbox"
          className="check-box"
          checked={checked}
          disabled
          aria-label={checked ? 'Done' : 'Not done'}
        />
      )}
      {drawAll(parts, drawing, depth + 1)}
    </li>
  )
}

const drawTable = (
  { align, children: [head, ...rows] }: Table,
  drawing: Drawing,
  depth: number,
): ReactNode => {
  const cells = (row: Table['children'][number], Cell: 'th' | 'td'): ReactNode => (
    <tr>
      {row.children.map((cell, at) => (
        // oxlint-disable-next-line react/no-array-index-key -- the column
        <Cell key={at} align={align?.[at] ?? undefined}>
          {drawAll(cell.children, drawing, depth + 1)}
        </Cell>
      ))}
    </tr>
  )
  return (
    <div className="md-table">
      <table>
        {head && <thead>{cells(head, 'th')}</thead>}
        <tbody>
          {rows.map((row, at) => (
            // oxlint-disable-next-line react/no-array-index-key -- the row
            <Fragment key={at}>{cells(row, 'td')}</Fragment>
          ))}
        </tbody>
      </table>
    </div>
  )
}
