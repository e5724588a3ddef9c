/** How the person likes texts and their changes to look, for every editor and review. */
import { useSyncExternalStore } from 'react'
import { recall, remember, storageKey } from '../../app/state/local'

const WRAP_KEY = storageKey('editorWrap')
/** The review reads the same choice, and has another default. */
const SPLIT_KEY = storageKey('diffSplit')
const REVIEW_WRAP_KEY = storageKey('diffWrap')

const watchers = new Set<() => void>()
/** Where the storage can't be had, a choice lasts as long as the window. */
const chosen = new Map<string, boolean>()

const useChoice = (key: string, usual: boolean): readonly [on: boolean, choose: (on: boolean) => void] => {
  const on = useSyncExternalStore(watch, () => {
    const known = chosen.get(key) ?? recall(key)
    return typeof known === 'boolean' ? known : usual ? known !== '0' : known === '1'
  })
  const choose = (next: boolean): void => {
    chosen.set(key, next)
    remember(key, next ? '1' : '0')
    for (const tell of watchers) tell()
  }
  return [on, choose]
}

const watch = (tell: () => void): (() => void) => {
  watchers.add(tell)
  return () => void watchers.delete(tell)
}

export const useWrap = () => useChoice(WRAP_KEY, true)
export const useSplit = () => useChoice(SPLIT_KEY, true)
export const useReviewWrap = () => useChoice(REVIEW_WRAP_KEY, false)
export const useReviewSplit = () => useChoice(SPLIT_KEY, false)
