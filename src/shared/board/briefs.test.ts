/*
 * Checks that a brief's Markdown and a card's fields can be turned into each other without losing
 * text. The tests go from writing and reading a whole brief, through rewriting and appending, to
 * keeping a card's fields and description in step. Several feed a result back in, since a second
 * pass must change nothing. The functions are pure, so the tests can run in any order.
 */
import { describe, expect, test } from 'vitest'
import {
  appendSection,
  briefFrom,
  contextOf,
  partsFromBrief,
  repairSections,
  revisedBrief,
  sectionsFollowDescription,
  titleFrom,
} from './briefs'

/**
 * The problem holds two near-headings on purpose: a cut needs exactly two hashes and then a space
 * or tab, so neither "### Seen" nor "##Not a heading" ends the section.
 */
const parts = {
  problem: 'Old links break.\n\n### Seen\n\n##Not a heading',
  solution: 'Redirect them.',
  doneWhen: '- Every old URL answers\n- A test proves it',
  files: ['src/routes.ts', 'docs/'],
  scope: 'website',
  context: 'Keep the sitemap.',
}

test('a brief reads back as the parts it was written from', () => {
  const brief = briefFrom({ ...parts, problem: ` ${parts.problem}\n`, files: ['', ...parts.files] })
  // Six parts give five headings, because files and scope share Touches.
  expect(brief.match(/^## .*/gm)).toEqual([
    '## Problem',
    '## Solution',
    '## Done when',
    '## Touches',
    '## Context',
  ])
  expect(partsFromBrief(brief)).toEqual(parts)
})

test('a section of somebody else’s stays as it is when a brief is written anew', () => {
  const brief = '## Problem\n\na\n\n## Review comments\n\nShorter.'
  // The unknown section comes back as context that begins with its own heading, so no "## Context"
  // is put above it.
  expect(briefFrom({ problem: 'a', context: contextOf(brief) })).toBe(brief)
})

test('empty parts get no section', () => {
  expect(briefFrom({ problem: ' \n', files: ['  '] })).toBe('')
  expect(briefFrom({ problem: '', scope: 'app' })).toBe('## Touches\n\nScope: app')
})

// An empty last section still counts: the bare "## Solution" hides the earlier "b". Touches
// sections add up instead, giving a.ts and d.ts, while "+" and "1." mark no file and a bare
// "Scope:" leaves "app" in force.
test.each([
  ['any letter case', '## DONE WHEN\n\nIt works', { doneWhen: 'It works' }],
  [
    'Windows line ends',
    '## Problem\r\n\r\nSlow\r\n## Touches\r\n- a.ts\r\n',
    { problem: 'Slow', files: ['a.ts'] },
  ],
  [
    'a heading of its own joins the context',
    '## Done when:\n\nIt works\n\n## Context\n\nWhy\n\n## Problem\n\nSlow',
    { problem: 'Slow', context: 'Why\n\n## Done when:\n\nIt works' },
  ],
  [
    'the latest section counts',
    '## Problem\na\n## Solution\nb\n## Problem\nc\n## Solution',
    { problem: 'c' },
  ],
  [
    'Touches',
    '## Problem\na\n## Touches\nSCOPE: app\n- a.ts\n+ b.ts\n1. c.ts\n## Touches\n* d.ts\nScope:',
    { problem: 'a', scope: 'app', files: ['a.ts', 'd.ts'] },
  ],
  ['text before the first heading is no part', 'Hello\n\n## Problem\n\na', { problem: 'a' }],
  ['only Touches and Context', '## Touches\n\n- a.ts\n\n## Context\n\nWhy', undefined],
  ['plain text', 'Make it ## faster', undefined],
])('reading a brief: %s', (_, brief, expected) => {
  expect(partsFromBrief(brief)).toEqual(expected)
})

// A lone Context section makes no brief, so that text stays whole, heading included. Under
// Touches, lines that are neither a file nor a scope are kept.
test.each([
  ['Keep the old URL.\n\n## Problem\n\na\n\n## Context\n\nWhy', 'Keep the old URL.\n\nWhy'],
  ['## Problem\n\na', undefined],
  ['## Problem\n\na\n\n## Touches\n\nScope: app\n\n- a.ts\n\nAsk Ben.\n\nTwice.', 'Ask Ben.\n\nTwice.'],
  ['## Context\n\nWhy', '## Context\n\nWhy'],
  [' plain ', 'plain'],
  [' ', undefined],
])('a description written anew keeps what no field holds: %j', (description, context) => {
  expect(contextOf(description)).toBe(context)
})

// A section whose body already matches keeps its exact spacing, as "## Done when\nc" does. A field
// without a value loses its section, so Solution and the path a.ts go, but "Ask Ben." stays.
test.each([
  [
    'Mind Ben.\n\n## Problem\n\na\n\n## Notes\n\nWhy',
    'Mind Ben.\n\n## Problem\n\nnew\n\n## Done when\n\nc\n\n## Notes\n\nWhy',
  ],
  ['## Problem\n\nold\n\n## Problem\n\na\n\n## Solution\n\nb', '## Problem\n\nnew\n\n## Done when\n\nc'],
  [
    '## Done when\nc\n\n## Touches\n- a.ts\n\nAsk Ben.',
    '## Problem\n\nnew\n\n## Done when\nc\n\n## Touches\n\nAsk Ben.',
  ],
  ['Old note', '## Problem\n\nnew\n\n## Done when\n\nc\n\n## Context\n\nOld note'],
])('new fields change only their own sections: %j', (description, revised) => {
  const fields = { problem: 'new', doneWhen: 'c' }
  expect(revisedBrief(description, fields)).toBe(revised)
  // A second pass must not move or double a section.
  expect(revisedBrief(revised, fields)).toBe(revised)
})

test('a brief added to another stays within its section', () => {
  const before = briefFrom(parts)
  const added = appendSection(
    before,
    'Added from “Faster”',
    '## Problem\n\nSlow\n\n###### Deep\n## Done when\n\nFast',
  )
  // The added heading is none of the brief's own, so it all lands in the context. Six hashes stay
  // six, as Markdown has no seventh level.
  expect(partsFromBrief(added)).toEqual({
    ...parts,
    context: `${parts.context}\n\n## Added from “Faster”\n\n### Problem\n\nSlow\n\n###### Deep\n### Done when\n\nFast`,
  })
  expect(appendSection(' ', 'Follow-up', '')).toBe('## Follow-up')
})

// The limit is 60 with the ellipsis: eleven times "word " and one "word" make 59, plus one. A cut
// at 59 would split the emoji, so all of it goes. The dot in "v1.2" ends no sentence, as no space
// follows.
test.each([
  ['Fix login. Then the rest', 'Fix login'],
  ['  Use v1.2 of it!?\nNow', 'Use v1.2 of it'],
  [`${'word '.repeat(14)}end. More`, `${'word '.repeat(11)}word…`],
  [`${'a'.repeat(58)}😀 and more`, `${'a'.repeat(58)}…`],
  ['a'.repeat(60), 'a'.repeat(60)],
  [' ... ', 'Untitled'],
])('the title of %j', (description, title) => {
  expect(titleFrom(description)).toBe(title)
})

describe('a card’s fields and its description', () => {
  const fields = { problem: 'a', solution: 'b', doneWhen: 'c', files: ['a.ts'], scope: 'app' }

  // Files and scope are replaced together or not at all: "Scope: project" alone drops a.ts, while
  // a text without Touches leaves both.
  test.each([
    ['sections set them', '## Problem\n\nnew', { problem: 'new', files: ['a.ts'], scope: 'app' }],
    [
      'Touches replace both files and scope',
      '## Problem\n\na\n\n## Touches\n\nScope: project',
      { problem: 'a', scope: 'project' },
    ],
    ['a plain text clears them', 'Just do it', { files: ['a.ts'], scope: 'app' }],
  ])('after an edit: %s', (_, description, expected) => {
    expect(sectionsFollowDescription({ description, ...fields })).toEqual({ description, ...expected })
  })

  test('what already agrees is the same card', () => {
    const plain = { description: 'Just do it', doneWhen: 'c' }
    const full = { description: briefFrom(fields), ...fields }
    // An empty string or list counts the same as a missing field.
    const sparse = { description: '## Problem\n\na', problem: 'a', solution: '', files: [] }
    for (const card of [plain, full, sparse]) {
      // Identity is checked here, not equal content: a copy would fail.
      expect(sectionsFollowDescription(card)).toBe(card)
      expect(repairSections(card)).toBe(card)
    }
  })

  test('on opening, sections in the description win and an outdated plain text becomes context', () => {
    expect(repairSections({ ...fields, description: '## Solution\n\nnew' })).toMatchObject({
      problem: undefined,
      solution: 'new',
    })
    const repaired = repairSections({ ...fields, description: 'Old note' })
    expect(repaired).toEqual({ ...fields, description: briefFrom({ ...fields, context: 'Old note' }) })
    // The new description now has sections that match the fields, so a second repair finds nothing
    // to do.
    expect(repairSections(repaired)).toBe(repaired)
  })
})
