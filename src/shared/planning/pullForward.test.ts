/*
 * Runs pickPullForward on one small set of cards, changing a single limit per case and comparing
 * the ids in the order they were picked.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { BoardCard } from '../board/board'
import { pickPullForward, type PullInput } from './pullForward'

const work = (id: string, assignee: string, usd: number, file = id): BoardCard =>
  card(id, { assignee, estimate: { usd }, files: [file] })

/**
 * With 1 dollar left, a costs too much, b takes 0.5, c's agent is then busy, and d at 0.6 no
 * longer fits the remaining 0.5.
 */
const CARDS = [work('a', 'ada', 2), work('b', 'ben', 0.5, 'a'), work('c', 'ben', 0.6), work('d', 'ada', 0.6)]

test.each<[string, Partial<PullInput>, readonly string[]]>([
  ['one card for each agent, and none on the same file', {}, ['a', 'c']],
  ['as many as there are slots', { slots: 1 }, ['a']],
  ['what the money left pays for', { budgetLeftUsd: 1 }, ['b']],
  ['nothing without money', { budgetLeftUsd: 0 }, []],
  ['nothing beside a card that names no files', { running: [{ id: 'x', title: 'x' }] }, []],
])('idle agents get %s', (_, input, picked) => {
  const picks = pickPullForward({
    idle: ['ada', 'ben'],
    sources: [{ cards: CARDS }, { cards: CARDS }],
    running: [],
    slots: 3,
    schedulable: each => each,
    waitsOn: () => false,
    proposed: () => false,
    ...input,
  })
  expect(picks.map(pick => pick.card.id)).toEqual(picked)
})
