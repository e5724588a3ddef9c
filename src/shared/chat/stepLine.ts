/** The line under a running card that says what its agent is doing. */
import { capitalized } from '../basics/words'
import { cutText } from '../basics/cutText'
import { isRecord, isText } from '../basics/shapes'
import { openingLine } from '../documents/withoutMarks'
import { ASK_USER_TOOL } from './askUser'
import { shortTool, TODO_TOOLS } from '../permissions/tools'
import { webAddress } from '../permissions/webHosts'

/** The longest such line, in characters. */
export const STEP_MAX = 60

/** From a tool call, or without a tool from what the agent just wrote. */
export const stepLine = (tool: string | undefined, input: unknown): string =>
  fitted(tool === undefined ? openingLine(isText(input) ? input : '') : toolLine(shortTool(tool), input))

/**
 * Line breaks and runs of spaces become single spaces before the length is measured. A longer line
 * is cut to 59 characters, which leaves room for the "…" within STEP_MAX.
 */
const fitted = (text: string) => {
  const line = text.replaceAll(/\s+/g, ' ').trim()
  return line.length > STEP_MAX ? `${cutText(line, STEP_MAX - 1).trimEnd()}…` : line
}

/**
 * Expects the name as shortTool gives it. The input may have any shape: a field that is missing or
 * isn't text reads as '', so each case still yields a line.
 */
const toolLine = (tool: string, input: unknown): string => {
  const field = (name: string) => {
    const value = isRecord(input) ? input[name] : undefined
    return isText(value) ? value : ''
  }
  // Takes the first of the named fields that is filled, and of its path the last part that isn't
  // empty: "/a/b.ipynb/" gives "b.ipynb".
  const file = (...names: readonly string[]) =>
    names.map(field).find(Boolean)?.split('/').findLast(Boolean) ?? ''
  switch (tool) {
    case 'Bash':
      return commandLine(field('command'))
    case 'Edit':
    case 'MultiEdit':
    case 'NotebookEdit':
      return `Editing ${file('file_path', 'notebook_path')}`
    case 'Write':
      return `Writing ${file('file_path')}`
    case 'Read':
      return `Reading ${file('file_path')}`
    case 'Grep':
      return `Searching for “${field('pattern')}”`
    case 'Glob':
      return `Finding ${field('pattern') || 'files'}`
    case 'WebFetch':
      return `Reading ${webAddress(field('url'))?.host ?? ''}`
    case 'WebSearch':
      return `Searching the web for “${field('query')}”`
    case 'Task':
    case 'Agent':
      return `Handing off: ${field('description') || 'a subtask'}`
    case ASK_USER_TOOL:
      return 'Asking you'
    default: {
      if (TODO_TOOLS.includes(tool)) return 'Planning the next steps'
      // "list_all-files" becomes "list all files", then "List all files".
      const name = tool.replaceAll(/[_-]+/g, ' ').trim()
      return capitalized(name)
    }
  }
}

/**
 * An empty command also stands for one that was missing or not text, since field has made '' of
 * it.
 */
const commandLine = (command: string) => {
  if (!command) return 'Running a command'
  return `${RUNS_TESTS.test(command) ? 'Running tests:' : 'Running'} ${command}`
}

/**
 * The name has to stand at the start or after a space, as in "cd a && npm test". Without the g
 * flag, test() keeps no position from one call to the next.
 */
const RUNS_TESTS =
  /(?<!\S)(?:npm test|npm run test|npx vitest|vitest|pytest|go test|cargo test|playwright test)\b/
