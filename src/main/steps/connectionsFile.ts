/** The project's list of connected services, which agents' runtimes read. */
import { realpathSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { isRecord, isText } from '../../shared/basics/shapes'

/** Whether a path is the project's own list, by whatever links it leads there. */
export const isConnectionsFile = (projectFolder: string, path: unknown): boolean => {
  if (!isText(path) || basename(path) !== '.mcp.json') return false
  try {
    return realpathSync(dirname(resolve(projectFolder, path))) === realpathSync(projectFolder)
  } catch {
    return false // There is no such folder.
  }
}

/** What an entry may hold. Anything else may name a program that starts here. */
const ONLINE_KEYS = new Set(['type', 'url', 'headers'])

/** Whether such a list names only services on the web, and none that starts a program on this computer. */
export const isRemoteOnlyConnections = (text: string): boolean => {
  const list = parsed(text)
  const servers = isRecord(list) ? list.mcpServers : undefined
  return isRecord(servers) && Object.values(servers).every(isOnline)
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

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
