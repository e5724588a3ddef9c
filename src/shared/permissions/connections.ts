/** The project's list of connected services, which agents' runtimes read. */
import { parsedJson } from '../basics/parsedJson'
import { isRecord, isText } from '../basics/shapes'

/** What an entry may hold. Anything else may name a program that starts here. */
const ONLINE_KEYS = new Set(['type', 'url', 'headers'])

/** The hosts that such a list connects agents to; nothing when any entry is more than a service on the web. */
export const onlineHosts = (text: unknown): readonly string[] | undefined => {
  const list = isText(text) ? parsedJson(text) : undefined
  const servers = isRecord(list) ? list.mcpServers : undefined
  if (!isRecord(servers) || !Object.values(servers).every(isOnline)) return undefined
  return Object.values(servers).flatMap(entry =>
    isRecord(entry) && isText(entry.url) && URL.canParse(entry.url) ? new URL(entry.url).hostname : [],
  )
}

const isOnline = (entry: unknown) => {
  if (!isRecord(entry) || !Object.keys(entry).every(key => ONLINE_KEYS.has(key))) return false
  const { type, url, headers = {} } = entry
  return (
    (type === 'http' || type === 'sse') &&
    isText(url) &&
    url.startsWith('https://') &&
    isRecord(headers) &&
    Object.values(headers).every(isText) &&
    // The value of a variable, such as the person's own key, would be sent there.
    !JSON.stringify(entry).includes('${')
  )
}
