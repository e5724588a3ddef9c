import { expect, test } from 'vitest'
import { adjustDifficulty, leadDefault, nextRung, reviewRung, rungOf, startRung } from './ladder'

test.each([
  ['claude-sonnet', 'xhigh', 2],
  ['Claude-Opus-5-5', undefined, 3],
  ['opus', 'max', 4],
  ['haiku', 'high', 0],
  ['gpt', 'high', -1],
])('%s with effort %s has its place', (model, effort, rung) => {
  expect(rungOf(model, effort)).toBe(rung)
})

test.each([
  ['one up', 1, 0, undefined, 'sonnet-high'],
  ['at the top', 3, 0, undefined, undefined],
  ['below a higher top', 3, 1, 'opus-high', 'opus-high'],
  ['after two moves', 1, 2, 'opus-high', undefined],
  ['with a top that is not on the ladder', 0, 0, 'gpt', undefined],
  ['from a model that is not on the ladder', -1, 0, undefined, undefined],
  ['to a model that may not be used', 2, 0, undefined, undefined],
])('climbing: %s', (_, current, moves, top, expected) => {
  expect(nextRung(current, moves, top, step => step.id !== 'opus-medium')?.id).toBe(expected)
})

test.each([
  ['seven files', 'light', ['a', 'b', 'c', 'd', 'e', 'f', 'g'], 'hard'],
  ['a migration', 'light', ['db/migrations/1.sql'], 'hard'],
  ['the heart of the app', undefined, ['src/main/office/office.ts'], 'hard'],
  ['a stylesheet and a text', 'hard', ['a.CSS', 'docs/b.md'], 'light'],
  ['a stylesheet and code', 'hard', ['a.css', 'officer.ts'], 'hard'],
  ['no files', undefined, [], 'standard'],
] as const)('how demanding work is: %s', (_, tag, files, difficulty) => {
  expect(adjustDifficulty(tag, files)).toBe(difficulty)
})

test('a model or a program of its own keeps an agent off the ladder', () => {
  expect(startRung({ difficulty: 'hard' }, {})?.id).toBe('opus-medium')
  expect(startRung({}, { runtime: 'claude' })?.id).toBe('sonnet-high')
  expect(startRung({}, { runtime: 'codex' })).toBeUndefined()
  expect(startRung({}, { model: 'opus' })).toBeUndefined()
  expect(leadDefault({ orchestrator: true })).toEqual({ model: 'claude-opus-5-5', effort: 'medium' })
  expect(leadDefault({ orchestrator: true, model: 'sonnet' })).toBeUndefined()
  expect(leadDefault({ orchestrator: false })).toBeUndefined()
})

test('a review runs as high as the work did, and not too low', () => {
  expect(reviewRung().id).toBe('sonnet-medium')
  expect(reviewRung({ model: 'haiku' }).id).toBe('sonnet-medium')
  expect(reviewRung({ model: 'opus', effort: 'high' }).id).toBe('opus-high')
})
