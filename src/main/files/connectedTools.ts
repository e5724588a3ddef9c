import type { ProjectTool } from '../../shared/channels/agents'
import { toolsFromMcpJson } from '../../shared/focused/connectedTools'
import { textInFolder } from './inFolder'

const LARGEST_LIST = 1_000_000

/** The tools in a project's list of connections; none when that can't be read. */
export const connectedTools = (folder: string): readonly ProjectTool[] =>
  toolsFromMcpJson(textInFolder(folder, '.mcp.json', LARGEST_LIST) ?? '')
