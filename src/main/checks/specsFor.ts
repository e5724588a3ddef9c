/** Which end-to-end specs a change may touch. */
import { join, posix } from 'node:path'
import { ANY_TEXT, textInFolderSoon } from '../files/inFolder'
import { walkFiles } from '../files/walkFiles'
import { isSourceFile, isTestFile } from './filePaths'
import { isInSpecFolder, type CheckedProject } from './project'

/** The specs that changed themselves, then those that name changed files, the one that names most first. */
export const specsFor = async (
  project: CheckedProject,
  changed: readonly string[],
): Promise<readonly string[]> => {
  const specs = await allSpecs(project)
  const direct = changed.filter(file => specs.includes(file))
  const sources = changed.filter(file => isSourceFile(file) && !isInSpecFolder(project, file))
  const named = await stemsNamed(project.folder, specs, stemsOf(sources))

  // A name that many specs hold says nothing about any of them.
  const mentions = tally(named.flatMap(({ stems }) => stems))
  const isTelling = (stem: string): boolean => (mentions.get(stem) ?? 0) <= Math.max(3, specs.length / 4)
  const scored = named
    .map(({ spec, stems }) => ({ spec, score: stems.filter(isTelling).length }))
    .filter(({ spec, score }) => score > 0 && !direct.includes(spec))
    .toSorted((one, other) => other.score - one.score)
  return [...direct, ...scored.map(({ spec }) => spec)]
}

/** In the order of their paths. */
const allSpecs = async ({ folder, e2e }: CheckedProject): Promise<readonly string[]> => {
  const specFolder = e2e?.specFolder
  if (specFolder === undefined) return e2e?.listed ?? []
  const files = await walkFiles(join(folder, specFolder), { isSkipped: name => name === 'node_modules' })
  return files
    .filter(isTestFile)
    .map(file => posix.join(specFolder, file))
    .toSorted()
}

const COMMON_STEMS = new Set(['index', 'main', 'types', 'utils', 'common', 'styles'])

/** The names of files without their endings, as far as they may stand for something. */
const stemsOf = (files: readonly string[]): readonly string[] =>
  [...new Set(files.map(file => posix.parse(file).name))].filter(
    stem => stem.length >= 4 && !COMMON_STEMS.has(stem),
  )

type Naming = { readonly spec: string; readonly stems: readonly string[] }

const stemsNamed = async (
  folder: string,
  specs: readonly string[],
  stems: readonly string[],
): Promise<readonly Naming[]> => {
  if (!stems.length) return []
  const words = stems.map(stem => ({ stem, word: wholeWord(stem) }))
  const named: Naming[] = []
  for (const spec of specs) {
    // One that can't be read still has its name.
    const text = (await textInFolderSoon(folder, spec, ANY_TEXT)) ?? ''
    const name = posix.basename(spec)
    const found = words.filter(
      ({ stem, word }) => name.startsWith(`${stem.toLowerCase()}.`) || word.test(text),
    )
    named.push({ spec, stems: found.map(({ stem }) => stem) })
  }
  return named
}

const wholeWord = (word: string): RegExp => new RegExp(`(?<!\\w)${word.replaceAll(/\W/g, '\\$&')}(?!\\w)`)

const tally = (words: readonly string[]): ReadonlyMap<string, number> => {
  const counts = new Map<string, number>()
  for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1)
  return counts
}
