/** Words a tool call for people, in two tenses: "Checking the board…" and "Checked the board". */
import { capitalized } from '../../../shared/basics/words'
import type { View } from '../../../shared/app/view'
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { ToolMessage } from '../../../shared/chat/chat'
import { ASK_USER_TOOL } from '../../../shared/chat/askUser'
import { shortTool, TODO_TOOLS } from '../../../shared/permissions/tools'
import { webAddress } from '../../../shared/permissions/webHosts'
import { commandLabel } from './commandLabels'
import { base, pair, quote } from './stepWords'
import type { StepLabel } from './stepWords'

/**
 * Passed on, so that whoever words steps can take the type and the command wording from here too.
 */
export type { StepLabel }
export { commandLabel }

/** The call as a chat message holds it. */
type ToolCall = Pick<ToolMessage, 'name' | 'summary'> & Partial<Pick<ToolMessage, 'input' | 'output'>>

/** The app's own tools. */
const APP_TOOLS: ReadonlyMap<string, readonly [active: string, done: string]> = new Map([
  ['board_list', ['Checking the board', 'Checked the board']],
  ['board_add_card', ['Adding a card', 'Added a card']],
  ['board_update_card', ['Updating a card', 'Updated a card']],
  ['list_tasks', ['Reading task status', 'Read task status']],
  ['task_status', ['Reading task status', 'Read task status']],
  ['propose_task', ['Proposing a task', 'Proposed a task']],
  ['message_task', ['Messaging a task', 'Messaged a task']],
  ['show_card', ['Showing a card', 'Showed a card']],
  ['list_team', ['Checking the team', 'Checked the team']],
  ['notes_list', ['Searching notes', 'Searched notes']],
  ['notes_read', ['Reading a note', 'Read a note']],
  ['notes_write', ['Writing a note', 'Wrote a note']],
  ['doc_list', ['Looking through documents', 'Looked through documents']],
  ['doc_read', ['Reading a document', 'Read a document']],
  ['doc_create', ['Writing a document', 'Wrote a document']],
  ['doc_update', ['Updating a document', 'Updated a document']],
  ['wait_for', ['Waiting on a card', 'Waited on a card']],
  ['ask_user', ['Asking you', 'Asked you']],
  ['report_to_lead', ['Reporting to the lead', 'Reported to the lead']],
])

/** The kinds of step that other runtimes report in place of a tool's name. */
const STEP_KINDS: ReadonlySet<string> = new Set([
  'read',
  'edit',
  'delete',
  'move',
  'search',
  'fetch',
  'think',
  'other',
  'tool',
])

/**
 * Tries the tools with wording of their own first, then the app's tools, then the kind of step.
 * The last always gives a label, so there is no undefined result to handle. The data folder and
 * the view matter only to calls that run a command.
 */
export const stepLabel = (call: ToolCall, appData?: string, view: View = 'developer'): StepLabel => {
  // A tool named in the title wins over the call's name, which may be as vague as “other”: with
  // the title “workspace: notes_read” the tool is notes_read.
  const tool = titledTool(call) ?? shortTool(call.name)
  // The second lookup is for a title that is the bare tool name, such as “ list_team ” with blanks
  // around it.
  const own = APP_TOOLS.get(tool) ?? APP_TOOLS.get(call.summary.trim())
  return knownTool(tool, call, appData, view) ?? (own && pair(...own)) ?? stepKind(tool, call, appData, view)
}

/** Other programs name a tool of the app's servers in the title. The model may write one, so a command goes first. */
const titledTool = ({ input, summary }: ToolCall): string | undefined =>
  field(input, 'command') === undefined ? OWN_SERVERS.exec(summary.trim())?.[1] : undefined

/**
 * The whole title has to be the name, so a sentence that mentions a server doesn't match. The
 * double underscore is tried before the single one; otherwise mcp__browser__browser_navigate would
 * give a name with an underscore in front.
 */
const OWN_SERVERS = /^(?:mcp(?:__|[./]))?(?:workspace|codenav|office|browser)(?:__|_|: |[./])(\w+)$/

/**
 * The keys are tried in this order, and the first that holds a text is the path.
 */
const fileOf = (input: string | undefined): string | undefined =>
  ['file_path', 'notebook_path', 'path', 'filePath'].map(key => field(input, key)).find(isText)

/**
 * Undefined means that the name isn't known here, and lets the caller try its other wordings.
 */
const knownTool = (
  tool: string,
  call: ToolCall,
  appData: string | undefined,
  view: View,
): StepLabel | undefined => {
  const { input, summary, output } = call
  // Without a path this becomes “a file”, so the file tools below need no fallback.
  const file = base(fileOf(input))
  switch (tool) {
    case 'Read':
      return pair(`Reading ${file}`, `Read ${file}`)
    case 'Edit':
    case 'MultiEdit':
    case 'NotebookEdit':
      return pair(`Editing ${file}`, `Edited ${file}`)
    case 'Write':
      return pair(`Writing ${file}`, `Wrote ${file}`)
    case 'Grep':
      // An empty pattern falls back as well as a missing one.
      return searching(field(input, 'pattern') || 'text')
    case 'Glob': {
      const pattern = field(input, 'pattern') || 'files'
      return pair(`Finding ${pattern}`, `Found ${pattern}`)
    }
    case 'Bash':
      // The input is taken as the command line itself, not as JSON with a field for it.
      return commandLabel(input || summary, output, appData, view)
    case 'WebFetch': {
      // Only the host is shown, not the whole address. Input without a usable one gives “a page”.
      const host = webAddress(field(input, 'url') ?? '')?.host || 'a page'
      return pair(`Reading ${host}`, `Read ${host}`)
    }
    case 'WebSearch': {
      const query = quote(field(input, 'query') ?? '')
      return pair(`Searching the web for ${query}`, `Searched the web for ${query}`)
    }
    case 'Task':
    case 'Agent': {
      const work = field(input, 'description') || 'a subtask'
      return pair(`Handing off: ${work}`, `Handed off: ${work}`)
    }
    case ASK_USER_TOOL:
      return pair('Asking you', 'Asked you')
    default:
      return TODO_TOOLS.includes(tool) ? pair('Planning the next steps', 'Planned the next steps') : undefined
  }
}

/**
 * The last resort, for kinds of step and for tools that nothing else has words for.
 */
const stepKind = (tool: string, call: ToolCall, appData: string | undefined, view: View): StepLabel => {
  const { input, summary, output } = call
  const file = fileOf(input)
  const sought = field(input, 'pattern') ?? field(input, 'query')
  // A read or an edit without a path goes on to the summary further down.
  if (tool === 'read' && file) return pair(`Reading ${base(file)}`, `Read ${base(file)}`)
  if (tool === 'edit' && file) return pair(`Editing ${base(file)}`, `Edited ${base(file)}`)
  if (tool === 'search' && sought) return searching(sought)
  if (tool === 'execute') {
    // The command may be a field of the input or the whole of it. The summary is used only when
    // both are empty.
    const command = field(input, 'command') ?? input
    return command ? commandLabel(command, output, appData, view) : pair(summary, summary)
  }
  // A bare kind says little, so the summary is shown, the same in both tenses.
  if (STEP_KINDS.has(tool)) return pair(summary, summary)
  // An unknown name is made readable but can't be put in the past: cancel_all-orders gives “Cancel
  // all orders” twice.
  const name = tool.replaceAll(/[_-]+/g, ' ').trim()
  const words = capitalized(name)
  return pair(words, words)
}

const searching = (text: string): StepLabel =>
  pair(`Searching code for ${quote(text)}`, `Searched code for ${quote(text)}`)

/** A text in a call's input, which is JSON that may be cut short, or no JSON at all. */
const field = (input: string | undefined, key: string): string | undefined => {
  if (!input) return undefined
  try {
    const value: unknown = JSON.parse(input)
    // Valid JSON may still be a list, a number or null, which have no fields to read.
    const found = isRecord(value) ? value[key] : undefined
    return isText(found) ? found : undefined
  } catch {
    // The key goes into the pattern unescaped, so it must be a plain word, as those passed in this
    // module are. The first place where it precedes a text counts, however deep it is nested.
    const start = new RegExp(`"${key}"\\s*:\\s*"`).exec(input)
    if (!start) return undefined
    // Reads up to the first quote that isn't escaped, or to the end where the text was cut, so
    // half a value still gives its beginning. A lone backslash at the cut is left out.
    const [text = ''] = /^(?:[^"\\]|\\[^])*/.exec(input.slice(start.index + start[0].length)) ?? []
    // Drops each escaping backslash and keeps the character after it, so no\"te.md becomes
    // no"te.md.
    return text.replaceAll(/\\([^])/g, '$1')
  }
}

/** Whether a path is one of these folders or lies in one. */
export const inProject = (path: string, roots: readonly (string | undefined)[]): boolean =>
  roots.some(root => root && (path === root || path.startsWith(root.endsWith('/') ? root : `${root}/`)))
