import type { Nodes } from 'mdast'
import { expect, test } from 'vitest'
import type { Parsed } from './parse'
import { parseMarkdown, parseMore } from './parse'
import { tooHard } from './tooHard'

/** A tree without the places of its nodes. */
const shape = (node: Nodes): unknown => {
  const { position: _position, ...rest } = node
  return 'children' in node ? { ...rest, children: node.children.map(shape) } : rest
}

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

test('what is finished stays the same while the text grows', () => {
  const before = parseMore(undefined, 'One\n\nTwo\n\nThr')
  const after = parseMore(before, 'One\n\nTwo\n\nThree\n\nFour')
  expect(after?.blocks.slice(0, 2).every((block, at) => block === before?.blocks[at])).toBe(true)
  expect(after?.blocks).toHaveLength(4)
})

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

test('long but honest texts are parsed', () => {
  const item = '- **Name**: what `it_does_here` and _why_, see [the page](https://a.example/b).\n'
  const table = `| a | b |\n|--|--|\n${'| **x** | `y` |\n'.repeat(200)}`
  const code = `\`\`\`c\n${'char **a = *b_; // _x_ *y*\n'.repeat(5000)}\`\`\`\n`
  expect(
    tooHard(`${item.repeat(150)}\n${'-'.repeat(200)}\n\n${table}\n${code}${'Words. '.repeat(5000)}`),
  ).toBe(false)
})
