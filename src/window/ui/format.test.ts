/*
 * Checks the wording helpers with tables of inputs and expected texts, mostly at the edges where
 * rounding or a change of unit decides. The home folder is state kept by the module, so each path
 * case sets it before it shortens anything.
 */
import { expect, it } from 'vitest'
import { duration, errorText, formatTokens, showHomeAs, tildify, timeAgo } from './format'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

it.each([
  [
    new Error("Error invoking remote method 'x:y': Error: Switch to Advanced view to change this."),
    'Switch to Advanced view to change this.',
  ],
  [new Error("Error invoking remote method 'x:y': No such card."), 'No such card.'],
  [new Error('Error: as it stands'), 'Error: as it stands'],
  ['a plain text', 'a plain text'],
  [undefined, 'undefined'],
])('reads %s as "%s"', (error, text) => {
  expect(errorText(error)).toBe(text)
})

// `/home/anabel` begins with `/home/ana` too, but the next character is no separator, so it stays
// whole.
it.each([
  ['/home/ana', '/home/ana/code/site', '~/code/site'],
  ['/Users/ana', '/Users/ana', '~'],
  ['C:\\Users\\ana', 'C:\\Users\\ana\\site', '~\\site'],
  ['/home/ana', '/home/anabel/site', '/home/anabel/site'],
  ['/home/ana', '/srv/home/ana', '/srv/home/ana'],
])('from the home %s, shortens %s to %s', (home, path, short) => {
  showHomeAs(home)
  expect(tildify(path)).toBe(short)
})

// Rounding comes before the unit is written: 1450 is 14.5 hundreds, rounds to 15, and reads 1.5k.
it.each([
  [999, '999'],
  [1000, '1.0k'],
  [12_345, '12.3k'],
  [1450, '1.5k'],
  [100_000, '100k'],
  [123_456, '123k'],
  [1_000_000, '1M'],
  [1_250_000, '1.3M'],
  [1_450_000, '1.5M'],
])('writes %d tokens as %s', (count, text) => {
  expect(formatTokens(count)).toBe(text)
})

it.each([
  [59.4 * SECOND, 'just now'],
  [59.6 * SECOND, '1m ago'],
  [61 * MINUTE, '1h ago'],
  [23.9 * HOUR, '23h ago'],
  [49 * HOUR, '2d ago'],
])('%d ms ago was %s', (age, text) => {
  // A fixed present keeps the ages exact, whatever the clock says.
  const now = Date.UTC(2030, 0, 1)
  expect(timeAgo(now - age, now)).toBe(text)
})

it('has no time for what never happened', () => {
  expect([timeAgo(undefined), timeAgo(0)]).toEqual(['never', 'never'])
})

// Seconds are rounded before they are split, so 59.6 s gives `1m 0s` and never `60s`.
it.each([
  [59.4 * SECOND, '59s'],
  [59.6 * SECOND, '1m 0s'],
  [3725 * SECOND, '1h 2m'],
])('%d ms take %s', (milliseconds, text) => {
  expect(duration(milliseconds)).toBe(text)
})
