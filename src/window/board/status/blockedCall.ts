import { isRecord, isText } from '../../../shared/basics/shapes'

/** The step that a card stopped before, to be read: a command alone, or the tool and its file. */
export const blockedCallText = (call: string): string => {
  const [tool = ''] = call.split(' ', 1)
  try {
    const input: unknown = JSON.parse(call.slice(tool.length))
    if (!isRecord(input)) return call
    if (isText(input.command)) return input.command
    const file = [input.file_path, input.notebook_path, input.path].find(isText)
    return file === undefined ? call : `${tool} ${file}`
  } catch {
    return call
  }
}
