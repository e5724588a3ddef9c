/** Finds the place in a reply where a card belongs: under the paragraph or list item that names it. */

import { hasWords } from '../../../shared/basics/words'

type Reply = { readonly id: string; readonly text: string }

/** A card's message, and the words by which a reply may name the card. */
type CardReference = { readonly id: string; readonly keys: readonly string[] }

type Placement = {
  /** By the card's message: the reply, and which of its blocks the card goes under. */
  readonly placed: ReadonlyMap<string, { readonly replyId: string; readonly block: number }>
  /** The messages of the cards that no reply names. */
  readonly rest: readonly string[]
}

const FENCE = /^\s*```/
const ITEM = /^\s*(?:[-*+]|\d+[.)])\s/
const HEADING = /^#{1,6}\s/

/** Cuts a reply into its paragraphs, list items, headings and code blocks. */
export const splitBlocks = (text: string): readonly string[] => blocksIn(text).map(lines => lines.join('\n'))

/** The line that each of these blocks ends with, counted from 1. */
export const lastLines = (text: string): readonly number[] => {
  const ends: number[] = []
  const lines = text.split('\n')
  let at = 0
  for (const block of blocksIn(text)) {
    // Between blocks there is nothing but white space.
    while (lines[at]?.trim() === '') at++
    at += block.length
    ends.push(at)
  }
  return ends
}

const blocksIn = (text: string): readonly (readonly string[])[] => {
  const blocks: string[][] = []
  let block: string[] = []
  let inFence = false
  const end = (): void => {
    if (block.length) blocks.push(block)
    block = []
  }
  for (const line of text.split('\n')) {
    if (FENCE.test(line)) {
      if (!inFence) end()
      inFence = !inFence
      block.push(line)
      if (!inFence) end()
    } else if (inFence) {
      block.push(line)
    } else if (!line.trim()) {
      end()
    } else {
      if (ITEM.test(line) || HEADING.test(line)) end()
      block.push(line)
      if (HEADING.test(line)) end()
    }
  }
  end()
  return blocks
}

/** What a block says itself: no code, headings, tables or markup, and no quoted lines. */
export const ownText = (block: string): string | null => {
  const lines = block.split('\n')
  const [first = ''] = lines
  if (/^\s*(?:```|~~~|[|<])/.test(first) || HEADING.test(first)) return null
  if (!ITEM.test(first) && lines.every(line => /^(?: {4}|\t)/.test(line))) return null
  const own = lines.filter(line => !/^\s*>/.test(line)).join('\n')
  return own.trim() ? own : null
}

/** Shorter keys occur by chance. */
const SHORTEST_KEY = 3

export const mentions = (text: string, key: string): boolean =>
  key.trim().length >= SHORTEST_KEY && hasWords(text, key)

export const placeCards = (replies: readonly Reply[], cards: readonly CardReference[]): Placement => {
  const candidates = replies.flatMap(({ id: replyId, text }) =>
    splitBlocks(text).flatMap((each, block) => {
      const own = ownText(each)
      return own === null ? [] : { replyId, block, own }
    }),
  )
  const placed = new Map<string, { readonly replyId: string; readonly block: number }>()
  const shown = new Set<string>()
  for (const { id, keys } of cards) {
    const card = keys.join('\0').toLowerCase()
    const place = candidates.find(({ own }) => keys.some(key => mentions(own, key)))
    if (!place || shown.has(card)) continue
    shown.add(card)
    placed.set(id, { replyId: place.replyId, block: place.block })
  }
  return { placed, rest: [...new Set(cards.map(({ id }) => id))].filter(id => !placed.has(id)) }
}
