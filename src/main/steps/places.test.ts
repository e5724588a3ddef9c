/*
 * Checks staysInside against a made-up map of links, then against a step's disk until that is
 * spent.
 */
import { expect, test } from 'vitest'
import { diskForStep } from './disk'
import { staysInside } from './places'

/** What there is, and where it really is. */
const FILES = new Map([
  ['/', '/'],
  ['/home', '/home'],
  ['/home/ann', '/home/ann'],
  ['/home/ann/code', '/disk/shop'],
  ['/home/ann/code/src', '/disk/shop/src'],
  ['/home/ann/code/in', '/disk/shop/src'],
  ['/home/ann/code/out', '/home/ann/private'],
])

// The path must be inside both as written and as followed: in/a.txt leads to /disk/shop/src/a.txt,
// below the root's real /disk/shop, while /disk/shop/a.txt already fails as written.
test.each([
  ['a.txt', true],
  ['src/new/a.txt', true],
  ['in/a.txt', true],
  ['out', false],
  ['out/new/a.txt', false],
  ['/disk/shop/a.txt', false],
])('a working folder may itself be reached by a link: %s', (path, isInside) => {
  // A path missing from the map gives undefined, where followLinks stops and appends the rest.
  const disk = { ...diskForStep(), realPath: (file: string) => FILES.get(file) }
  const ground = { folder: '/home/ann/code', home: '/home/ann', roots: ['/home/ann/code'], disk }
  expect(staysInside(path, ground)).toBe(isInside)
})

test('a step can’t keep the disk busy', () => {
  const disk = diskForStep()
  const ground = { folder: '/code', home: '/home/ann', roots: ['/code'], disk }
  for (let count = 0; count < 5000; count++) staysInside(`${count}/a`, ground)
  expect(disk.isSpent()).toBe(true)
})
