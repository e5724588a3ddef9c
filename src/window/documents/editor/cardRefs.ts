/** Marks the ids of cards in a formatted text. The text itself stays as it was typed. */
import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import type { CardIndex, CardLinkStatus } from '../../markdown/cardLinks'
import { splitCardIds } from '../../markdown/cardLinks'
import { IS_MAC } from '../../settings/keys'

/** The cards that a text can name, as they stand now. */
export type CardLookup = {
  readonly index: CardIndex
  readonly titleOf: (cardId: string) => string | undefined
  readonly info: (cardId: string) => { readonly status: CardLinkStatus; readonly tip: string } | undefined
  readonly open: (cardId: string) => void
}

/** An id, by its place in its paragraph. */
type Ref = { readonly from: number; readonly to: number; readonly look: Readonly<Record<string, string>> }

type Marked = {
  readonly cards: CardLookup | undefined
  readonly marks: DecorationSet
  /** The ids in each paragraph, so that typing in one leaves the others alone. */
  readonly known: WeakMap<Node, readonly Ref[]>
}

const KEY = new PluginKey<Marked>('cardRefs')

/** Makes a change tell how the cards stand now. */
export const withCards = (change: Transaction, cards: CardLookup | undefined): Transaction =>
  change.setMeta(KEY, { cards })

export const CardRefs = Extension.create({
  name: 'cardRefs',
  addProseMirrorPlugins: () => [
    new Plugin<Marked>({
      key: KEY,
      state: {
        init: () => ({ cards: undefined, marks: DecorationSet.empty, known: new WeakMap() }),
        apply: (change, before) => {
          const news: Pick<Marked, 'cards'> | undefined = change.getMeta(KEY)
          if (!news && !change.docChanged) return before
          const { cards, known } = news ? { ...news, known: new WeakMap<Node, readonly Ref[]>() } : before
          return { cards, known, marks: marksIn(change.doc, cards, known) }
        },
      },
      props: {
        decorations: state => KEY.getState(state)?.marks,
        handleDOMEvents: {
          // Taken from the editor, or the caret would move there.
          mousedown: (_, press) => {
            if (cardAt(press) === undefined) return false
            press.preventDefault()
            return true
          },
          click: ({ state }, click) => {
            const cardId = cardAt(click)
            if (cardId !== undefined) KEY.getState(state)?.cards?.open(cardId)
            return cardId !== undefined
          },
        },
      },
    }),
  ],
})

/** The card that the person wants opened: a plain click only places the caret. */
const cardAt = ({ target, metaKey, ctrlKey }: MouseEvent): string | undefined =>
  (metaKey || ctrlKey) && target instanceof Element
    ? target.closest<HTMLElement>('.card-ref')?.dataset.card
    : undefined

const marksIn = (doc: Node, cards: CardLookup | undefined, known: Marked['known']): DecorationSet => {
  if (!cards?.index.size) return DecorationSet.empty
  const marks: Decoration[] = []
  doc.descendants((block, place) => {
    if (!block.isTextblock) return true
    const refs = known.get(block) ?? refsIn(block, cards)
    known.set(block, refs)
    for (const { from, to, look } of refs)
      marks.push(Decoration.inline(place + 1 + from, place + 1 + to, look))
    return false
  })
  return DecorationSet.create(doc, marks)
}

const refsIn = (block: Node, { index, titleOf, info }: CardLookup): readonly Ref[] => {
  const refs: Ref[] = []
  block.forEach(({ text, marks }, start) => {
    if (!text || marks.some(({ type }) => type.name === 'link')) return
    let from = start
    for (const run of splitCardIds(text, index, titleOf, block.textContent)) {
      const to = from + ('cardId' in run ? run.raw : run.text).length
      const card = 'cardId' in run && info(run.cardId)
      if (card) refs.push({ from, to, look: lookOf(run.cardId, card) })
      from = to
    }
  })
  return refs
}

const lookOf = (cardId: string, { status, tip }: { readonly status: string; readonly tip: string }) => ({
  class: 'card-ref',
  'data-card': cardId,
  'data-status': status,
  'data-tip': `${tip}\n${IS_MAC ? '⌘' : 'Ctrl'}-click to open`,
})
