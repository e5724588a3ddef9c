/** The files in a project's Documents: in its own folder, or with the team while it is shared. None is ever run. */
import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { copyFile, mkdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Project } from '../../shared/app/projects'
import { messageOf } from '../../shared/basics/messageOf'
import { mimeFor, opensAsDocument, PREVIEWABLE } from '../../shared/documents/fileKinds'
import { type FileDoc, type FileListing, fileTooBig, MAX_FILE_BYTES } from '../../shared/documents/files'
import { openDocument, showInFolder } from '../../shell/open'
import { isInPlace } from '../files/projectPlace'
import { replaceWhole } from '../files/replaceWhole'
import { copyToOpen } from './copyToOpen'
import { fileFolder, fileName, localPath, readIndex, writeIndex } from './fileIndex'

type Place = Pick<Project, 'folder' | 'share'>

/** In bytes. */
export type OnProgress = (sent: number, total: number) => void

/** The team's file service, as far as Documents uses it. Projects are named as the server knows them. */
export type FileCloud = {
  readonly upload: (file: {
    readonly teamId: string
    readonly projectId: string
    readonly path: string
    readonly name: string
    readonly mime: string
    readonly onProgress: OnProgress
  }) => Promise<FileDoc>
  readonly list: (projectId: string) => Promise<readonly FileDoc[]>
  /** Gives the record of the file that it wrote, whose bytes it has checked. */
  readonly download: (fileId: string, target: string) => Promise<FileDoc>
  readonly remove: (fileId: string) => Promise<void>
}

/** Asked only for a shared project. */
type Cloud = () => Promise<FileCloud>

/**
 * Said both for an id that the index doesn't have and for a listed file whose bytes can't be found
 * in its place.
 */
export const GONE = 'That file is gone.'

/**
 * The kind and size are checked before the project's share is looked at, so both ways refuse the
 * same files. In a project's own folder the bytes are written first and the index last, so a copy
 * that fails leaves no record behind.
 */
export const uploadFile = async (
  { folder, share }: Place,
  path: string,
  cloud: Cloud,
  onProgress: OnProgress,
): Promise<FileDoc> => {
  const found = await stat(path)
  if (!found.isFile()) throw new Error(`"${basename(path)}" isn't a file.`)
  const { size } = found
  const name = fileName(path)
  // A file of exactly the limit passes.
  if (size > MAX_FILE_BYTES) throw new Error(fileTooBig(name, size))
  const mime = mimeFor(name)
  if (share)
    return (await cloud()).upload({
      teamId: share.teamId,
      projectId: share.remoteId,
      path,
      name,
      mime,
      onProgress,
    })

  // This has to come before mkdir, which is recursive and would create the missing project folder
  // anew.
  if (!isInPlace(folder)) throw new Error("The project's folder is gone.")
  // The id names the file's own folder, so files of the same name don't collide. It must be a
  // UUID, or readIndex would drop the record.
  const [id, createdAt] = [randomUUID(), Date.now()]
  const home = fileFolder(folder, id)
  try {
    await mkdir(home, { recursive: true })
    const sha256 = await copyHashed(path, join(home, name), onProgress)
    const file: FileDoc = {
      kind: 'file',
      id,
      name,
      mime,
      size,
      sha256,
      createdAt,
      uploadedBy: 'me',
      where: 'project',
      canDelete: true,
    }
    // Nothing is awaited between reading and writing, so uploads that end together in this process
    // don't lose each other's records. The new one goes first, as the index is kept newest first.
    writeIndex(folder, [file, ...readIndex(folder)])
    return file
  } catch (error) {
    // This also runs when the index couldn't be written, so no unlisted copy stays behind. With
    // force, a folder that was never made is no error.
    await rm(home, { recursive: true, force: true })
    throw error
  }
}

/** Copies in one pass, and gives the SHA-256 of what it copied. */
export const copyHashed = async (
  source: string,
  target: string,
  onProgress: OnProgress = () => undefined,
): Promise<string> => {
  const { size } = await stat(source)
  const hash = createHash('sha256')
  let sent = 0
  // Hashes each chunk on its way to the target, so the sum is of the very bytes that were written.
  // Progress is told once the next chunk is asked for: 100,000 bytes read in chunks of 65,536
  // report 65,536 and then 100,000. An empty file reports nothing.
  async function* counted(chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
      onProgress((sent += chunk.length), size)
    }
  }
  // Waits until the target is finished, and closes both files if either fails. Only then is the
  // hash complete.
  await pipeline(createReadStream(source), counted, createWriteStream(target))
  return hash.digest('hex')
}

/** Sharing a project takes none of its files out of sight, nor does a team server that is out of reach. */
export const listFiles = async ({ folder, share }: Place, cloud: Cloud): Promise<FileListing> => {
  // A record whose file is missing is left out of the list, but stays in the index.
  const kept = readIndex(folder).filter(file => localPath(folder, file))
  if (!share) return { files: kept }
  const here = kept.map(file => ({ ...file, where: 'here' as const }))
  // Getting the service is inside the try as well, so a failed connection still gives the
  // project's own files, along with the problem.
  try {
    return { files: [...(await (await cloud()).list(share.remoteId)), ...here] }
  } catch (error) {
    return { files: here, problem: messageOf(error) }
  }
}

/** Saves a copy, and gives the file's record. */
export const downloadFile = async (
  place: Place,
  fileId: string,
  target: string,
  cloud: Cloud,
): Promise<FileDoc> => {
  if (isWithTeam(place, fileId)) return (await cloud()).download(fileId, target)
  const { file, path } = localFile(place, fileId)
  await replaceWhole(target, part => copyFile(path, part))
  return file
}

/**
 * The folder goes before the record. If removing it fails, the file is still listed and can be
 * deleted again.
 */
export const deleteFile = async (place: Place, fileId: string, cloud: Cloud): Promise<void> => {
  if (isWithTeam(place, fileId)) return (await cloud()).remove(fileId)
  const { folder } = place
  const { id } = localFile(place, fileId).file
  await rm(fileFolder(folder, id), { recursive: true, force: true })
  // The index is read again after the wait, so a file that was added meanwhile keeps its record.
  writeIndex(
    folder,
    readIndex(folder).filter(file => file.id !== id),
  )
}

/**
 * Works on a temporary copy, so other programs don't get the path of the kept file. The copy isn't
 * removed here, because the program that opened it may still be reading it.
 */
export const openFile = async (place: Place, fileId: string, cloud: Cloud): Promise<'opened' | 'shown'> => {
  const copy = await tempCopy(place, fileId, cloud)
  if (opensAsDocument(basename(copy))) return openDocument(copy).then(() => 'opened')
  showInFolder(copy)
  return 'shown'
}

/**
 * Unlike openFile, this needs the copy only until its bytes are read. The whole folder around it
 * is removed, also when the kind is refused, so copyToOpen must give each copy a folder of its
 * own.
 */
export const previewFile = async (place: Place, fileId: string, cloud: Cloud): Promise<Uint8Array> => {
  const copy = await tempCopy(place, fileId, cloud)
  try {
    if (!PREVIEWABLE.test(copy)) throw new Error('No preview for this kind of file.')
    return await readFile(copy)
  } finally {
    await rm(dirname(copy), { recursive: true, force: true })
  }
}

/**
 * The project's own index decides. In a shared project, an id that isn't in it counts as the
 * team's, while an unshared project never asks the team.
 */
const isWithTeam = ({ folder, share }: Place, fileId: string): boolean =>
  share !== undefined && !readIndex(folder).some(({ id }) => id === fileId)

/**
 * Looks the id up in the index and builds the path from the record found there, never from the id
 * as it was passed in.
 */
const localFile = ({ folder }: Place, fileId: string): { readonly file: FileDoc; readonly path: string } => {
  const file = readIndex(folder).find(({ id }) => id === fileId)
  const path = file && localPath(folder, file)
  if (!file || !path) throw new Error(GONE)
  return { file, path }
}

const tempCopy = (place: Place, fileId: string, cloud: Cloud): Promise<string> =>
  copyToOpen(target => downloadFile(place, fileId, target, cloud))
