/** The tools that a business is connected to, under the names that its owner knows them by. */
import { isRecord } from '../basics/shapes'
import { capitalized, singleSpaced } from '../basics/words'
import type { ProjectTool } from '../channels/agents'

/** By a connection's key. The order decides for a key that only begins with one of these. */
const KNOWN: ReadonlyMap<string, string> = new Map([
  ['supabase', 'Supabase'],
  ['github', 'GitHub'],
  ['gmail', 'Gmail'],
  ['google', 'Google'],
  ['gdrive', 'Google Drive'],
  ['google-drive', 'Google Drive'],
  ['google-calendar', 'Google Calendar'],
  ['calendar', 'Calendar'],
  ['notion', 'Notion'],
  ['slack', 'Slack'],
  ['stripe', 'Stripe'],
  ['airtable', 'Airtable'],
  ['hubspot', 'HubSpot'],
  ['quickbooks', 'QuickBooks'],
  ['linear', 'Linear'],
  ['postgres', 'Postgres database'],
  ['sheets', 'Google Sheets'],
  ['shopify', 'Shopify'],
])

export const friendlyToolName = (key: string): string => {
  const lower = key.trim().toLowerCase()
  const begun = [...KNOWN].find(([known]) => lower.startsWith(`${known}-`) || lower.startsWith(`${known}_`))
  const words = singleSpaced(key.replaceAll(/[-_.]+/g, ' '))
  return KNOWN.get(lower) ?? begun?.[1] ?? (capitalized(words) || 'A tool')
}

/** The tools that the text of a list of connections names, in its order. */
export const toolsFromMcpJson = (text: string): readonly ProjectTool[] => {
  try {
    const list: unknown = JSON.parse(text)
    const servers = isRecord(list) && isRecord(list.mcpServers) ? list.mcpServers : {}
    return Object.keys(servers).map(id => ({ id, name: friendlyToolName(id) }))
  } catch {
    return [] // Agents can't use a list that isn't JSON either.
  }
}

/** Whether the owner meant this tool by what they wrote. */
export const namesTool = (written: string, tool: ProjectTool): boolean => {
  const [words = '', id = '', name = ''] = [written, tool.id, tool.name].map(text =>
    text.trim().toLowerCase(),
  )
  return words !== '' && ((id !== '' && words.includes(id)) || words.includes(name) || name.includes(words))
}
