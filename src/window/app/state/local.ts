/**
 * What the window remembers by itself, in the browser's local storage. These are preferences: where the
 * storage is full or not to be had, every one of them has a default, so nobody is told.
 */
import { LEGACY_PRODUCT_ID, PRODUCT_ID } from '../../../shared/app/brand'

/** The full key of a preference. */
export const storageKey = (name: string): string => `${PRODUCT_ID}:${name}`

/** Stores a text under its full key; null removes it. */
export const remember = (key: string, value: string | null): void => {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
  } catch {
    // The preference lasts until the window closes.
  }
}

/** The text under a full key, null when there is none. */
export const recall = (key: string): string | null => {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** What is stored as JSON under a full key; nothing when there is none or it can't be read. */
export const recallJson = (key: string): unknown => {
  try {
    return JSON.parse(recall(key) ?? '')
  } catch {
    return undefined
  }
}

/** Moves what an earlier version kept under the product's former id. A newer entry wins. */
export const moveLegacyKeys = (): void => {
  const legacyPrefix = `${LEGACY_PRODUCT_ID}:`
  if (legacyPrefix === storageKey('')) return
  try {
    const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index))
    for (const old of keys) {
      if (!old?.startsWith(legacyPrefix)) continue
      const key = storageKey(old.slice(legacyPrefix.length))
      const value = localStorage.getItem(old)
      if (value !== null && localStorage.getItem(key) === null) localStorage.setItem(key, value)
      localStorage.removeItem(old)
    }
  } catch {
    // What wasn't moved stays where it is until the next start.
  }
}
