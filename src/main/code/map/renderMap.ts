/** The map's text. It depends on nothing but the files, so the same code always gives the same bytes. */
import { posix } from 'node:path'
import { grouped, sum } from '../../../shared/basics/lists'
import { wordCount } from '../../../shared/basics/words'

export type FileFacts = { readonly purpose: string; readonly exports: readonly string[] }

const WORD_CAP = 4000
const PURPOSE_STEPS = [14, 12, 10, 8] as const

const HEAD = `# Codebase map

Every source file by folder: file — its purpose → what it exports (\`name()\` is a function). Generated from the code; a folder marked (files only) lists names alone.`

/** Makes the map coarser, one step at a time, until it is within the cap or no step is left. */
export const renderMap = (entries: ReadonlyMap<string, FileFacts>, cap = WORD_CAP): string => {
  const folders = foldersOf(entries)
  const sections = new Map<Folder, { readonly text: string; readonly words: number }>()
  let total = wordCount(HEAD)
  for (const step of steps(folders)) {
    for (const [folder, text] of step) {
      const words = wordCount(text)
      total += words - (sections.get(folder)?.words ?? 0)
      sections.set(folder, { text, words })
    }
    if (total <= cap) break
  }
  return `${[HEAD, ...folders.flatMap(folder => sections.get(folder)?.text || [])].join('\n\n')}\n`
}

type Folder = {
  readonly path: string
  readonly files: readonly (FileFacts & { readonly name: string })[]
  /** Of a folder of tests: its path up to the name that says so. */
  readonly testTree: string | undefined
}

/** The folders whose section changes, each with its new text. */
type Step = readonly (readonly [Folder, string])[]

function* steps(folders: readonly Folder[]): Generator<Step> {
  const [longest, ...shorter] = PURPOSE_STEPS
  const tests = folders.filter(({ testTree }) => testTree)
  const others = folders.filter(({ testTree }) => !testTree)
  yield folders.map(folder => [folder, full(folder, longest)])
  yield* reduced(tests)
  yield [...grouped(tests, ({ testTree = '' }) => testTree)].flatMap(([tree, ofTree]) =>
    rolledUp(tree, ofTree),
  )
  for (const words of shorter) yield others.map(folder => [folder, full(folder, words)])
  yield* reduced(leastExportsFirst(others, folders))
}

function* reduced(folders: readonly Folder[]): Generator<Step> {
  for (const form of [filesOnly, count]) {
    for (const folder of folders) yield [[folder, form(folder)]]
  }
}

const full = (folder: Folder, words: number): string => {
  const lines = folder.files.map(
    ({ name, purpose, exports }) =>
      `- ${name}${purpose && ` — ${shortened(purpose, words)}`}${exports.length ? ` → ${exports.join(', ')}` : ''}`,
  )
  return `${heading(folder)}\n\n${lines.join('\n')}`
}

const filesOnly = (folder: Folder): string =>
  `${heading(folder)} (files only)\n\n${folder.files.map(({ name }) => name).join(', ')}`

const count = (folder: Folder): string =>
  `${heading(folder)} (${folder.files.length} ${folder.files.length === 1 ? 'file' : 'files'})`

const rolledUp = (tree: string, folders: readonly Folder[]): Step => {
  if (folders.length < 2) return []
  const line = `## ${tree}/** (${sum(folders.map(({ files }) => files.length))} files)`
  return folders.map((folder, at) => [folder, at ? '' : line])
}

const heading = ({ path }: Folder): string => `## ${path === '.' ? '(root)' : path}`

const shortened = (purpose: string, most: number): string => {
  const words = purpose.replace(/…$/, '').split(' ')
  const kept = words.slice(0, most).join(' ')
  return words.length > most ? `${kept.replace(/[,;:.]$/, '')}…` : purpose
}

const TEST_TREE = /^(?:[^/]*\/)*?(?:tests?|__tests__|specs?|e2e|fixtures|bench|benchmarks?)(?=\/|$)/

const foldersOf = (entries: ReadonlyMap<string, FileFacts>): readonly Folder[] =>
  [...grouped([...entries].toSorted(byKey), ([path]) => posix.dirname(path))]
    .toSorted(byKey)
    .map(([path, files]) => ({
      path,
      files: files.map(([file, facts]) => ({ ...facts, name: posix.basename(file) })),
      testTree: TEST_TREE.exec(path)?.[0],
    }))

/** What exports the most is what agents look for, so it is reduced last. */
const leastExportsFirst = (folders: readonly Folder[], all: readonly Folder[]): readonly Folder[] => {
  const treeOf = ({ path }: Folder): string => path.split('/', 1).join()
  const exportsIn = ({ files }: Folder): number => sum(files.map(({ exports }) => exports.length))
  const inTree = new Map(
    [...grouped(all, treeOf)].map(([tree, ofTree]) => [tree, sum(ofTree.map(exportsIn))]),
  )
  return folders
    .map(folder => ({
      folder,
      tree: inTree.get(treeOf(folder)) ?? 0,
      each: exportsIn(folder) / folder.files.length,
    }))
    .toSorted((a, b) => a.tree - b.tree || a.each - b.each || b.folder.files.length - a.folder.files.length)
    .map(({ folder }) => folder)
}

const byKey = ([one]: readonly [string, unknown], [other]: readonly [string, unknown]): number =>
  one < other ? -1 : 1
