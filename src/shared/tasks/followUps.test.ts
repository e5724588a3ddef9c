import { expect, test } from 'vitest'
import { findFollowUp, isFollowUp, likeness, workOf } from './followUps'

const work = (title: string, ...files: string[]) => ({ title, text: '', files })

test.each([
  ['half of the words', work('Build the gallery page'), work('Build a menu page'), 0.5, 0, false],
  ['and a file', work('Build gallery page', './a.ts'), work('Build menu page', ' a.ts '), 0.5, 1, true],
  [
    'folders and patterns',
    work('Build gallery page', 'src/', '*.ts'),
    work('Build menu page', 'src/', '*.ts'),
    0.5,
    0,
    false,
  ],
  ['most of the words', work('Build gallery page'), work('build GALLERY page now'), 0.75, 0, true],
  ['no words at all', work('Do it', 'a.ts'), work('', 'a.ts'), 0, 1, false],
])('likeness: %s', (_, a, b, words, files, follows) => {
  expect(likeness(a, b)).toEqual({ words, files })
  expect(isFollowUp(a, b)).toBe(follows)
})

test('the closest piece shares the most files, then the most words, and comes first', () => {
  const incoming = work('Fix gallery page layout', 'a.ts', 'b.ts')
  const pieces = [
    work('Fix gallery page layout'),
    work('Fix gallery', 'a.ts', 'b.ts'),
    work('Fix gallery page', 'a.ts', 'b.ts'),
    work('Gallery page fix', 'a.ts', 'b.ts'),
    work('Unrelated', 'a.ts', 'b.ts'),
  ]
  expect(findFollowUp(incoming, pieces)).toBe(pieces[2])
  expect(findFollowUp(incoming, [work('Unrelated')])).toBeUndefined()
})

test('a description only counts while there is no problem', () => {
  const card = { title: 'a', description: 'd', solution: 's' }
  expect([workOf(card).text, workOf({ ...card, problem: 'p' }).text]).toEqual(['s d', 'p s'])
})
