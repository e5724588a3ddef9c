import { expect, test } from 'vitest'
import { diskForStep } from './disk'
import { staysInside } from './places'

/** What there is, and where it really is. */
const FILES = new Map([
  ['/', '/'],
  ['/home', '/home'],
  ['/home/ann', '/home/ann'],
  ['/home/ann/work', '/disk/shop'],
  ['/home/ann/work/src', '/disk/shop/src'],
  ['/home/ann/work/in', '/disk/shop/src'],
  ['/home/ann/work/out', '/home/ann/private'],
])

test.each([
  ['a.txt', true],
  ['src/new/a.txt', true],
  ['in/a.txt', true],
  ['out', false],
  ['out/new/a.txt', false],
  ['/disk/shop/a.txt', false],
])('a working folder may itself be reached by a link: %s', (path, isInside) => {
  const disk = { ...diskForStep(), realPath: (file: string) => FILES.get(file) }
  const ground = { folder: '/home/ann/work', home: '/home/ann', roots: ['/home/ann/work'], disk }
  expect(staysInside(path, ground)).toBe(isInside)
})

test('a step can’t keep the disk busy', () => {
  const disk = diskForStep()
  const ground = { folder: '/work', home: '/home/ann', roots: ['/work'], disk }
  for (let count = 0; count < 5000; count++) staysInside(`${count}/a`, ground)
  expect(disk.isSpent()).toBe(true)
})
