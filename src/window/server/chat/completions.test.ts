/*
 * Checks the two halves of completion in the message box: what the menu offers for the text before
 * the caret, and how picked entries become Markdown links in the body that is sent. The menu cases
 * share one small set of people, cards, pull requests and notes, and replace single fields where
 * they need others.
 */
import { describe, expect, it } from 'vitest'
import type { ToLink } from './completions'
import { completionsAt, linked } from './completions'

const known = {
  view: 'developer',
  teammates: [{ userId: 'u-sam', name: 'Sam', role: 'member' }],
  agents: [{ id: 'avery', name: 'Avery' }],
  cards: [
    { id: 'c1', title: 'Fix [the] checkout', column: 'todo' },
    { id: 'c2', title: 'Menu', column: 'done' },
  ],
  pullRequests: [{ number: 7, title: 'Prices', state: 'open', url: 'https://a.test/7', checks: 'none' }],
  notes: [{ id: 'n1', title: 'Launch plan' }],
} as unknown as ToLink

describe('the menu', () => {
  // Puts the caret at the end of the text. No menu at all and a menu without entries both give an
  // empty list, so the cases below don't tell them apart.
  const labels = (text: string, more: Partial<ToLink> = {}): readonly string[] =>
    completionsAt(text, text.length, { ...known, ...more })?.entries.map(({ label }) => label) ?? []

  it.each([
    ['@', ['Sam', 'Avery']],
    ['Ask @AV', ['Avery']],
    ['mail@', []],
    ['@Sam ', []],
    ['#', ['Fix [the] checkout', 'Menu', '#7 Prices', 'Launch plan']],
    ['See #7', ['#7 Prices']],
    ['/', ['/card', '/note', '/pr', '/code', '/drive']],
    ['/c', ['/card', '/code']],
    ['and then /', ['/code']],
    ['#zzz', []],
  ])('offers for "%s"', (text, offered) => {
    expect(labels(text)).toEqual(offered)
  })

  it('offers eight at most, and no pull request command in the Focused view', () => {
    const cards = Array.from({ length: 20 }, (_, at) => ({
      id: `${at}`,
      title: `Card ${at}`,
      column: 'todo',
    }))
    // Twenty cards, one pull request and one note match a bare `#`, so the list really is cut.
    expect(labels('#', { cards: cards as unknown as ToLink['cards'] })).toHaveLength(8)
    expect(labels('/', { view: 'simple' })).not.toContain('/pr')
  })
})

describe('what was picked', () => {
  const sam = { text: '@Sam', md: '[@Sam](mention:user:u-sam)', userId: 'u-sam' }
  // Begins with the whole text of `sam`, so the longer one has to win where both fit.
  const lee = { text: '@Sam Lee', md: '[@Sam Lee](mention:user:u-lee)', userId: 'u-lee' }
  const avery = { text: '@Avery', md: '[@Avery](mention:agent:avery)', agentId: 'avery' }
  // Its title contains the text of `sam`, which must not become a link inside the card's.
  const card = { text: '#Ask @Sam', md: '[#Ask @Sam](ref:card:c)' }

  // Links already written and text in code stay as they are. An agent picked twice is asked once,
  // and one whose text was deleted isn't asked.
  it.each([
    ['@Sam and @Avery', [sam, avery], `${sam.md} and ${avery.md}`, ['avery']],
    ['@Sam Lee and @Sam', [sam, lee], `${lee.md} and ${sam.md}`, []],
    ['@Samuel, not @Sam', [sam], `@Samuel, not ${sam.md}`, []],
    ['#Ask @Sam', [sam, card], card.md, []],
    ['[#Ask @Sam](ref:card:c) @Sam', [sam], `${card.md} ${sam.md}`, []],
    [
      '`@Avery` and ```\n@Avery\n``` or @Avery',
      [avery],
      `\`@Avery\` and \`\`\`\n@Avery\n\`\`\` or ${avery.md}`,
      ['avery'],
    ],
    ['@Avery @Avery', [avery, avery], `${avery.md} ${avery.md}`, ['avery']],
    ['Deleted', [sam, avery], 'Deleted', []],
  ])('becomes links in "%s"', (text, picked, body, agentIds) => {
    expect(linked(text, picked)).toEqual({ body, agentIds })
  })
})
