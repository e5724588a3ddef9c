/*
 * Follows a saved profile from `normalizeProfile` to the roster, the brief and the first goals
 * made from it. Expected texts come from the real `PARTS` and `EXTRAS`, so rewording a role or
 * label there can fail tests here.
 */
import { expect, test } from 'vitest'
import {
  goalSuggestions,
  normalizeProfile,
  profileBrief,
  type ProjectProfile,
  rosterFor,
} from './projectProfile'

// A list of parts wins over an old `kind`. The last row uses names that every object inherits,
// which must not be found as kinds or packs.
test.each([
  [undefined, undefined],
  [{}, { parts: [], extras: [] }],
  [
    { parts: ['seo', 'later'], kind: 'web' },
    { parts: ['seo', 'later'], extras: [] },
  ],
  [
    { kind: 'design', packs: ['pm', 'design', 'research'] },
    { parts: ['brand', 'visuals', 'research'], extras: ['pm', 'designer', 'copywriter'] },
  ],
  [
    { kind: 'research', packs: ['research'] },
    { parts: ['research', 'analysis'], extras: [] },
  ],
  [
    { kind: 'constructor', packs: ['toString'] },
    { parts: [], extras: [] },
  ],
])('the saved profile %j reads as %j', (saved, profile) => {
  expect(normalizeProfile(saved)).toEqual(profile)
})

// The second row has no software part, hence no QA, and its extra Copywriter keeps the first
// place.
test.each<[ProjectProfile, string]>([
  [
    { parts: ['data', 'copy', 'analysis'], extras: ['pm'] },
    'Data engineer, Analyst, Copywriter, QA, Project manager',
  ],
  [{ parts: ['copy', 'ui'], extras: ['designer', 'copywriter'] }, 'Copywriter, Product designer, Designer'],
])('%j starts with %s', (profile, names) => {
  expect(
    rosterFor(profile)
      .map(({ name }) => name)
      .join(', '),
  ).toBe(names)
})

test('the brief says what was found where, and passes over a part of a newer version', () => {
  const profile =
    normalizeProfile({ parts: ['webapp', 'later', 'backend', 'seo'], extras: ['later'] }) ??
    expect.unreachable()
  // Two finds for one part: the brief tells only the first, in `server`.
  const found = [
    { id: 'webapp', where: '', why: 'React' },
    { id: 'backend', where: 'server', why: 'Express' },
    { id: 'backend', where: 'jobs', why: 'Go' },
  ] as const
  const [madeOf, roster, lookFor] = profileBrief(profile, found).split('\n\n')
  expect(madeOf).toBe(
    'The project is made of:\n- Web app (React)\n- Backend or API (Express, in server/)\n- SEO (the user ticked it)',
  )
  expect(roster).toMatch(/small\):\n- Frontend engineer: UI, .*\n- Backend .*\n- SEO .*\n- QA: .*hunts$/)
  expect(lookFor).toMatch(
    /^While exploring, look for the main screens .*; the endpoints, .*; the pages .*\.$/,
  )
  // Without parts only the roster's heading is left, and the other two paragraphs drop out.
  expect(profileBrief({ parts: [], extras: [] })).toMatch(/^A starting roster .*:$/)
})

test('at most four goals are suggested, and always one', () => {
  // Five goals suit these parts. They come in the order of `GOALS`, not of the parts, so brand's
  // "Tidy up" is the one cut.
  expect(
    goalSuggestions(['research', 'brand', 'copy', 'seo', 'website']).map(goal => goal.split(' ')[0]),
  ).toEqual(['Improve', 'Draft', 'Audit', 'Answer'])
  expect(goalSuggestions([])).toHaveLength(1)
})
