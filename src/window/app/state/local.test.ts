/*
 * Checks how preferences are stored, read and moved to their new prefix, also where the storage is
 * full or refuses access. Each test gets a fresh map dressed up as `localStorage`, so it can fill
 * the map directly and look there for what the functions left behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { moveLegacyKeys, recall, remember, storageKey } from './local'

/** The browser's storage, as far as it is used here. */
const storageOf = (entries: Map<string, string>) => ({
  get length() {
    return entries.size
  },
  // Keys come in the order of insertion, and an index past the end gives null, as in a browser.
  key: (index: number) => [...entries.keys()][index] ?? null,
  getItem: (key: string) => entries.get(key) ?? null,
  setItem: (key: string, value: string) => void entries.set(key, value),
  removeItem: (key: string) => void entries.delete(key),
})

let entries: Map<string, string>

beforeEach(() => {
  entries = new Map()
  vi.stubGlobal('localStorage', storageOf(entries))
})

afterEach(() => {
  vi.unstubAllGlobals()
})

test('a text is remembered under its key until it is removed', () => {
  const key = storageKey('lastProject')
  remember(key, 'p')
  expect([key, recall(key)]).toEqual(['halvo:lastProject', 'p'])
  remember(key, null)
  expect([recall(key), entries.size]).toEqual([null, 0])
})

test('what lies under the former id moves, unless there is something newer', () => {
  const before = {
    'brennick:tabOrder': 'old',
    'brennick:views': 'old',
    'halvo:views': 'new',
    'brennick:': 'empty name',
    'brennick-other': 'not ours',
    'docs-layout': 'no prefix',
  }
  for (const [key, value] of Object.entries(before)) entries.set(key, value)
  // `brennick:views` finds `halvo:views` taken, so its value is dropped and its key removed all
  // the same. `brennick-other` lacks the colon that ends the prefix, so it stays.
  moveLegacyKeys()
  expect(Object.fromEntries(entries)).toEqual({
    'halvo:tabOrder': 'old',
    'halvo:views': 'new',
    'halvo:': 'empty name',
    'brennick-other': 'not ours',
    'docs-layout': 'no prefix',
  })
})

test('a full storage keeps what could not be moved', () => {
  entries.set('brennick:views', 'old')
  vi.stubGlobal('localStorage', {
    ...storageOf(entries),
    length: 1,
    // This throws before the old entry is removed, which is why nothing is lost.
    setItem: () => {
      throw new Error('The quota has been exceeded.')
    },
  })
  moveLegacyKeys()
  expect([...entries]).toEqual([['brennick:views', 'old']])
})

test('a storage that is not to be had is quietly done without', () => {
  const denied = new Proxy(
    {},
    {
      // Reading any property throws, so the functions fail before they can call a method.
      get: () => {
        throw new Error('Access is denied.')
      },
    },
  )
  vi.stubGlobal('localStorage', denied)
  remember('halvo:views', 'x')
  remember('halvo:views', null)
  moveLegacyKeys()
  expect(recall('halvo:views')).toBeNull()
})
