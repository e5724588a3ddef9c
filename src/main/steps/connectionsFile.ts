/** The project's list of connected services, which agents' runtimes read. */
import { realpathSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { isText } from '../../shared/basics/shapes'

/** Whether a path is the project's own list, by whatever links it leads there. */
export const isConnectionsFile = (projectFolder: string, path: unknown): boolean => {
  if (!isText(path) || basename(path) !== '.mcp.json') return false
  try {
    return realpathSync(dirname(resolve(projectFolder, path))) === realpathSync(projectFolder)
  } catch {
    return false // There is no such folder.
  }
}
