/*
 * Checks that Markdown read into the editor's document and written back keeps its spelling, and
 * that a changed block is written anew without touching its neighbours. The cases take one of two
 * paths. Some read a source, swap a few words in the document and compare the text written. Others
 * build nodes by hand and write them through the note of an empty text, which has no source to
 * copy from, so the writer has to choose the spelling itself.
 */
import { getSchema } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { expect, test } from 'vitest'
import { parseMarkdown } from '../../markdown/parse'
import { formats } from '../editor/formats'
import type { EditorNode } from './editorNodes'
import type { NoteText } from './noteText'
import { noteText } from './noteText'

/**
 * Nodes built by hand and nodes read from Markdown have to come from this one instance, since
 * ProseMirror refuses content whose types belong to another schema.
 */
const schema = getSchema(formats({ history: true }))

/**
 * Building nodes from JSON doesn't check that their content fits the schema, so `check` does it
 * here for the whole tree and throws at the first misfit.
 */
const read = (text: string): NoteText => {
  const parsed = parseMarkdown(text)
  if (!parsed) throw new Error('The text is too hard.')
  const note = noteText(parsed, schema)
  note.doc.check()
  return note
}

/** Puts other words in the place of the first ones that read so. */
const withWords = (doc: Node, words: string, others: string): Node => {
  // A position in the document. The words have to lie within one text node, where the node's
  // position plus the index in its text gives the place. `??=` keeps the first match while the
  // walk goes on.
  let place: number | undefined
  doc.descendants((node, at) => {
    const found = node.text?.indexOf(words) ?? -1
    if (found >= 0) place ??= at + found
  })
  // Below, the marks are read one position further in, because at the very start of a bold word
  // they could be those of the text before it.
  if (place === undefined) throw new Error(`Nothing reads “${words}”.`)
  const change = new Transform(doc)
  const marks = doc.resolve(place + 1).marks()
  return (
    others
      ? change.replaceWith(place, place + words.length, schema.text(others, marks))
      : change.delete(place, place + words.length)
  ).doc
}

/**
 * Many blocks are spelled as the writer wouldn't spell them, such as the underlined heading or the
 * uneven table, so a block written anew by mistake shows up. The unclosed fence has to stay last,
 * as it takes in all that follows.
 */
const REPORT = `---
title: Refunds
---

Refunds, **rev _2_**
====================
See [the rules][1], ![chart][2] and R&D's <kbd>Ctrl</kbd>.\\
Ask ana@a.example, or https://a.example/x_y.

| Who | Share | Note<br>more |
|:----|------:|:-:|
| Ana \\| Bo | 40 % | \`a\\|b\` |
| Cy |

  * one
  * two
      1. deep
      2. deeper

7) seven

   \`\`\`\`sh title="a b" {1}
   cd app
   \`\`\`
   npm test
   \`\`\`\`
8) eight
- [x] done
- [ ] open
- plain


> quoted
lazily
> - \`\`\`
>   code
>   \`\`\`

<div align="center">

[![Logo](logo.png "A logo")](https://a.example)

</div>

    indented

A note.[^1]

[^1]: Small print,

    in two parts.
[1]: <docs/the rules.md>
[2]: chart.png 'Chart'
***
~~~
never closed
`

// Blank texts matter too: '\n\n' has no blocks, so the document gets one empty paragraph, which
// `write` skips, and the whole text comes back as what follows the last block.
test.each([
  REPORT,
  REPORT.replaceAll('\n', '\r\n'),
  'a  \nb\n\n\n\n* x\n\n\n* y\n\n+ z\n',
  '&nbsp;\n\n# #\n\n\\# a\\_b &amp; 2 \\* 3',
  '',
  '\n\n',
])('%# is written back as it was, also beside a new paragraph', text => {
  // The new paragraph moves each old block by one, so they have to be found again by counting from
  // the end. The last write shows that writing another document in between leaves nothing behind.
  const { doc, write } = read(text)
  expect(write(doc)).toBe(text)
  const added = schema.node('paragraph', null, schema.text('first'))
  expect(write(doc.copy(doc.content.addToStart(added)))).toContain(text.trim())
  expect(write(doc)).toBe(text)
})

// The unit is the outermost block: changing "two" writes the whole list anew and loses its indent,
// and the changed table fills the short row "Cy" up to three cells. "Refunds, " has its comma so
// that it doesn't match the title above.
test.each([
  // The words that change, the source of their block, and how it is written then.
  ['Refunds, ', 'Costs, ', /Refunds, .*\n=+/, '# Costs, **rev _2_**'],
  ['See ', 'Read ', 'See [the', 'Read [the'],
  [
    '40 %',
    '50 %',
    /\| Who[^]*Cy \|/,
    '| Who | Share | Note<br>more |\n| :- | -: | :-: |\n| Ana \\| Bo | 50 % | `a\\|b` |\n| Cy | | |',
  ],
  ['two', '2', /  \* one[^]*deeper/, '* one\n* 2\n  1. deep\n  2. deeper'],
  ['cd app', 'cd web', 'cd app', 'cd web'],
  ['open', 'still open', 'open\n', 'still open\n'],
  ['quoted', 'said', '> quoted\nlazily\n', '> said\n> lazily\n>\n'],
  ['center', 'left', 'center', 'left'],
  ['indented', 'code', '    indented', '```\ncode\n```'],
  ['A note', 'One note', 'A note', 'One note'],
  ['Small', 'Large', 'Small', 'Large'],
  ['chart.png', 'pie.png', 'chart.png', 'pie.png'],
  ['never closed', 'closed', 'never closed\n', 'closed\n~~~'],
])('a change of %j to %j stays within its block', (words, others, was, is) => {
  // The expected text is passed as a function, because `replace` would give a dollar sign in a
  // plain string a special meaning.
  const { doc, write } = read(REPORT)
  const changed = write(withWords(doc, words, others))
  expect(changed).toBe(REPORT.replace(was, () => is))
  // What was written says the same when it is read again.
  const again = read(changed)
  expect(again.write(again.doc)).toBe(changed)
})

/**
 * A mark with a colon in it is taken as the address of a link, any other as the name of a mark.
 */
const text = (text: string, ...marks: readonly string[]): EditorNode => ({
  type: 'text',
  text,
  marks: marks.map(type => (type.includes(':') ? { type: 'link', attrs: { href: type } } : { type })),
})
const SOFT: EditorNode = { type: 'softBreak' }
const HARD: EditorNode = { type: 'hardBreak' }

// Blanks at the edge of bold text move outside the signs, which wouldn't count as bold beside a
// blank. Signs get a backslash only where they would mean something: "2 * 3" stays, "*a*" doesn't.
test.each<readonly [readonly EditorNode[], string]>([
  [[text('a '), text(' b ', 'bold'), text('c ')], 'a  **b** c'],
  [[text('a', 'bold'), SOFT, text('b', 'bold'), HARD, text('c', 'bold')], '**a\nb\\\nc**'],
  [[text('a ', 'bold'), text('b', 'bold', 'italic'), text(' c', 'italic')], '**a _b_** *c*'],
  [
    [text('see ', 'https://a.b/c'), text('this', 'https://a.b/c', 'code', 'bold')],
    '[see **`this`**](https://a.b/c)',
  ],
  [[text('at '), text('https://a.b/c', 'https://a.b/c'), text('.')], 'at https://a.b/c.'],
  [[text('at '), text('https://a.b', 'https://a.b'), text('/c')], 'at <https://a.b>/c'],
  [[text('at '), text('https://a.b/c', 'https://a.b/c'), text('* (net)')], 'at <https://a.b/c>\\* (net)'],
  [[text('www.a.b', 'http://www.a.b'), text('_')], '[www.a.b](http://www.a.b)\\_'],
  [[text('R&D: snake_case, 2 * 3 ** 4, [TODO], #1, ~5')], 'R&D: snake_case, 2 * 3 ** 4, [TODO], #1, ~5'],
  [
    [text('*a* _b_ `c` <d> &lt; [e](f) ~~g~~')],
    '\\*a\\* \\_b\\_ \\`c\\` \\<d> \\&lt; [e]\\(f) \\~\\~g\\~\\~',
  ],
  [[text('~$20–~$30')], '~$20–~$30'],
  [[text('*$5* or $6: $\\frac{1}{2}\\,x_1$')], '\\*$5\\* or $6: $\\frac{1}{2}\\,x_1$'],
  [[text('# a')], '\\# a'],
  [[text('1. a')], '1\\. a'],
  [[text('[ ] a')], '\\[ ] a'],
  [[HARD, text(' a '), HARD], '\\\na'],
  [[text('  ')], ''],
])('%# is written as %j', (content, markdown) => {
  const paragraph = schema.nodeFromJSON({ type: 'paragraph', content })
  expect(read('').write(schema.node('doc', null, paragraph))).toBe(markdown)
})

// Brackets in an address go without backslashes only if they are paired: "Foo_(bar)" does, the
// lone "(" in "(x" doesn't.
test.each([
  '[offer](https://shop.example/?a=1&b=2)',
  '[R&D](https://a.example/Foo_(bar)?x=*&copy=1#~y "Q&A, Ben\'s")',
  '[odd](https://a.example/\\(x?y=\\&lt;)',
  '![R&D](./plans/r&d(2).png)',
  '[the plan](<docs/our R&D plan.md>)',
])('%s stays as written when the words beside it change', link => {
  const { doc, write } = read(`See ${link} now.`)
  expect(write(withWords(doc, 'now', 'today'))).toBe(`See ${link} today.`)
})

// In a table, a "|" within a formula is written with a backslash, as it would end the cell
// otherwise.
test.each([
  'The set $\\{a,\\,b\\}$ has $\\vec{F}_1 = m_{x}$ now.',
  '$$\n\\begin{pmatrix} a & b \\\\ c & d \\end{pmatrix}\n+ x^2\\,dx\n$$ now.',
  '| A | B |\n| - | - |\n| $\\vec{a}_1\\,\\vec{b}_2$ | $\\|x\\|$ now |',
  '> A norm $\\|x\\|$, and\n> $$a\n> + b\\;c$$\n> now.',
])('the formulas of %j stay as written when the words beside them change', source => {
  const { doc, write } = read(source)
  expect(write(withWords(doc, 'now', 'today'))).toBe(source.replace('now', 'today'))
})

test('an item keeps its box while it has no words', () => {
  const list = '- [ ] milk\n- [ ]\n- [x]\n  - [ ]\n- \\[ ]\n-'
  const { doc } = read(list)
  // Only the escaped box is text. The others are kept as the item's `checked` attribute, so they
  // add nothing here.
  expect(doc.textContent).toBe('milk[ ]')
  expect(read('').write(doc)).toBe(list)
})

test('blocks that would run into each other are kept apart', () => {
  const { doc, write } = read('- a\n\ntext\n\n- b\n\n# H\ntext\n\n    code')
  // The paragraph between the two lists is left out, so that they can be put right next to each
  // other.
  const [first, , second, heading, words, code] = doc.children
  const written = (...blocks: readonly (Node | undefined)[]): string =>
    write(
      doc.copy(
        doc.content.cut(0, 0).append(
          schema.node(
            'doc',
            null,
            blocks.flatMap(block => block ?? []),
          ).content,
        ),
      ),
    )
  // Both lists were written with "-" and would be read as one, so the second is written anew with
  // the other sign.
  expect(written(first, second)).toBe('- a\n\n* b')
  // Indented by four blanks, the code would become part of the list item above, so it gets a fence
  // instead.
  expect(written(first, code)).toBe('- a\n\n```\ncode\n```')
  // These two stood next to each other in this order, so the single line end between them is kept.
  // Turned round, they get a blank line.
  expect(written(heading, words)).toBe('# H\ntext')
  expect(written(words, heading)).toBe('text\n\n# H')
})

test('cells with several paragraphs, columns or rows leave the others in their columns', () => {
  const paragraph = (words: string): EditorNode => ({ type: 'paragraph', content: [text(words)] })
  const cell = (type: string, ...content: readonly EditorNode[]): EditorNode => ({ type, content })
  const table = schema.nodeFromJSON({
    type: 'table',
    content: [
      { type: 'tableRow', content: [{ ...cell('tableHeader', paragraph('A')), attrs: { colspan: 2 } }] },
      {
        type: 'tableRow',
        content: [
          { ...cell('tableCell', paragraph('b'), paragraph('c')), attrs: { rowspan: 2 } },
          cell('tableCell', paragraph('d')),
        ],
      },
      { type: 'tableRow', content: [cell('tableCell', paragraph('e'))] },
    ],
  })
  // "A" is two columns wide and leaves an empty cell beside it. "b" reaches down into the last
  // row, where an empty cell keeps "e" in the second column.
  expect(read('').write(schema.node('doc', null, table))).toBe('| A | |\n| - | - |\n| b<br>c | d |\n| | e |')
})
