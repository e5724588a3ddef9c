/** The files that a project keeps itself: files/<id>/<name> in its data folder, and the index that lists them. */
import { statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { cutText } from '../../shared/basics/cutText'
import { isRecord, isText } from '../../shared/basics/shapes'
import type { FileDoc } from '../../shared/documents/files'
import { conflictSides, hasConflictMarks } from '../files/conflictMarks'
import { placeInFolder } from '../files/inFolder'
import { readParsed } from '../files/readFile'
import { writeText } from '../files/store'

/** A path's last name, as one that can't lead anywhere. */
export const fileName = (path: string): string => {
  const name = cutText(basename(path).replaceAll(/[/\\]/g, '_'), 255)
  return ['', '.', '..'].includes(name) ? 'file' : name
}

/** Newest first. The index travels with the folder, so a record counts only when it can't name another place. */
export const readIndex = (folder: string): readonly FileDoc[] =>
  (readParsed(indexFile(folder), parseList) ?? [])
    .filter(isFileDoc)
    .map(file => ({ ...file, kind: 'file', where: 'project', canDelete: true }))

/** In lines, since git merges it. */
export const writeIndex = (folder: string, files: readonly FileDoc[]): void =>
  writeText(indexFile(folder), `${JSON.stringify(files, null, 2)}\n`)

/** The folder of one file. It fails where a link would lead out of the project. */
export const fileFolder = (folder: string, id: string): string => join(filesDir(folder), id)

/** Where a listed file lies; nothing when it is gone, or is a link to something outside its own folder. */
export const localPath = (folder: string, { id, name }: FileDoc): string | undefined => {
  try {
    const path = placeInFolder(filesDir(folder), join(id, name))
    return statSync(path).isFile() ? path : undefined
  } catch {
    return undefined
  }
}

const filesDir = (folder: string): string => placeInFolder(join(folder, DATA_FOLDER), 'files')

const indexFile = (folder: string): string => placeInFolder(filesDir(folder), 'index.json')

/** Two people's new files stand in the same place, so git leaves both in a conflict. Then each side's files count. */
const parseList = (text: string): readonly unknown[] => {
  const [ours = [], theirs = []] = (hasConflictMarks(text) ? conflictSides(text) : [text]).map(parseSide)
  const ids = new Set(ours.map(idOf))
  return [...ours, ...theirs.filter(entry => !ids.has(idOf(entry)))]
}

const parseSide = (text: string): readonly unknown[] => {
  const list: unknown = JSON.parse(text)
  if (!Array.isArray(list)) throw new TypeError('Expected a list of files')
  return list
}

const idOf = (entry: unknown): unknown => (isRecord(entry) ? entry.id : undefined)

const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

const isFileDoc = (entry: unknown): entry is FileDoc =>
  isRecord(entry) &&
  isText(entry.id) &&
  UUID.test(entry.id) &&
  isText(entry.name) &&
  fileName(entry.name) === entry.name &&
  isText(entry.mime) &&
  typeof entry.size === 'number' &&
  typeof entry.createdAt === 'number'
