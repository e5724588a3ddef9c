/** The channels of the projects' files. */
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { openPath, showInFolder } from '../../shell/open'
import { workFile } from '../../shared/app/fileUrl'
import { folderOf, servedFile } from '../app/projects/projects'
import { onDisk, seenFile } from '../app/projects/seenFiles'
import { app, officeOf, offices } from '../app/state'
import { copyToOpen } from '../documents/copyToOpen'
import { codeFiles } from '../files/codeFiles'
import { existingFiles, readEditorFile, writeEditorFile } from '../files/editorFiles'
import { searchFiles } from '../files/projectFiles'
import { handle } from './channels'

/**
 * Opens, copies, searches, reads and writes files for the window. A path is either a plain one,
 * which must pass projectFile, or one that names a card's work, which is resolved through seenFile
 * or the card's office. The other channels take a project id and work from that project's folder.
 */
export const registerFiles = (): void => {
  handle('path:open', async (path, reveal) => {
    const file = await fileToOpen(path)
    if (reveal) showInFolder(file)
    else openPath(file)
  })
  handle('image:copy', async path => {
    const file = workFile(path) ? await seenFile(path) : onDisk(projectFile(path))
    // With no file or no window this stays falsy, so both end in the same error as a picture that
    // couldn't be copied.
    const copied = file && (await app.win?.copyPicture(file))
    if (!copied) throw new Error("That file isn't an image the clipboard can hold.")
  })
  handle('files:search', (projectId, query) => searchFiles(folderOf(projectId), query))
  handle('files:code', projectId => codeFiles(folderOf(projectId)))
  handle('file:read', (projectId, path) => readEditorFile(folderOf(projectId), path))
  handle('file:write', (projectId, path, content, mtime) =>
    writeEditorFile(folderOf(projectId), path, content, mtime),
  )
  handle(
    'file:exists',
    (projectId, paths) =>
      offices.get(projectId)?.filesExist(paths) ?? existingFiles(folderOf(projectId), paths),
  )
  handle('file:elsewhere', (projectId, path) => offices.get(projectId)?.fileElsewhere(path))
}

/** Work on a card may have a file as no folder has it. Another program gets a copy of that. */
const fileToOpen = async (path: string): Promise<string> => {
  // The office gives either a path, which must still pass projectFile, or something to read. In
  // the second case the contents are written to a copy, and the copy's path is what gets opened.
  const work = workFile(path)
  if (!work) return projectFile(path)
  const file = await officeOf(work.projectId).fileToOpen(work.cardId, work.path)
  if (typeof file === 'string') return projectFile(file)
  return copyToOpen(async target => {
    await writeFile(target, await file.read())
    return file
  })
}

/** The real path of a file that the window may use. */
const projectFile = (path: string): string => {
  // Only servedFile decides whether the path may be used. Whether it exists on disk merely picks
  // the message.
  const file = servedFile(path)
  if (file !== undefined) return file
  throw new Error(
    existsSync(path)
      ? "That file isn't inside a project folder."
      : `${basename(path)} isn't there now. It may be on another branch.`,
  )
}
