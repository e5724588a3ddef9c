/** The files that the page may see, by their addresses. */
import { readFile } from 'node:fs/promises'
import { filePath, workFile } from '../../../shared/app/fileUrl'
import type { FileFor, SeenFile } from '../../../shell/fileScheme'
import { offices } from '../state'
import { servedFile } from './projects'

/** One that was written at work on a card is shown as that work has it, or else as it is in the project. */
export const seenFile: FileFor = async address => {
  const work = workFile(address)
  const ofWork = work && (await offices.get(work.projectId)?.fileOfWork(work.cardId, work.path))
  if (typeof ofWork === 'object') return ofWork
  const path = ofWork ?? (work ? work.path : filePath(address))
  const file = path === undefined ? undefined : servedFile(path)
  return file === undefined ? undefined : onDisk(file)
}

export const onDisk = (file: string): SeenFile => ({ name: file, read: () => readFile(file) })
