/*
 * Pins down how `mix` and `alpha` read short, long and unreadable hex colours, and how they round.
 */
import { expect, it } from 'vitest'
import { alpha, mix } from './colors'

// "red" doesn't begin with a hex digit, so it counts as black: 255 * 0.5 = 127.5 rounds to 128,
// which is 80.
it.each([
  ['#ffffff', '#000000', 0.5, '#808080'],
  ['#e0a640', '#17191e', 0.3, '#534328'],
  ['#ABC', 'abcd', 0.7, '#aabbcc'],
  ['#ffffff', '', 1, '#ffffff'],
  ['#ffffff', 'red', 0.5, '#808080'],
  ['#11223344', '#11223399', 0.2, '#112233'],
])('mixes %s and %s at %d to %s', (first, second, share, mixed) => {
  expect(mix(first, second, share)).toBe(mixed)
})

it.each([
  ['#3b7be0', 0.3, '#3b7be04d'],
  ['#abc', 0.5, '#aabbcc80'],
  ['#abc', 0, '#aabbcc00'],
  ['#abc', 1, '#aabbccff'],
])('gives %s an opacity of %d: %s', (color, opacity, result) => {
  expect(alpha(color, opacity)).toBe(result)
})
