/*
 * Checks which link targets a chat message may use, and that messages with such links, some
 * written by chatLink, read as plain words.
 */
import { expect, it } from 'vitest'
import { chatLink, safeUrl } from './chatLinks'
import { plainMessage } from './plainMessage'

it.each([
  ['ref:pr:https://github.com/a/b/pull/7', true],
  ['ref:pr:HTTP://a.test', true],
  ['ref:pr:javascript:alert(1)', false],
  ['ref:pr:', false],
  ['ref:card:a1', true],
  ['ref:note:a1', true],
  ['mention:user:u', true],
  ['mention:agent:a', true],
  ['ref:other:a1', false],
  ['javascript:alert(1)//ref:card:a1', false],
  ['https://a.test', false], // Any text may link to it, so it isn't asked here.
])('lets a message link to %s: %s', (target, passes) => {
  expect(safeUrl(target)).toBe(passes ? target : '')
})

// The chatLink cases go there and back: marks in the words and brackets in the address are escaped
// when written, and the same words come out again. An unclosed code block runs to the end.
it.each([
  ['[@Ana](mention:user:u), see [#Menu](ref:card:a)', '@Ana, see #Menu'],
  ['before\n```sh\n[a](b)\n```\nafter', 'before\n[code]\nafter'],
  ['```\nnever closed', '[code]'],
  [chatLink('#[Urgent] a *b* \\ `c`', 'ref:card:a'), '#[Urgent] a *b* \\ `c`'],
  [`${chatLink('#1 [x]', 'ref:pr:https://a.test/(b)')} done`, '#1 [x] done'],
])('reads as plain words: %s', (markdown, words) => {
  expect(plainMessage(markdown)).toBe(words)
})
