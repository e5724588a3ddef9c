/*
 * Writes small chats as lines of shorthand and checks which note refusedEnd returns, and which of
 * the person's texts since the agent's last message come with it.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from './chat'
import { refusedEnd } from './refusedEnd'

const OUT = 'error: 401 Unauthorized'

/** "me: …" is the person's, "error: …" a note, and the rest the agent's. */
const chatOf = (lines: readonly string[]): readonly ChatMessage[] =>
  lines.map((line, at) => {
    // A second ': ' in a line would cut its text short. "Fine." has none, so all of it lands in
    // who.
    const [who, text = ''] = line.split(': ')
    const known = { id: String(at), at, text }
    if (who === 'error') return { ...known, kind: 'note', tone: 'error' }
    return who === 'me' ? { ...known, kind: 'user' } : { ...known, text: line, kind: 'assistant' }
  })

// The ids are positions from 0. A 500 is an error too, but signing in or connecting wouldn't mend
// it, so it yields nothing.
test.each([
  [['me: a', 'Fine.', 'me: b', OUT], '3', ['b']],
  [['me: a', 'me: b', OUT, OUT], '3', ['a', 'b']],
  [['me: a', OUT, 'me: a', OUT], '3', ['a']],
  [['me: a', 'I look.', OUT], '2', []],
  [['me: a', OUT, 'me: b'], undefined, undefined],
  [['me: a', OUT, 'me: a', 'Fine.'], undefined, undefined],
  [['me: a', 'error: API Error 500'], undefined, undefined],
])('of %j the note %s tells that nothing came of %j', (lines, noteId, texts) => {
  const end = refusedEnd(chatOf(lines))
  expect(end?.note.id).toBe(noteId)
  expect(end?.texts).toEqual(texts)
})
