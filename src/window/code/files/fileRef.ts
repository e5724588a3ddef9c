/** How files are named in texts: "src/app.ts", "src/app.ts:40", "src/app.ts#L40-L50". */
import { decoded } from '../../../shared/documents/addresses'

type FileRef = {
  readonly path: string
  /** From 1. */
  readonly line?: number
}

const LINES = /(?:#L(\d+)(?:-L?\d+)?|:(\d+)(?::\d+)?(?:-\d+)?)$/

/** A file's name as an agent or a link writes it. */
export const parseRef = (written: string): FileRef => {
  const text = decoded(written.trim())
  const [suffix, hash, colon] = LINES.exec(text) ?? []
  if (suffix === undefined) return { path: text }
  const path = text.slice(0, -suffix.length)
  const line = Number(hash ?? colon)
  return line ? { path, line } : { path }
}

/** Folders, then a name that may be hidden, then perhaps one line. */
const PATH =
  /^(?:\/|\.{1,2}\/)?(?:[\p{L}\p{N}_@.+-]+\/)*\.?[\p{L}\p{N}_@+-][\p{L}\p{N}_@.+-]*\/?(?::\d+(?::\d+)?|#L\d+)?$/u

/** Whether code within a line could name a file that someone would open. Only the project knows if there is one. */
export const looksLikePath = (text: string): boolean => {
  if (text.length > 200 || !PATH.test(text)) return false
  const { path } = parseRef(text)
  return path.includes('/') || path.startsWith('.') || /\.[a-z\d]{1,10}$/i.test(path)
}

/** One spelling for each path, so that a file has one tab. */
export const normalize = (path: string): string => path.replace(/^\.\//, '').replace(/\/+$/, '')

/** A path as counted from a folder above it; any other stays as it is. */
export const within = (path: string, folder: string): string =>
  isBelow(path, folder) ? path.slice(withSlash(folder).length) : path

export const isBelow = (path: string, folder: string): boolean => path.startsWith(withSlash(folder))

const withSlash = (folder: string): string => (folder.endsWith('/') ? folder : `${folder}/`)

/** The one spelling of a path that its tab has. */
export const fromFolder = (path: string, folder: string): string => normalize(within(path, folder))
