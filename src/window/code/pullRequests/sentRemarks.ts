/** What of each pull request an agent has been sent, by its address: nobody pays for the same remark twice. */
import { isTextList } from '../../../shared/basics/shapes'
import { withoutEntry } from '../../app/state/idRecord'
import { recallJson, remember, storageKey } from '../../app/state/local'
import { readMap } from '../../app/state/storedMap'
import { windowMap } from '../../app/state/windowMap'

const KEY = storageKey('pr-sent')
/** How many pull requests are remembered. */
const MOST = 100

export const sentRemarks = windowMap<readonly string[]>([], {
  read: url => readMap(recallJson(KEY), isTextList)[url] ?? null,
  write: (url, ids) => {
    const others = Object.entries(withoutEntry(readMap(recallJson(KEY), isTextList), url))
    remember(KEY, JSON.stringify(Object.fromEntries([...others, [url, ids]].slice(-MOST))))
  },
})
