import type { Root, RootContent } from 'mdast'
import type { ReactNode } from 'react'
import { Fragment, memo, useMemo } from 'react'
import { MaybeFileCode, MaybeFileLink } from '../code/files/FileLink'
import { looksLikePath } from '../code/files/fileRef'
import { CodeBlock } from '../code/terminal/CodeBlock'
import { Guard } from '../ui/Guard'
import '../ui/fields/Checkbox.css'
import { CardLink } from './CardLink'
import { cutBlocks } from './cutBlocks'
import type { MarkdownComponents, OwnLinks } from './draw'
import { drawNode } from './draw'
import type { Definitions, Parsed } from './parse'
import { Picture } from './Picture'
import type { TreeTransform } from './useCardLinks'
import { useCardLinkPlugins } from './useCardLinks'
import { useFinishedText, useGrowingText } from './useParsed'
import { visibleText } from './visibleText'
import './Markdown.css'

/** How the window draws the Markdown of agents. */
const MD_COMPONENTS: MarkdownComponents = {
  a: MaybeFileLink,
  pre: CodeBlock,
  img: Picture,
  code: ({ children: text }) =>
    !text.includes('\n') && looksLikePath(text) ? <MaybeFileCode text={text} /> : <code>{text}</code>,
}

/** For screens that draw the rest in their own way. */
const cardLinkComponent: Pick<MarkdownComponents, 'card-link'> = {
  'card-link': ({ 'data-card': cardId, 'data-compact': compact }) => (
    <CardLink cardId={cardId} compact={compact === '1'} />
  ),
}

const CARD_LINK_COMPONENTS: MarkdownComponents = { ...MD_COMPONENTS, ...cardLinkComponent }

/** Something of the screen's own, under the paragraph or list item that holds a line. Lines count from 1. */
type Inset = { readonly line: number; readonly content: ReactNode }

type MarkdownProps = {
  readonly text: string
  /** The text is still being written, and this is what there is of it. */
  readonly growing?: boolean
  /** In place of those that every text has. */
  readonly links?: OwnLinks
  /** From top to bottom. */
  readonly insets?: readonly Inset[]
}

/**
 * A text in Markdown, with links to cards and files. One that can't be drawn, or would take seconds to read, shows as
 * it was written.
 */
export const Markdown = ({ text: written, growing = false, links, insets }: MarkdownProps) => {
  const text = visibleText(written)
  return (
    <Guard resetKey={text} instead={<PlainText {...{ text, insets }} />}>
      {growing ? <GrowingText text={text} /> : <FinishedText {...{ text, links, insets }} />}
    </Guard>
  )
}

const PlainText = ({ text, insets = [] }: Pick<MarkdownProps, 'text' | 'insets'>) => (
  <>
    <div className="md md-source">{text}</div>
    {insets.map(({ line, content }) => (
      <Fragment key={line}>{content}</Fragment>
    ))}
  </>
)

const FinishedText = memo(({ text, links, insets }: Omit<MarkdownProps, 'growing'>) => {
  const parsed = useFinishedText(text)
  if (!parsed) return <PlainText {...{ text, insets }} />
  return insets?.length ? <Parts {...{ parsed, links, insets }} /> : <Blocks {...parsed} links={links} />
})

type PartsProps = Pick<MarkdownProps, 'links'> & {
  readonly parsed: Parsed
  readonly insets: readonly Inset[]
}

/** One text with the insets between its parts. */
const Parts = ({ parsed, links, insets }: PartsProps) => {
  const parts: ReactNode[] = []
  let rest = parsed.blocks
  for (const { line, content } of insets) {
    const [upTo, after] = cutBlocks(rest, line)
    parts.push(
      <Fragment key={line}>
        {upTo.length > 0 && <Blocks {...parsed} blocks={upTo} links={links} />}
        {content}
      </Fragment>,
    )
    rest = after
  }
  return [...parts, rest.length > 0 && <Blocks key="rest" {...parsed} blocks={rest} links={links} />]
}

/** Draws only the blocks that changed. */
const GrowingText = ({ text }: { readonly text: string }) => {
  const parsed = useGrowingText(text)
  return parsed ? <Blocks {...parsed} /> : <PlainText text={text} />
}

const Blocks = ({ blocks, definitions, links }: Parsed & { readonly links?: OwnLinks | undefined }) => {
  const { plugins, on } = useCardLinkPlugins()
  const usual = on ? CARD_LINK_COMPONENTS : MD_COMPONENTS
  const components = useMemo(() => (links ? { ...usual, a: links.a } : usual), [usual, links])
  const addressOf = links?.addressOf
  return (
    <div className="md">
      {blocks.map((block, at) => (
        // oxlint-disable-next-line react/no-array-index-key -- text only grows at its end
        <Block key={at} {...{ block, definitions, plugins, components, addressOf }} />
      ))}
    </div>
  )
}

type BlockProps = {
  readonly block: RootContent
  readonly definitions: Definitions
  readonly plugins: readonly TreeTransform[]
  readonly components: MarkdownComponents
  readonly addressOf: OwnLinks['addressOf'] | undefined
}

const Block = memo(({ block, definitions, plugins, components, addressOf }: BlockProps) => {
  const root: Root = { type: 'root', children: [block] }
  const tree = plugins.reduce((tree, transform) => transform(tree), root)
  return tree.children.map(node => drawNode(node, { components, definitions, addressOf }))
})
