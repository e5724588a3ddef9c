import { expect, test } from 'vitest'
import { madeUpFiles, sceneIn } from '../../../../test/kit/stepScene'
import { staysInside } from './places'

const FILES = madeUpFiles(['/disk/shop/src/a.ts', '/home/ann/private/a.txt'], {
  '/home/ann/code': '/disk/shop',
  '/disk/shop/in': '/disk/shop/src',
  '/disk/shop/out': '/home/ann/private',
  '/disk/shop/all': '/',
})

test.each([
  ['a.txt', true],
  ['src/new/a.txt', true],
  ['in/a.txt', true],
  ['out', false],
  ['out/new/a.txt', false],
  ['all/disk/shop/a.txt', true],
  ['all/disk/shop/out/a.txt', false],
  ['/disk/shop/a.txt', false],
])('a working folder may itself be reached by a link: %s', (path, isInside) => {
  expect(staysInside(path, sceneIn(['/home/ann/code'], FILES))).toBe(isInside)
})
