/*
 * Checks the small translations between what the engine stores and what the owner reads: words and
 * amounts, check-in and freedom settings, tool names in parked notes, and the questions and kind
 * of a document. Each test calls pure functions on literal values, so they share no state and can
 * run in any order.
 */
import { expect, test } from 'vitest'
import { answersMessage, docKind, docQuestions } from '../documents/forTheOwner'
import { ownToolAction, parkedTool } from '../permissions/askWords'
import { checkInOf, freedomOf, freedomSettings } from './checkIns'
import { dollars, plainWords } from './plainWords'

// “GIT repositories” is rewritten word by word, because the pattern for “git repo” ends at a word
// boundary. “turn” stays as it is: only the plural is in the table. Word boundaries also protect
// “subbranch” and “emerged”.
test.each([
  ['Merge conflicts in the git repo', 'Clash with other work in the project'],
  ['Branches merged', 'Copies combined'],
  ['one turn left of two turns', 'one turn left of two steps'],
  ['GIT repositories', 'History projects'],
  ['a subbranch emerged', 'a subbranch emerged'],
])('"%s" reads "%s"', (text, plain) => expect(plainWords(text)).toBe(plain))

test('cents show only while they matter', () => {
  // 0.004 is under half a cent. 9.999 is still below 10, so it keeps its cents and rounds up to
  // $10.00.
  expect([0.004, 3.5, 9.999, 1234.4].map(dollars)).toEqual(['$0', '$3.50', '$10.00', '$1,234'])
})

// The stored `checkIn` doesn't settle the answer alone: “goal” with a human reviewer amounts to
// “live”, and “live” with checkpoints by card and only an agent reviewing amounts to “stuck”.
test.each([
  [{ checkIn: 'goal', reviewMode: 'agent+human' }, 'phase', 'live'],
  [{ checkIn: 'stuck', reviewMode: 'agent' }, 'phase', 'stuck'],
  [{ checkIn: 'live', reviewMode: 'agent' }, 'card', 'stuck'],
  [{ reviewMode: 'agent' }, undefined, 'goal'],
] as const)('%o with checkpoints "%s" amounts to "%s"', (settings, mode, answer) =>
  expect(checkInOf(settings, mode)).toBe(answer),
)

test('asking first takes the mode away, and leaves the other defaults', () => {
  const free = freedomSettings('anything', { defaults: { model: 'opus' } })
  expect([freedomOf(free), free.browserUnrestricted]).toEqual(['anything', true])
  // `toStrictEqual` also fails on a key that is present but undefined, so `permissionMode` has to
  // be gone from the defaults.
  expect(freedomSettings('ask', free)).toStrictEqual({
    defaults: { model: 'opus' },
    browserUnrestricted: false,
  })
  expect(freedomOf({ defaults: { permissionMode: 'acceptEdits' } })).toBe('ask')
})

test.each([
  ['MCP Tool board_list', 'board_list'],
  ['mcp__workspace__doc_create', 'doc_create'],
  ['mcp__bank__read_balance', undefined],
  ['Bash', undefined],
])('%s is the own tool %s', (tool, action) =>
  expect(ownToolAction(parkedTool(`Wanted to use ${tool}, and nobody answered for 10 minutes.`))).toBe(
    action,
  ),
)

test("a document's questions are the items under the first heading that has any for the owner", () => {
  // The first heading isn't for the owner and the second has no items, so the third is used. Its
  // wrapped line joins the item, the paragraph after the blank line doesn't, and “### Later” stays
  // inside the section until “## Next”.
  const body = [
    '## Questions to ask\n- Not this',
    '## Open questions\nNone yet.',
    '## Questions for you\n1. **Which** day,\n   and when?\n\n   Not part of it\n### Later\n- `Price`?',
    '## Next\n- Not this either',
  ].join('\n')
  expect(docQuestions(body)).toEqual(['Which day, and when?', 'Price?'])
  expect(docQuestions(`# Your questions\n${'- Why?\n'.repeat(9)}`)).toHaveLength(8)
  // The blank answer is left out, and the numbering starts at 1 with what remains.
  const answers = [
    { question: 'Day?', answer: ' ' },
    { question: 'Price?', answer: '$4' },
  ]
  expect(answersMessage('Menu', answers)).toBe(
    'Answers to the questions in “Menu”:\n\n1. Price?\n   Answer: $4\n\nPlease update the document with these.',
  )
})

// The body is empty, so title and card alone decide. A sensitive card gives “send” even when done,
// and a review still running holds back “review”.
test.each([
  ['Draft of the newsletter', undefined, 'send'],
  ['Menu', { column: 'done', sensitive: true }, 'send'],
  ['Menu', undefined, undefined],
  ['How the team is doing', undefined, 'internal'],
  ['A note on the menu', { column: 'review' }, 'review'],
  ['Menu', { column: 'review' }, 'review'],
  ['Menu', { column: 'review', review: { verdict: 'running', by: 'qa', notes: '', at: 0 } }, undefined],
  ['Menu', { column: 'done' }, undefined],
] as const)('the document "%s" of %o is %s', (title, card, kind) =>
  expect(docKind({ title, body: '' }, card)).toBe(kind),
)
