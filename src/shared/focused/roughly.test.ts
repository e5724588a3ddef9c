/*
 * Checks the wording of rough figures, mostly close to where it changes.
 */
import { expect, test } from 'vitest'
import { roughDollars, roughTime } from './roughly'

test('figures are rounded to what a person would say', () => {
  expect([0.99, 1234.5].map(roughDollars)).toEqual(['under $1', 'about $1,235'])
  // 600 minutes is 1.25 working days, so one; 1200 is 2.5, rounded up to 3.
  expect([0, 19, 44, 89, 90, 599, 600, 1200].map(roughTime)).toEqual([
    'not sure yet',
    'a few minutes',
    'about half an hour',
    'about an hour',
    'about 2 hours',
    'about 10 hours',
    'about a day',
    'about 3 days',
  ])
})
