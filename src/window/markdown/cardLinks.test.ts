import type { Root } from 'mdast'
import { expect, test } from 'vitest'
import { cardIndex, cardLinkStatus, cardLinkTree, linkable, plain, splitCardIds } from './cardLinks'
import { parseMarkdown } from './parse'

const CARD = { id: 'abc12345', title: 'Fix login', column: 'doing', taskId: 'task99999' } as const
const index = cardIndex([CARD, { ...CARD, id: 'short', taskId: 'five5' }])
const titleOf = () => CARD.title

/** The text with each link as its card's id in brackets, with a dot when it is compact. */
const linked = (text: string, context?: string): string =>
  splitCardIds(text, index, titleOf, context)
    .map(run => ('cardId' in run ? `[${run.cardId}${run.compact ? '.' : ''}]` : run.text))
    .join('')

test.each([
  ['Done with abc12345.', 'Done with [abc12345].'],
  ['abc12345, abc12345', '[abc12345], [abc12345]'],
  ['task99999 runs', '[abc12345] runs'],
  ['abc12345 fixes it; fix LOGIN', '[abc12345.] fixes it; fix LOGIN'],
  ...['/abc12345', '#abc12345', '@abc12345', 'a.abc12345', 'x:abc12345', '\\abc12345'].map(text => [
    text,
    text,
  ]),
  ...['abc12345/', 'abc12345.md', 'abc12345-fix', 'ABC12345', 'short', 'five5', ''].map(text => [text, text]),
])('links the cards in "%s"', (text, result) => {
  expect(linked(text)).toBe(result)
})

test('in Markdown a title counts for its own paragraph, and code and links stay', () => {
  const links = cardLinkTree(index, titleOf)
  const tree: Root = {
    type: 'root',
    children: [
      ...(parseMarkdown(
        'abc12345 is *fix login*\n\n` abc12345 ` and `x abc12345`\n\n[abc12345](b)\n\n```\nabc12345\n```',
      )?.blocks ?? []),
    ],
  }
  const found: string[] = []
  const look = (node: { type: string; children?: unknown }): void => {
    if ('cardId' in node) found.push(JSON.stringify(node))
    if (Array.isArray(node.children)) node.children.forEach(look)
  }
  const changed = links(tree)
  look(changed)
  expect(found).toEqual([
    '{"type":"cardLink","cardId":"abc12345","compact":true}',
    '{"type":"cardLink","cardId":"abc12345","compact":false}',
  ])
  expect(plain(changed)).toContain('x abc12345')
  expect(changed.children[2]).toBe(tree.children[2])
})

test('drafts can be linked until they are on the board, and need the person', () => {
  const board = [{ ...CARD, description: '', order: 0, noteIds: [], createdAt: 0, updatedAt: 0 }]
  const draft = (id: string) =>
    ({ id, agentId: 'ana', title: id, brief: '', status: 'proposed', createdAt: 0, updatedAt: 0 }) as const
  expect(linkable(board, [])).toBe(board)
  expect(linkable(board, [draft('task99999')])).toBe(board)
  expect(linkable(board, [draft('new')]).at(-1)).toMatchObject({ id: 'new', column: 'todo', assignee: 'ana' })
})

test.each([
  [{}, undefined, 'doing'],
  [{}, 'running', 'doing'],
  [{}, 'proposed', 'needs-you'],
  [{ blocked: 'why' }, 'input', 'needs-you'],
  [{ blocked: 'why' }, undefined, 'blocked'],
  [{ needsInput: { reason: 'asked', question: 'Which?', since: 1 } }, 'input', 'needs-you'],
  [{ needsInput: { reason: 'usage-limit', question: 'Paused', since: 1 } }, 'input', 'doing'],
  [{}, 'failed', 'blocked'],
] as const)('a card with %o and a task that is %s shows as %s', (extra, status, shown) => {
  expect(cardLinkStatus({ column: 'doing', ...extra }, status && { status })).toBe(shown)
})

test('what the person stopped is not shown as a failure', () => {
  expect(cardLinkStatus({ column: 'todo' }, { status: 'failed', result: 'Stopped.' })).toBe('todo')
})
