/** The channels of the projects' files. */
import { openPath, showInFolder } from '../../shell/open'
import { servedFile } from '../projects/projects'
import { handle } from './channels'

export const registerFiles = (): void => {
  handle('path:open', (path, reveal) => {
    const real = servedFile(path)
    if (real === undefined) throw new Error("That file isn't inside a project folder.")
    if (reveal) showInFolder(real)
    else openPath(real)
  })
}
