/** The files that people send to agents: copies in the project's data folder, which are kept for good. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Attachment, Upload } from '../../shared/chat/chat'
import { isInPlace } from './projectPlace'
import { writeText } from './store'
import { timeInName } from './timeInName'

/** In bytes. A file's name may have 255 on most systems, and the time takes some. */
const LONGEST_NAME = 100

/** What the data folder's own list of ignored files begins with. */
export const UPLOADS_IGNORED = 'uploads/\n'

/** Saves a file under the time and its own name. */
export const saveUpload = (folder: string, { name, mime, data }: Upload): Attachment => {
  if (!isInPlace(folder)) throw new Error("The project's folder is gone.")
  const ignored = join(folder, DATA_FOLDER, '.gitignore')
  if (!existsSync(ignored)) writeText(ignored, UPLOADS_IGNORED)
  const bytes = Buffer.from(data, 'base64')
  const path = freePath(join(folder, DATA_FOLDER, 'uploads'), safeName(name))
  writeText(path, bytes)
  return { name, path, mime, size: bytes.length }
}

/** Of files with one name that come at the same moment, each takes the next millisecond that is free. */
const freePath = (uploads: string, name: string): string => {
  for (let at = Date.now(); ; at++) {
    const time = timeInName(at)
    const path = join(uploads, `${time}-${name}`)
    if (!existsSync(path)) return path
  }
}

/** A name that leads to no other folder and that every system takes. */
const safeName = (name: string): string => {
  const own = basename(name.replaceAll('\\', '/')).normalize()
  const safe = own.replaceAll(/[^\p{L}\p{M}\p{N}_. -]+/gu, '_')
  const [ending = ''] = /\.\w{1,10}$/.exec(safe) ?? []
  const rest = safe.slice(0, safe.length - ending.length)
  return cutBytes(rest, LONGEST_NAME - ending.length) + ending || 'file'
}

/** As much of a text's beginning as fits, without half a character at the end. */
const cutBytes = (text: string, bytes: number): string =>
  new StringDecoder().write(Buffer.from(text).subarray(0, bytes))
