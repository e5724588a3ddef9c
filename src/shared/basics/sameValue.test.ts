/*
 * Checks equality as JSON in both directions.
 */
import { expect, test } from 'vitest'
import { sameValue } from './sameValue'

// In the third row each side holds one key, so equal counts alone don't settle it.
test.each([
  [{ a: 1, b: [{ c: undefined }] }, { b: [{}], a: 1 }, true],
  [{ a: null }, {}, false],
  [{ a: 1, b: undefined }, { a: undefined, b: 1 }, false],
  [[1, 2], [2, 1], false],
  [{}, [], false],
  [NaN, NaN, false],
])('%j and %j', (a, b, same) => expect([sameValue(a, b), sameValue(b, a)]).toEqual([same, same]))
