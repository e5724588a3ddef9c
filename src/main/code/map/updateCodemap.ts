/** One pass over a project's files, which parses only those whose text has changed. */
import { createHash } from 'node:crypto'
import { isRecord, isText } from '../../../shared/basics/shapes'
import { wordCount } from '../../../shared/basics/words'
import { inBatches } from '../../basics/inBatches'
import { pathWithin } from '../../files/isWithin'
import { isInPlace } from '../../files/projectPlace'
import { keepOutOfCommits } from '../../git/excludeList'
import { SCRIPT_FILE } from '../scripts'
import { exportsOf } from './exportsOf'
import { CACHE_FILE, MAP_FILE, readMapFile, writeMapFile } from './mapFiles'
import { purposeOf } from './purposeOf'
import { type FileFacts, renderMap } from './renderMap'
import { listFiles, sourceReader } from './sourceFiles'

/**
 * What one pass gives back: the text of the map, also when nothing had to be written, with figures
 * about it.
 */
export type MapSummary = {
  readonly map: string
  /** The paths that were parsed anew. */
  readonly parsed: readonly string[]
  /**
   * Counts only the files whose text could be used, not all that were listed.
   */
  readonly files: number
  readonly words: number
}

export const updateCodemap = async (root: string, dataDir: string): Promise<MapSummary> => {
  const cache = readCache(dataDir)
  const dataPath = pathWithin(root, dataDir)
  const readSource = sourceReader(root)
  const read = await inBatches(await listFiles(root, dataPath), async path => {
    const text = await readSource(path)
    return text === undefined ? [] : [[path, entryOf(path, text, cache.get(path))] as const]
  })
  const entries = new Map(read.flat())
  // `entryOf` hands back the cached object itself when the hash matches, so comparing by identity
  // tells which files were parsed. A copy made there would report every file as parsed and rewrite
  // the cache on each pass.
  const parsed = [...entries].filter(([path, entry]) => entry !== cache.get(path)).map(([path]) => path)
  const map = renderMap(entries)

  if (dataPath) {
    const own = [MAP_FILE, CACHE_FILE].map(name => `${dataPath}/${name}`)
    await keepOutOfCommits(root, own).catch(() => undefined) // The map is as good without it.
  }
  // A project that was deleted or moved meanwhile isn't made anew for its map.
  if (isInPlace(root) && map !== readMapFile(dataDir, MAP_FILE)) await writeMapFile(dataDir, MAP_FILE, map)
  // The sizes reveal deleted files. If nothing was parsed, every entry came from the cache, so
  // equal sizes mean the same set of files.
  if (isInPlace(root) && (parsed.length || entries.size !== cache.size)) {
    const saved = { version: CACHE_VERSION, files: Object.fromEntries(entries) }
    await writeMapFile(dataDir, CACHE_FILE, `${JSON.stringify(saved)}\n`)
  }
  return { map, parsed, files: entries.size, words: wordCount(map) }
}

/**
 * Every file gets a purpose, but only scripts are searched for exports; for others the list stays
 * empty.
 */
const parseFile = (file: string, text: string): FileFacts => ({
  purpose: purposeOf(text, file),
  exports: SCRIPT_FILE.test(file) ? exportsOf(text) : [],
})

/**
 * The hash covers only a file's text. When `purposeOf` or `exportsOf` come to give other results,
 * unchanged files keep their old facts until this number changes, which discards the whole cache.
 */
const CACHE_VERSION = 2

type Entry = FileFacts & { readonly hash: string }

const entryOf = (path: string, text: string, cached: Entry | undefined): Entry => {
  const hash = createHash('sha1').update(text).digest('hex')
  return cached?.hash === hash ? cached : { hash, ...parseFile(path, text) }
}

const readCache = (dataDir: string): ReadonlyMap<string, Entry> => {
  try {
    const saved: unknown = JSON.parse(readMapFile(dataDir, CACHE_FILE) ?? '')
    const files =
      isRecord(saved) && saved.version === CACHE_VERSION && isRecord(saved.files) ? saved.files : {}
    // A malformed entry is dropped alone, so only its file is parsed again. Text that isn't JSON
    // throws instead, and the pass starts with an empty cache.
    return new Map(Object.entries(files).flatMap(([path, entry]) => (isEntry(entry) ? [[path, entry]] : [])))
  } catch {
    return new Map() // All that it held can be worked out again.
  }
}

const isEntry = (entry: unknown): entry is Entry =>
  isRecord(entry) &&
  isText(entry.hash) &&
  isText(entry.purpose) &&
  Array.isArray(entry.exports) &&
  entry.exports.every(isText)
