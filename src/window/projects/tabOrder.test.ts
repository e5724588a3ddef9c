/*
 * Checks the pure functions behind the tab strip and the badge colour, with no component drawn.
 * Projects and orders are written as strings of one letter per project, which the two helpers turn
 * into project lists and back, so a row of a table shows input and result side by side.
 */
import { expect, test } from 'vitest'
import type { Project } from '../../shared/app/projects'
import { projectColor } from './projectColor'
import { dropIndex, moveTab, tabAfterClosing, tabOn, tabProjects } from './tabOrder'

/**
 * The lower-cased letter becomes the id, so "abC" gives the pinned a and b and an unpinned c.
 */
const projectsOf = (ids: string): readonly Project[] =>
  ids
    .split('')
    .map(id => ({ id: id.toLowerCase(), name: id, folder: `/${id}`, ...(id > 'Z' && { pinned: true }) }))

const idsOf = (projects: readonly Project[]): string => projects.map(({ id }) => id).join('')

// A capital letter is a project that isn't pinned.
test.each([
  ['abC', undefined, '', 'ab'],
  ['abC', 'c', '', 'abc'],
  ['Cab', 'c', 'b', 'bac'],
  ['abC', 'c', 'cxb', 'cba'],
  ['abC', 'gone', 'ba', 'ba'],
  ['AB', undefined, '', ''],
])('of %s with %s open and the order "%s" the tabs are "%s"', (projects, open, order, tabs) => {
  expect(idsOf(tabProjects(projectsOf(projects), open, order.split('')))).toBe(tabs)
})

// The place counts among the ids left over: without a they are "bc", 9 lies past their end and so
// means last, and -1 is raised to 0.
test.each([
  ['abc', 'a', 1, 'bac'],
  ['abc', 'a', 9, 'bca'],
  ['abc', 'c', -1, 'cab'],
  ['abc', 'x', 0, 'abc'],
])('in %s, %s moved to %d gives %s', (ids, id, to, moved) => {
  expect(moveTab(ids.split(''), id, to).join('')).toBe(moved)
})

// A middle has to lie strictly left of the tab to count: at 20 only the 10 does, which gives 1.
test.each([
  [[], 5, 0],
  [[10, 20, 30], 5, 0],
  [[10, 20, 30], 20, 1],
  [[10, 20, 30], 99, 3],
])('among middles at %o a tab at %d lands at %d', (middles, x, place) => {
  expect(dropIndex(middles, x)).toBe(place)
})

test('the keys go round the tabs, and a closed tab gives way to the one before it', () => {
  const tabs = projectsOf('abc')
  const onFrom = (id: string | undefined, steps: 1 | -1) => tabOn(tabs, id, steps)?.id
  expect([onFrom('c', 1), onFrom('a', -1), onFrom(undefined, -1), onFrom('b', 1)]).toEqual([
    'a',
    'c',
    'a',
    'c',
  ])
  expect(tabOn([], undefined, 1)).toBeUndefined()
  // Nothing stands before a, so closing it leads to b, the first of those left.
  expect(['a', 'b', 'c'].map(id => tabAfterClosing(tabs, id)?.id)).toEqual(['b', 'a', 'b'])
  expect(tabAfterClosing(projectsOf('a'), 'a')).toBeUndefined()
})

// For "ab" the hue is 97 after the first letter, then 97 * 31 + 98 = 3105, and 3105 % 360 = 225.
test.each([
  ['ab', 225],
  ['Marketing', 150],
  ['', 0],
])('the project "%s" has the hue %d', (name, hue) => {
  expect(projectColor(name)).toBe(`hsl(${hue} 45% 48%)`)
})
