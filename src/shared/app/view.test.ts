/*
 * Pins down what differs between the two views: which one the settings resolve to, what each
 * shows, how a term changes, and how the search in settings matches.
 */
import { expect, test } from 'vitest'
import { settingMatches, shows, showsPane, showsProjectSetting, showsSetting, term, viewOf } from './view'

// 'expert' is text but names neither view, so it falls back to the default just as missing
// settings do.
test.each([
  [undefined, 'simple'],
  [{}, 'simple'],
  [{ view: { mode: 'expert' } }, 'simple'],
  [{ view: { mode: 'developer' } }, 'developer'],
])('settings %j are in the view %s', (settings, view) => {
  expect(viewOf(settings)).toBe(view)
})

// Each row carries the rule itself, so one body covers four functions; the last column is the
// answer for 'simple' alone, as 'developer' must always get true.
test.each([
  ['a feature of developers', shows, 'terminal', false],
  ['an unsafe action', shows, 'forceMerge', false],
  ['any other feature', shows, 'board', true],
  ['a plain section of the settings', showsSetting, 'connection', true],
  ['any other section', showsSetting, 'keyboard', false],
  ["a section of a project's settings", showsProjectSetting, 'budget', false],
  ['a pane with a feature', showsPane, 'changes', false],
  ['a pane without one', showsPane, 'browser', false],
])('the Advanced view shows everything, the Focused view less: %s', (_what, rule, name, focused) => {
  expect(rule('developer', name)).toBe(true)
  expect(rule('simple', name)).toBe(focused)
})

test('a term follows the view', () => {
  expect([term('simple', 'review'), term('developer', 'review')]).toEqual(['Working', 'Review'])
})

// 'ap' stands inside "Cap" but begins no word, so it finds nothing. ' – ' splits into no words at
// all, and `every` on an empty list is true.
test.each([
  ['Daily cap (USD)', 'dai', true],
  ['Daily cap (USD)', 'usd', true],
  ['Daily cap (USD)', 'cap daily', true],
  ['Daily cap (USD)', 'ap', false],
  ["There's no reviewer on the team yet.", 'there’s', true],
  ['Überstunden', 'ÜBER', true],
  ['Anything', ' – ', true],
])('the setting %j is found by %j: %s', (text, query, found) => {
  expect(settingMatches(text, query)).toBe(found)
})
