/** The card links of the open project. */
import type { Root } from 'mdast'
import { useContext } from 'react'
import { OfficeContext } from '../app/officeContext'
import type { OfficeState } from '../app/state/officeState'
import type { CardIndex, LinkableCard } from './cardLinks'
import { cardIndex, cardLinkTree, linkable } from './cardLinks'

/** Changes a Markdown tree before it is drawn. */
export type TreeTransform = (tree: Root) => Root

export type CardLinks = {
  readonly cards: ReadonlyMap<string, LinkableCard>
  readonly index: CardIndex
  readonly titleOf: (cardId: string) => string | undefined
  readonly transform: TreeTransform
}

/** The open project's linkable cards and how texts find them; nothing when there are none. */
export const useLinkable = (): CardLinks | undefined => {
  const { office } = useContext(OfficeContext)
  return office && linksOf(office)
}

type CardLinkPlugins = {
  readonly plugins: readonly TreeTransform[]
  /** Whether card links are among them. */
  readonly on: boolean
}

const NONE: CardLinkPlugins = { plugins: [], on: false }

/** What Markdown is drawn with. */
export const useCardLinkPlugins = (): CardLinkPlugins => {
  const links = useLinkable()
  return (links && pluginsOf.get(links)) ?? NONE
}

const pluginsOf = new WeakMap<CardLinks, CardLinkPlugins>()

/** Made once for all texts on screen. Only one project is open at a time. */
let latest: { readonly board: unknown; readonly tasks: unknown; readonly links?: CardLinks } | undefined

const linksOf = ({ board, tasks }: OfficeState): CardLinks | undefined => {
  if (latest?.board === board && latest.tasks === tasks) return latest.links
  const cards = linkable(board, tasks)
  // Most changes of a card leave its title alone, and then no text has to be drawn again.
  const links = latest?.links && saysTheSame(latest.links, cards) ? latest.links : newLinks(cards)
  latest = { board, tasks, links }
  return links
}

const saysTheSame = (links: CardLinks, cards: readonly LinkableCard[]): boolean =>
  links.cards.size === cards.length &&
  cards.every(({ id, title, taskId }) => {
    const known = links.cards.get(id)
    return known?.title === title && known.taskId === taskId
  })

const newLinks = (list: readonly LinkableCard[]): CardLinks | undefined => {
  if (!list.length) return undefined
  const cards = new Map(list.map(card => [card.id, card]))
  const index = cardIndex(list)
  const titleOf = (cardId: string): string | undefined => cards.get(cardId)?.title
  const links = { cards, index, titleOf, transform: cardLinkTree(index, titleOf) }
  pluginsOf.set(links, { plugins: [links.transform], on: true })
  return links
}
