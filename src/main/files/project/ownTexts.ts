/**
 * What people and agents write in a project's data folder, as it was when it was last looked at. Much of it may never
 * have been committed: should git delete it or set it back, this is the only copy.
 */
import { rmSync } from 'node:fs'
import { dirname, join, sep } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { isText } from '../../../shared/basics/shapes'
import { inBatches } from '../../basics/inBatches'
import { ANY_TEXT, readInFolder, readInFolderSoon } from '../inFolder'
import { namesInFolder } from '../readFile'
import { fileMark, ownMark } from '../replaceFile'
import { readJson, writeJson, writeText } from '../store'
import { noteDeleted, wasDeleted } from './deletedTexts'

/** The folders of the data folder that hold them. */
export const TEXT_FOLDERS = ['agents', 'notes', 'handoffs', 'area-notes'] as const
const FILES = ['settings.json', 'facts.md'] as const

/** Where they lie, from the project's folder. */
export const OWN_TEXTS = [...TEXT_FOLDERS, ...FILES].map(name => `${DATA_FOLDER}/${name}`)

type Seen = {
  readonly mark: string | undefined
  readonly content: Buffer
  /** It was gone, and this app wrote it back. */
  readonly isBack?: true
}

/** By the project's folder, and in it by the file's path from there. */
const seen = new Map<string, Map<string, Seen>>()

/**
 * Reads them once, for the looks that follow. What the copy in `file` has besides is missed from now on: it was deleted
 * while the project was closed. Gives whether there is any.
 */
export const learnTexts = async (folder: string, file: string): Promise<boolean> => {
  const found = await inBatches(textPaths(folder), async path => {
    const mark = fileMark(join(folder, path))
    const content = await readInFolderSoon(folder, path, ANY_TEXT).catch(() => undefined)
    return content ? [[path, { mark, content }] as const] : []
  })
  const there = new Map<string, Seen>(found.flat())
  const missing = copiedTexts(file).filter(
    ([path]) => !there.has(path) && fileMark(join(folder, path)) === undefined,
  )
  seen.set(folder, new Map([...missing, ...there]))
  return missing.length > 0
}

/** Copies them into a file outside the project's folder, with what is `lost` or went so lately that git hasn't said why. */
export const copyTexts = (folder: string, file: string, lost: readonly Replaced[]): void => {
  const known = seen.get(folder)
  if (!known) return
  const texts = new Map(lost.map(({ path, before }) => [path, before]))
  const add = (): void => known.forEach(({ content }, path) => texts.set(path, content))
  add()
  replacedTexts(folder)
  add()
  const all = Array.from(texts, ([path, content]) => [path, content.toString(AS_BYTES)] as const)
  if (all.length) writeJson(file, Object.fromEntries(all))
}

const copiedTexts = (file: string): readonly (readonly [string, Seen])[] =>
  Object.entries(readJson<Readonly<Record<string, unknown>>>(file, {})).flatMap(([path, text]) =>
    isText(text) ? [[path, { mark: undefined, content: Buffer.from(text, AS_BYTES) }]] : [],
  )

/** Git tells a file by each of its bytes, and an old text may be in any encoding. */
const AS_BYTES = 'latin1'

/** A file that another program deleted, or whose content it replaced. */
export type Replaced = { readonly path: string; readonly before: Buffer; readonly now?: Buffer }

/** What others have replaced or deleted since the last look. */
export const replacedTexts = (folder: string): readonly Replaced[] => {
  const known = seen.get(folder)
  if (!known) return []
  const paths = textPaths(folder)
  const there = new Set(paths)
  const replaced: Replaced[] = []
  for (const [path, { content: before }] of known) {
    if (there.has(path)) continue
    known.delete(path)
    replaced.push({ path, before })
  }
  for (const path of paths) {
    const file = join(folder, path)
    const [mark, before] = [fileMark(file), known.get(path)]
    if (mark === before?.mark) continue
    const now = contentOf(folder, path)
    if (!now) continue
    known.set(path, { mark, content: now })
    if (before && mark !== ownMark(file) && !now.equals(before.content))
      replaced.push({ path, before: before.content, now })
  }
  return replaced
}

/** Writes a text back that others took. Should that happen again right away, it is missed again. */
export const bringBackText = (folder: string, { path, before: content }: Replaced): void => {
  const file = join(folder, path)
  seen.get(folder)?.set(path, { mark: undefined, content })
  writeText(file, content)
  seen.get(folder)?.set(path, { mark: ownMark(file), content, isBack: true })
}

/**
 * Deletes what was written back though somebody had deleted it on another computer: a drive may bring the word of that
 * after the deletion. Gives the paths.
 */
export const deleteAgain = (folder: string): readonly string[] => {
  const known = [...(seen.get(folder) ?? [])]
  const paths = known.flatMap(([path, { content, isBack }]) =>
    isBack && wasDeleted(folder, content) && contentOf(folder, path)?.equals(content) ? [path] : [],
  )
  for (const path of paths) deleteText(join(folder, path))
  return paths
}

/** Deletes one of these files because somebody asked for it here. */
export const deleteText = (file: string): void => {
  const folder = dirname(dirname(dirname(file)))
  const path = file.slice(folder.length + 1).replaceAll(sep, '/')
  const content = contentOf(folder, path)
  if (content) noteDeleted(folder, content)
  rmSync(file, { force: true })
  seen.get(folder)?.delete(path)
}

/** Their paths from the project's folder. */
export const textPaths = (folder: string): readonly string[] => [
  ...FILES.map(name => `${DATA_FOLDER}/${name}`).filter(path => fileMark(join(folder, path)) !== undefined),
  ...TEXT_FOLDERS.flatMap(name => {
    const path = `${DATA_FOLDER}/${name}`
    return namesInFolder(join(folder, path)).flatMap(file => (file.endsWith('.md') ? `${path}/${file}` : []))
  }),
]

const contentOf = (folder: string, path: string): Buffer | undefined => {
  try {
    return readInFolder(folder, path, ANY_TEXT)
  } catch {
    return undefined // Whoever needs it tells the person.
  }
}
