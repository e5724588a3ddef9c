/*
 * Checks the pure functions under the brief editor and the new card form, without rendering
 * anything: the way from sections to Markdown and back, and the way from form fields to a card.
 */
import { expect, test } from 'vitest'
import { cardFrom, emptyForm, formFrom, hasContent } from './newCardForm'
import { sectionsFromMarkdown, sectionsToMarkdown, unpackSections } from './sections'

test('sections come back from Markdown only when all three are there', () => {
  // The deeper heading inside the problem must survive, since only lines that start with two
  // hashes and a space divide the sections.
  const sections = { problem: 'Slow.\n### Where\nHere', solution: '', doneWhen: '- Fast' }
  expect(sectionsFromMarkdown(sectionsToMarkdown(sections))).toEqual(sections)
  // Text before the first heading and unknown sections are dropped, and headings match whatever
  // their case or spacing. An empty section still counts as present.
  expect(sectionsFromMarkdown('Hi\n##   problem\na\n## Notes\nb\n## SOLUTION\n## Done when\nc')).toEqual({
    problem: 'a',
    solution: '',
    doneWhen: 'c',
  })
  expect(sectionsFromMarkdown('## Problem\na\n## Solution\nb\n### Done when\nc')).toBeUndefined()
  // “12” is valid JSON but not a record, so it is kept whole as the problem.
  expect(['Plain', '12'].map(text => unpackSections(text).problem)).toEqual(['Plain', '12'])
})

test('a new card is made of the fields, and takes at most its title from the description', () => {
  const form = { ...emptyForm('ada'), solution: ' Add soup. ', files: '- `menu.md`\n\n* src/' }
  // Fields left undefined, such as problem and scope, needn't be listed, because toEqual ignores
  // them.
  expect(cardFrom(form, 'We need soup. Soon.')).toEqual({
    title: 'We need soup',
    solution: 'Add soup.',
    files: ['menu.md', 'src/'],
    description: '## Solution\n\nAdd soup.\n\n## Touches\n\n- menu.md\n- src/',
    assignee: 'ada',
  })
  expect(hasContent({ ...emptyForm('ada'), scope: 'app', title: ' ' })).toBe(false)
  expect(formFrom({ title: 'Soup', brief: 'All of it' }, '').problem).toBe('All of it')
  expect(formFrom({ title: 'Soup', brief: 'All of it', doneWhen: 'Hot' }, '').problem).toBe('')
})
