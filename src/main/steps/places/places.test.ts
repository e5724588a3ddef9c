/*
 * Follows paths through links and checks where they end: staysInside is asked about a made-up
 * disk, then followLinks about real links in a temporary folder, which must exist before the scene
 * looks them up.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { atEnd } from '../../../../test/kit/cleanup'
import { madeUpFiles, sceneIn } from '../../../../test/kit/stepScene'
import { staysInside } from './places'

const FILES = madeUpFiles(['/disk/shop/src/a.ts', '/home/ann/private/a.txt'], {
  '/home/ann/code': '/disk/shop',
  '/disk/shop/in': '/disk/shop/src',
  '/disk/shop/out': '/home/ann/private',
  '/disk/shop/all': '/',
})

// A path must be inside both as written and where it leads: all/disk/shop/a.txt goes by way of the
// root and comes back to the shop, while /disk/shop/a.txt fails as written, since the working
// folder is /home/ann/code.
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

test('a link leads to its place also when a write would only make the file there', () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'halvo-')))
  atEnd(() => rmSync(home, { recursive: true }))
  for (const folder of ['shop/docs', 'Documents']) mkdirSync(join(home, folder), { recursive: true })
  const links = {
    'notes.txt': '../../.bashrc',
    start: '../../.config/autostart',
    folder: '../../Documents',
    turns: 'folder/../.zshenv',
    chain: 'notes.txt',
    round: 'round',
  }
  for (const [name, to] of Object.entries(links)) symlinkSync(to, join(home, 'shop/docs', name))
  const { disk } = sceneIn([join(home, 'shop')])
  const end = (name: string) => disk.followLinks(join(home, 'shop/docs', name)).slice(home.length)
  expect(['notes.txt', 'start/a.desktop', 'turns', 'chain', 'round', 'new.txt'].map(end)).toEqual([
    '/.bashrc',
    '/.config/autostart/a.desktop',
    '/.zshenv',
    '/.bashrc',
    '/shop/docs/round',
    '/shop/docs/new.txt',
  ])
  expect(disk.exists(join(home, 'shop/docs/notes.txt'))).toBe(false)
})
