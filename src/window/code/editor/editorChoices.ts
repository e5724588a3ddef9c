/** How the person likes texts and their changes to look, for every editor and review. */
import { recall, remember, storageKey } from '../../app/state/local'
import { windowMap } from '../../app/state/windowMap'

const WRAP_KEY = storageKey('editorWrap')
/** The review reads the same choice, and has another default. */
const SPLIT_KEY = storageKey('diffSplit')
const REVIEW_WRAP_KEY = storageKey('diffWrap')

const choices = windowMap<boolean | undefined>(undefined, {
  read: key => {
    const stored = recall(key)
    return stored === null ? null : stored === '1'
  },
  write: (key, on) => remember(key, on ? '1' : '0'),
})

const useChoice = (key: string, usual: boolean): readonly [on: boolean, choose: (on: boolean) => void] => [
  choices.useValue(key) ?? usual,
  next => choices.change(key, () => next),
]

export const useWrap = () => useChoice(WRAP_KEY, true)
export const useSplit = () => useChoice(SPLIT_KEY, true)
export const useReviewWrap = () => useChoice(REVIEW_WRAP_KEY, false)
export const useReviewSplit = () => useChoice(SPLIT_KEY, false)
