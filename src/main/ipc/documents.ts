/** The channels of Documents: the files that people put there, and the documents that leave as PDF or Word. */
import { basename } from 'node:path'
import type { Note } from '../../shared/documents/notes'
import { getProject, servedFile } from '../app/projects/projects'
import { send } from '../app/send'
import { app, offices } from '../app/state'
import {
  deleteFile,
  downloadFile,
  GONE,
  listFiles,
  type OnProgress,
  openFile,
  previewFile,
  uploadFile,
} from '../documents/documentFiles'
import { fileName } from '../documents/fileIndex'
import { writeText } from '../files/store'
import { fileCloud, teamStorage } from '../server/files'
import { handle } from './channels'
import { saveAt } from './saveAs'

/**
 * Turns requests about a project's files and documents into calls on the document modules, looking
 * up the project or its office anew for each request. Download and export share one path: take the
 * target that was given or ask for one, answer null if there is none, and write through saveAt. An
 * upload also sends progress events to the window while its request is still running.
 */
export const registerDocuments = (): void => {
  handle('documents:upload', (projectId, path) =>
    uploadFile(getProject(projectId), path, fileCloud, progressOf(projectId, path)),
  )
  handle('documents:list', projectId => listFiles(getProject(projectId), fileCloud))
  handle('documents:open', (projectId, fileId) => openFile(getProject(projectId), fileId, fileCloud))
  handle('documents:preview', (projectId, fileId) => previewFile(getProject(projectId), fileId, fileCloud))
  handle('documents:delete', (projectId, fileId) => deleteFile(getProject(projectId), fileId, fileCloud))

  handle('documents:download', async (projectId, fileId, given) => {
    const project = getProject(projectId)
    const { files, problem } = await listFiles(project, fileCloud)
    const file = files.find(({ id }) => id === fileId)
    // A problem met while listing is a better reason than GONE, since the file may be missing from
    // the list only because of it.
    if (!file) throw new Error(problem ?? GONE)
    const target = given || (await app.win?.pickFileToSave({ name: fileName(file.name) }))
    return target ? saveAt(target, () => downloadFile(project, fileId, target, fileCloud)) : null
  })

  handle('documents:storage', async projectId => {
    const { share } = getProject(projectId)
    // Null stands both for a project that isn't shared and for a team with no storage to report.
    return (share && (await teamStorage(share.teamId))) ?? null
  })

  handle('docs:shared', projectId => offices.get(projectId)?.sharedDocs() ?? [])

  handle('docs:export', async (projectId, documentId, wanted, given, projectName) => {
    // Runs once to name the file and again after the dialog, so a document deleted in between ends
    // in this error instead of an export.
    const find = () => {
      const office = offices.get(projectId)
      const note = office?.findDoc(documentId, projectName)
      if (!office || !note) throw new Error('That document is gone.')
      return { note, folder: 'projectName' in note ? note.folder : office.folder }
    }
    // Whatever isn't 'pdf' is exported as Word.
    const format = wanted === 'pdf' ? 'pdf' : 'docx'
    const target = given || (await app.win?.pickFileToSave({ name: exportName(find().note, format) }))
    if (!target) return null
    // Found anew: the last words typed before the dialog are saved while it is open.
    const { note, folder } = find()
    // Each converter is loaded only when its format is asked for.
    const content =
      format === 'pdf'
        ? await (await import('../documents/printablePage')).docPdf(note, { folder, served: servedFile })
        : await (await import('../documents/wordFile')).docDocx(note)
    return saveAt(target, () => writeText(target, content))
  })
}

/**
 * A run of characters that file names can't hold becomes one hyphen: "Q1/Q2: plan" gives "Q1-Q2-
 * plan.docx". A blank title gives "Document".
 */
const exportName = ({ title }: Note, format: string): string =>
  `${title.replaceAll(/[/\\:*?<>|"]+/g, '-').trim() || 'Document'}.${format}`

const PROGRESS_EVERY_MS = 100

/**
 * Each upload has its own clock, starting at 0 so that the first report goes out at once. After
 * that, a report 40 ms after the last one sent is dropped and one after 120 ms is sent. The report
 * where sent reaches total skips the wait, so the end isn't lost.
 */
const progressOf = (projectId: string, path: string): OnProgress => {
  let toldAt = 0
  return (sent, total) => {
    if (sent < total && Date.now() - toldAt < PROGRESS_EVERY_MS) return
    toldAt = Date.now()
    send('documents:progress', { projectId, path, name: basename(path), sent, total })
  }
}
