/** The names of a folder's own files, as far as a first guess needs them, and the questions that are put to them. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'

/** Paths within the folder, with forward slashes. */
export type Listing = readonly string[]

/**
 * Goes `depth` folders down. With `count` files listed no further folder is read, but those under way are listed
 * whole: a folder that shows at all shows with all its manifests. Links count as files.
 */
export const listFiles = async (folder: string, depth: number, count: number): Promise<Listing> => {
  const files: string[] = []
  const list = async (within: string, level: number): Promise<void> => {
    if (level > depth || files.length >= count) return
    // A folder that can't be read gives nothing away.
    const entries = await readdir(join(folder, within), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (SKIP.has(entry.name)) continue
      const path = pathIn(within, entry.name)
      if (!entry.isDirectory()) files.push(path)
      else if (!entry.name.startsWith('.')) await list(path, level + 1)
    }
  }
  await list('', 0)
  return files
}

const SKIP: ReadonlySet<string> = new Set([
  '.git',
  'node_modules',
  DATA_FOLDER,
  'dist',
  'build',
  'out',
  '.next',
  '.venv',
  'venv',
  '__pycache__',
  'target',
  'Pods',
])

/** Whether a path lies in a folder of other people's code, or of what only shows or tests the project's own. */
export const isAside = (path: string): boolean => ASIDE.test(path)

const ASIDE =
  /(?:^|\/)(?:deps|vendor(?:ed)?|third[-_]?party|externals?|tests?|__tests__|specs?|e2e|testdata|fixtures?|examples?|samples?|demos?|templates?)\//i

/** Whether a compiler or an interpreter reads a file, by its ending. */
export const isCode = (path: string): boolean => CODE.test(path)

const CODE =
  /\.(?:[ch]|cc|[ch]pp|[cm]?[jt]sx?|py|rb|go|rs|java|kts?|swift|mm?|cs|php|scala|lua|sh|pl|zig|hs|exs?)$/

export const pathIn = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name)

/** Empty for the top. */
export const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')))

/** The folders that a path lies in, from its own up to the top. */
export const foldersAbove = (path: string): readonly string[] =>
  path ? [folderOf(path), ...foldersAbove(folderOf(path))] : []

/** The test for a path that is a file of this name, in whichever folder. */
export const isNamed = (name: string): ((path: string) => boolean) => {
  const ending = `/${name}`
  return path => path === name || path.endsWith(ending)
}

export const endingIn = (files: Listing, ending: string): Listing =>
  files.filter(path => path.endsWith(ending))

/** How many files there are of the kinds that a folder without code holds. */
export const countKinds = (files: Listing): Readonly<Record<'images' | 'documents' | 'sheets', number>> => {
  const count = (kind: RegExp): number => files.filter(path => kind.test(path)).length
  return {
    images: count(/\.(?:png|jpe?g|svg|gif|webp|psd|ai|fig|sketch|xd|indd|afdesign)$/i),
    documents: count(/\.(?:md|txt|docx?|pdf|pages|rtf)$/i),
    sheets: count(/\.(?:csv|xlsx?|numbers|tsv)$/i),
  }
}
