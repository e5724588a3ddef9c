import { expect, test } from 'vitest'
import { stamped } from './versions'

test('two computers give what they make of a version a time each, also when its own lies ahead', () => {
  // Always the same: of a few thousand such times, the two versions would get the same one.
  const ahead = { title: 'Menu', updatedAt: Date.UTC(2100, 0) }
  const [hers, his] = ['Lunch', 'Dinner'].map(title => stamped(ahead, { ...ahead, title }).updatedAt)
  expect(hers).toBeGreaterThan(ahead.updatedAt)
  expect(his).toBeGreaterThan(ahead.updatedAt)
  expect(hers).not.toBe(his)
  expect(stamped(ahead, { ...ahead, title: 'Lunch' }).updatedAt).toBe(hers)
})
