/*
 * Checks that a text parsed bit by bit as it grows gives the same tree as one parsed whole, and
 * that finished blocks are carried over. Also checks which texts are refused as too costly, and
 * that a tree cut at a line splits without losing or renumbering items. Trees are compared through
 * `shape` or `outline`, so a failure shows structure and not offsets.
 */
import type { Nodes } from 'mdast'
import { expect, test } from 'vitest'
import { plain } from './cardLinks'
import { cutBlocks } from './cutBlocks'
import type { Parsed } from './parse'
import { parseMarkdown, parseMore } from './parse'
import { tooHard } from './tooHard'

/** A tree without the places of its nodes. */
const shape = (node: Nodes): unknown => {
  // Positions have to go: `parseMore` shifts only the offsets of a top block, so lines, columns
  // and nested places differ from a whole parse.
  const { position: _position, ...rest } = node
  return 'children' in node ? { ...rest, children: node.children.map(shape) } : rest
}

/**
 * Full of places where later characters change what came before: "After the list" is a paragraph
 * until "=" follows, and the row "| a | b |" is one until its dashes arrive. The last fence stays
 * open.
 */
const TEXT = `A paragraph
#1 on its second line
***bold*** and on

1. one

2. two
   - nested

   in the item

After the list
===

| a | b |
|---|---|
| 1 | 2 |

\`\`\`ts
const a = 1

# no heading
\`\`\`
> quote
lazy

    code

    more code

Then

- [x] done
* other list

<div>

text

</div>

~~~
open`

// `grown` is handed on from step to step, so a block that was kept too early stays wrong and fails
// a later comparison.
test('a text that grows by a character ends up as if it had been parsed whole', () => {
  let grown: Parsed | undefined
  for (let end = 1; end <= TEXT.length; end++) {
    const text = TEXT.slice(0, end)
    grown = parseMore(grown, text)
    // Each step has to be right, because the person reads along.
    expect(grown?.blocks.map(shape), text).toEqual(parseMarkdown(text)?.blocks.map(shape))
  }
})

test('only two tildes strike words out: one says "about"', () => {
  const [paragraph] = parseMarkdown('~$200–~$300 in ~20 days (~$40), ~~not $500~~')?.blocks ?? []
  expect(paragraph && shape(paragraph)).toMatchObject({
    children: [{ type: 'text', value: '~$200–~$300 in ~20 days (~$40), ' }, { type: 'delete' }],
  })
})

// "Thr" begins at offset 10, after a blank line, so two blocks are kept and only "Three\n\nFour"
// is parsed: 2 + 2 = 4.
test('what is finished stays the same while the text grows', () => {
  const before = parseMore(undefined, 'One\n\nTwo\n\nThr')
  const after = parseMore(before, 'One\n\nTwo\n\nThree\n\nFour')
  // Compared by identity, since blocks that were parsed again would also pass as equal.
  expect(after?.blocks.slice(0, 2).every((block, at) => block === before?.blocks[at])).toBe(true)
  expect(after?.blocks).toHaveLength(4)
})

// `isQuick` turns these away before any parsing. "[a]" 10,000 times is just within its 30,000
// characters, but 20,000 signs times that length is far over `MOST_WORK`.
test.each([
  ['>'.repeat(5000) + ' word'],
  ['- '.repeat(3000)],
  ['*a_ '.repeat(20_000)],
  ['*_'.repeat(2000)],
  [`\`\`\` \`\n${'- '.repeat(1000)}a\n\`\`\``],
  [`http://a.b/${')'.repeat(60_000)}x`],
  ['[a]'.repeat(10_000)],
  [Array.from({ length: 200 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n')],
  ['x '.repeat(300_000)],
])('a text like %.20s… is left as it is', text => {
  expect(parseMarkdown(text)).toBeUndefined()
})

// Asks `tooHard` directly, because `parseMarkdown` would refuse this length as not quick. The
// items hold more than 3,000 closers together, but each item is counted by itself.
test('long but honest texts are parsed', () => {
  const item = '- **Name**: what `it_does_here` and _why_, see [the page](https://a.example/b).\n'
  const table = `| a | b |\n|--|--|\n${'| **x** | `y` |\n'.repeat(2000)}`
  // Without its fence this would count as one paragraph with at least 15,000 closers.
  const code = `\`\`\`c\n${'char **a = *b_; // _x_ *y*\n'.repeat(5000)}\`\`\`\n`
  expect(
    tooHard(
      `${item.repeat(2000)}\n${'-'.repeat(200)}\n\n${table}\n${code}${'Some words of a report.\n\n'.repeat(25_000)}`,
    ),
  ).toBe(false)
})

/** Such as "3. b" for an item with its number, and "· c" for one that began before. */
const outline = (nodes: readonly Nodes[], mark = ''): string =>
  nodes
    .map(node => {
      if (node.type === 'list') {
        // Counts from the list's own start, so "[2. Two]" after a cut shows that the rest of the
        // list kept its number.
        const marks = (at: number): string => (node.ordered ? `${(node.start ?? 1) + at}. ` : '- ')
        return `[${node.children.map((item, at) => outline([item], item.data?.goesOn ? '· ' : marks(at))).join(' ')}]`
      }
      return node.type === 'listItem' ? mark + outline(node.children) : plain(node)
    })
    .join(' ')

test.each([
  [1, 'Plan:', '[1. One [- API [- later] - Docs] 2. Two] End'],
  [4, 'Plan: [1. One [- API]]', '[· [· [- later] - Docs] 2. Two] End'],
  [6, 'Plan: [1. One [- API [- later] - Docs]]', '[2. Two] End'],
  [9, 'Plan: [1. One [- API [- later] - Docs] 2. Two] End', ''],
])('a text that is cut below line %i reads on as before', (line, upTo, after) => {
  const text = 'Plan:\n\n1. One\n    - API\n        - later\n    - Docs\n2. Two\n\nEnd'
  expect(cutBlocks(parseMarkdown(text)?.blocks ?? [], line).map(part => outline(part))).toEqual([upTo, after])
})
