/** The tools agents use, by the names the runtime gives them. */

/** An agent's own list of what it has to do. The runtime used to have one tool for it. */
export const TODO_TOOLS: readonly string[] = ['TaskCreate', 'TaskGet', 'TaskList', 'TaskUpdate', 'TodoWrite']

/** What every agent may use without asking. */
export const SAFE_TOOLS: readonly string[] = [
  'Read',
  'Glob',
  'Grep',
  'WebSearch',
  ...TODO_TOOLS,
  'mcp__browser__browser_back',
  'mcp__browser__browser_read_page',
  'mcp__browser__browser_screenshot',
]

/** What writes files. */
export const WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])

/** The app's own tool that runs a project's checks. */
export const RUN_CHECKS = 'mcp__workspace__run_checks'

/** What keeps an agent going and says nothing to people. */
export const HIDDEN_TOOL = new RegExp(`^(?:mcp__office__|(?:ToolSearch|${TODO_TOOLS.join('|')})$)`)

/** A tool server's tool, taken apart; nothing for the runtime's own tools. */
export const serverTool = (
  name: string,
): { readonly server: string; readonly action: string } | undefined => {
  const end = name.indexOf('__', PREFIX.length + 1)
  if (!name.startsWith(PREFIX) || end < 0) return undefined
  return { server: name.slice(PREFIX.length, end), action: name.slice(end + 2) }
}

const PREFIX = 'mcp__'

/** A tool's name without its server. */
export const shortTool = (name: string): string => serverTool(name)?.action ?? name
