/** What was typed and not saved yet, kept in local storage key by key, so that even a reload loses nothing. */
import { useState } from 'react'
import { isText } from '../../../shared/basics/shapes'
import type { IdRecord } from '../../app/state/idRecord'
import { withEntry, withoutEntry } from '../../app/state/idRecord'
import { recallJson, remember, storageKey } from '../../app/state/local'
import { readMap } from '../../app/state/storedMap'
import { windowMap } from '../../app/state/windowMap'

const DRAFTS = storageKey('briefDrafts')

export const readDrafts = (): IdRecord<string> => readMap(recallJson(DRAFTS), isText)

/** Stores a text under a key; without a text the key goes. */
export const writeDraft = (key: string, text: string | undefined): void => {
  const drafts = readDrafts()
  if (drafts[key] === text) return
  remember(
    DRAFTS,
    JSON.stringify(text === undefined ? withoutEntry(drafts, key) : withEntry(drafts, key, text)),
  )
}

/** What was typed last: its field may show in two places, as in a card's dialog and on the page below. */
const typed = windowMap<{ readonly draft: string | undefined } | undefined>(undefined)

/** One draft, as it was stored when its field first showed, and what changes it on screen and in storage. */
export const useBriefDraft = (
  key: string,
): readonly [draft: string | undefined, set: (text: string | undefined) => void] => {
  const latest = typed.useValue(key)
  const [shown, setShown] = useState(() => ({ key, latest, draft: readDrafts()[key] }))
  if (shown.key !== key) setShown({ key, latest, draft: readDrafts()[key] })
  // Not what is stored by now: where nothing can be, the person writes all the same.
  else if (shown.latest !== latest) setShown({ key, latest, draft: latest?.draft })
  return [
    shown.draft,
    draft => {
      writeDraft(key, draft)
      typed.change(key, () => ({ draft }))
    },
  ]
}

/** Forgets all that was typed about something that is gone: its own key, and those that go on after a colon. */
export const dropDrafts = (key: string): void => {
  for (const stored of Object.keys(readDrafts())) {
    if (stored === key || stored.startsWith(`${key}:`)) writeDraft(stored, undefined)
  }
}
