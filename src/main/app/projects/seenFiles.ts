/** The files that the page may see, by their addresses. */
import { readFile } from 'node:fs/promises'
import { filePath, workFile } from '../../../shared/app/fileUrl'
import type { FileFor, SeenFile } from '../../../shell/fileScheme'
import { offices } from '../state'
import { servedFile } from './projects'

/**
 * What was written at work on a card shows files as that work has them. The project may have others beside, such as those
 * that the person attached.
 */
export const seenFile: FileFor = async address => {
  const work = workFile(address)
  const inProject = served(work ? work.path : filePath(address))
  if (!work) return inProject
  const ofWork = await offices.get(work.projectId)?.fileOfWork(work.cardId, work.path)
  const version = typeof ofWork === 'string' ? served(ofWork) : ofWork
  if (!version || !inProject) return version ?? inProject
  return { name: version.name, read: () => version.read().catch(inProject.read) }
}

const served = (path: string | undefined): SeenFile | undefined => {
  const file = path === undefined ? undefined : servedFile(path)
  return file === undefined ? undefined : onDisk(file)
}

export const onDisk = (file: string): SeenFile => ({ name: file, read: () => readFile(file) })
