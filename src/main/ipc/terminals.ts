/** The channels of the projects' terminals. */
import { folderOf } from '../app/projects/projects'
import { send } from '../app/send'
import {
  killTerminal,
  openTerminal,
  resizeTerminal,
  terminalDrawn,
  writeTerminal,
} from '../code/terminals/terminals'
import { handle, listen } from './channels'

export const registerTerminals = (): void => {
  // The folder is looked up from the project's id here, so the window names a project and not a
  // path.
  handle('terminal:open', (projectId, columns, rows) =>
    openTerminal(projectId, folderOf(projectId), columns, rows, EVENTS),
  )
  handle('terminal:kill', killTerminal)
  // These three are messages without an answer, while opening and killing are requests that the
  // window can wait for.
  listen('terminal:write', writeTerminal)
  listen('terminal:resize', resizeTerminal)
  listen('terminal:drawn', terminalDrawn)
}

/**
 * Each event carries its project's id, so the window can tell several terminals apart.
 */
const EVENTS = {
  data: (projectId: string, text: string): void => send('terminal:data', projectId, text),
  exit: (projectId: string, exitCode: number): void => send('terminal:exit', projectId, exitCode),
}
