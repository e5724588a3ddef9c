/** The step that a card stopped before, which its task keeps as the tool's name, a space and its input as JSON. */
import { isRecord, isText } from '../basics/shapes'
import type { CardInput } from '../board/board'
import type { Task } from './tasks'

/** Whether a card asks about its finished work, and not about a step that its agent was to take. */
export const asksAboutWork = ({ reason }: Pick<CardInput, 'reason'>, task: Task | undefined): boolean =>
  reason === 'destructive' && task?.heldReport !== undefined

/** To be read: a command alone, or the tool and its file. */
export const blockedCallText = (call: string): string => {
  const { tool, input } = readCall(call)
  const file = [input.file_path, input.notebook_path, input.path].find(isText)
  return blockedCommand(call) ?? (file === undefined ? call : `${tool} ${file}`)
}

export const blockedCommand = (call = ''): string | undefined => [readCall(call).input.command].find(isText)

const readCall = (
  call: string,
): { readonly tool: string; readonly input: Readonly<Record<string, unknown>> } => {
  const [tool = ''] = call.split(' ', 1)
  try {
    const input: unknown = JSON.parse(call.slice(tool.length))
    return { tool, input: isRecord(input) ? input : {} }
  } catch {
    return { tool, input: {} } // It is then shown as it was kept.
  }
}
