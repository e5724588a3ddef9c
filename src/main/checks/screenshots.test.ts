/*
 * Checks which saved pictures screenshotContent picks, in what order, and how its text accounts
 * for those it leaves out. Each test fills a temporary folder with files of chosen ages and sizes
 * and compares the answer.
 */
import { symlink, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { screenshotContent, type ScreenshotChoice } from './screenshots'

const MIB = 1024 * 1024

type Saved = Readonly<Record<string, readonly [secondsAgo: number, bytes?: number]>>

const folderWith = async (saved: Saved): Promise<string> => {
  const { folder, write } = await temporaryProject({ files: {}, git: false })
  for (const [path, [secondsAgo, bytes]] of Object.entries(saved)) {
    // Without a size a file holds its own path, so a test can tell by the data which picture came
    // back.
    await write({ [path]: bytes ? new Uint8Array(bytes) : path })
    // Times are in seconds and count back from a fixed moment, so the ages don't depend on how
    // long the writing takes.
    await utimes(join(folder, path), 1000, 1000 - secondsAgo)
  }
  return folder
}

const said = async (folder: string, choice: ScreenshotChoice = {}): Promise<string | undefined> =>
  (await screenshotContent(folder, choice, 'shots')).find(item => item.type === 'text')?.text

test('shows the latest run, newest first', async () => {
  // The latest run reaches 60 seconds back from the newest picture: a.png is just within it,
  // old.png a second too old.
  const folder = await folderWith({ 'a.png': [60], 'cart/b.JPG': [0], 'old.png': [61], 'notes.txt': [0] })
  expect(await screenshotContent(folder, {}, 'shots')).toEqual([
    { type: 'text', text: '2 screenshots from shots, newest first: cart/b.JPG, a.png.' },
    { type: 'image', data: btoa('cart/b.JPG'), mimeType: 'image/jpeg' },
    { type: 'image', data: btoa('a.png'), mimeType: 'image/png' },
  ])
})

test.each<[ScreenshotChoice, string]>([
  [{ match: ' DARK  cart' }, '1 screenshot from shots, newest first: Cart/dark.png.'],
  [{ match: 'menu' }, 'No screenshots matching “menu” in shots.'],
  [{ match: 'big' }, 'The matching screenshots are too big to show (big.png); Read one directly.'],
  [
    { limit: 0 },
    '1 screenshot from shots, newest first: a.gif. 1 more match; narrow `match` or raise `limit`. Too big to show: big.png.',
  ],
])('%j', async (choice, text) => {
  // Cart/dark.png is far older than the rest, so only a `match` brings it up. A limit of 0 still
  // shows one picture.
  const saved: Saved = { 'big.png': [0, 4 * MIB], 'dark.webp': [1], 'a.gif': [1], 'Cart/dark.png': [500] }
  expect(await said(await folderWith(saved), choice)).toBe(text)
})

test('an answer has at most 8 pictures and 12 MiB', async () => {
  // The first five pictures get the given size, the other four a single byte. At 3 MiB each, the
  // first four fill the 12 MiB exactly, so not even a one-byte picture fits after them.
  const many = (bytes: number): Saved =>
    Object.fromEntries(Array.from({ length: 9 }, (_, at) => [`${at}.png`, [at, at < 5 ? bytes : 1]]))
  expect(await said(await folderWith(many(1)), { limit: 50 })).toMatch(/^8 screenshots .* 1 more match/)
  expect(await said(await folderWith(many(3 * MIB)), { limit: 8 })).toMatch(
    /^4 screenshots .* show: 4.png, 5/,
  )
})

test('links lead nowhere, like a folder that is missing', async () => {
  const [outside, folder] = [await folderWith({ 'private.png': [0] }), await folderWith({})]
  await symlink(outside, join(folder, 'linked'))
  await symlink(join(outside, 'private.png'), join(folder, 'linked.png'))
  // The folder itself holds nothing but links, `linked` is one, and `missing` doesn't exist: all
  // three give the same answer.
  for (const dir of ['.', 'linked', 'missing'])
    expect(await said(join(folder, dir))).toBe('No screenshots in shots.')
})
