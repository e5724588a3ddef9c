/*
 * Gives a built-in IT agent a status and one reply, and checks which line itStateOf picks.
 */
import { expect, test } from 'vitest'
import type { AgentInfo } from '../agents/agents'
import { itStateOf } from './startRows'

// The reply at 4 is older than the handover at 5, so its "log in" is ignored; "designing" contains
// "signin", but not from a word's start.
test.each([
  ['working', 'Please sign in.', 5, 'IT is connecting it'],
  ['idle', 'Now log-in there.', 5, 'Needs your sign-in'],
  ['idle', 'Now log in there.', 4, 'Handed to IT'],
  ['idle', 'The catalog in your drive is for designing.', 5, 'Handed to IT'],
  ['idle', 'Which account? ', 5, 'IT has a question for you'],
] as const)('IT is %s and said %j at %i', (status, text, at, line) => {
  const agents = [{ id: 'it', builtIn: true, status } as AgentInfo]
  const messages = { it: [{ id: '1', kind: 'assistant', text, at } as const] }
  expect(itStateOf({ itAt: 5 }, { agents, messages, permissions: [] }).line).toBe(line)
})
