/** The map's text. It depends on nothing but the files, so the same code always gives the same bytes. */
import { posix } from 'node:path'
import { grouped, sum } from '../../../shared/basics/lists'

export type FileFacts = { readonly purpose: string; readonly exports: readonly string[] }

const WORD_CAP = 4000
/** What a word of plain text takes, with its space. Paths and code have few spaces, so they are counted by that, too. */
const WORD_LENGTH = 6
/** What stands around a name, a purpose and a list of exports. */
const MARKS = 3
const PURPOSE_STEPS = [14, 12, 10, 8] as const

const HEAD = `# Codebase map

Every source file by folder: file — its purpose → what it exports (\`name()\` is a function). Generated from the code; a folder marked (files only) lists names alone.`

/** Makes the map coarser, one step at a time, until it is within the cap or no step is left. */
export const renderMap = (entries: ReadonlyMap<string, FileFacts>, cap = WORD_CAP): string => {
  const folders = foldersOf(entries)
  const sections = new Map<Folder, Section>()
  let total = HEAD.length
  for (const step of steps(folders)) {
    for (const [folder, section] of step) {
      total += section.length - (sections.get(folder)?.length ?? 0)
      sections.set(folder, section)
    }
    if (total <= cap * WORD_LENGTH) break
  }
  return `${[HEAD, ...folders.flatMap(folder => sections.get(folder)?.text() || [])].join('\n\n')}\n`
}

/** Most sections of a large project's map give way to a coarser one, so a text is only written once it stays. */
type Section = { readonly length: number; readonly text: () => string }

type File = FileFacts & {
  readonly name: string
  /** How long the list of its exports is. */
  readonly exported: number
}

type Folder = {
  readonly path: string
  readonly files: readonly File[]
  /** Of a folder of tests: its path up to the name that says so. */
  readonly testTree: string | undefined
}

/** The folders whose section changes, each with its new one. */
type Step = readonly (readonly [Folder, Section])[]

function* steps(folders: readonly Folder[]): Generator<Step> {
  const [longest, ...shorter] = PURPOSE_STEPS
  const tests = folders.filter(({ testTree }) => testTree)
  const others = folders.filter(({ testTree }) => !testTree)
  yield folders.map(folder => [folder, full(folder, longest)])
  yield* reduced(tests)
  yield [...grouped(tests, ({ testTree = '' }) => testTree)].flatMap(([tree, ofTree]) =>
    rolledUp(tree, ofTree),
  )
  const alike = alikeProjects(others)
  for (const tree of new Set(alike.values())) {
    yield rolledUp(
      tree,
      others.filter(folder => alike.get(folder) === tree),
    )
  }
  const sources = others.filter(folder => !alike.has(folder))
  for (const words of shorter) yield sources.map(folder => [folder, full(folder, words)])
  yield* reduced(leastExportsFirst(sources, folders))
  // A folder of many projects, such as the person's home, keeps to the cap only so.
  const trees = grouped(folders, treeOf)
  for (const tree of new Set(leastExportsFirst(folders, folders).map(treeOf))) {
    yield rolledUp(tree, trees.get(tree) ?? [])
  }
}

function* reduced(folders: readonly Folder[]): Generator<Step> {
  for (const form of [filesOnly, count]) {
    for (const folder of folders) yield [[folder, form(folder)]]
  }
}

const full = (folder: Folder, most: number): Section => ({
  length:
    heading(folder).length +
    sum(
      folder.files.map(
        ({ name, purpose, exported }) =>
          name.length + MARKS + lengthIn(shortened(purpose, most).length) + lengthIn(exported),
      ),
    ),
  text: () => {
    const lines = folder.files.map(
      ({ name, purpose, exports }) =>
        `- ${name}${purpose && ` — ${shortened(purpose, most)}`}${exports.length ? ` → ${exports.join(', ')}` : ''}`,
    )
    return `${heading(folder)}\n\n${lines.join('\n')}`
  },
})

/** What isn't there needs no marks. */
const lengthIn = (length: number): number => (length ? length + MARKS : 0)

const filesOnly = (folder: Folder): Section => {
  const head = `${heading(folder)} (files only)`
  return {
    length: head.length + sum(folder.files.map(({ name }) => name.length + 2)),
    text: () => `${head}\n\n${folder.files.map(({ name }) => name).join(', ')}`,
  }
}

const count = (folder: Folder): Section =>
  line(`${heading(folder)} (${folder.files.length} ${folder.files.length === 1 ? 'file' : 'files'})`)

const line = (text: string): Section => ({ length: text.length, text: () => text })

const rolledUp = (tree: string, folders: readonly Folder[]): Step => {
  if (folders.length < 2) return []
  const whole = `## ${tree}/** (${sum(folders.map(({ files }) => files.length))} files)`
  return folders.map((folder, at) => [folder, line(at ? '' : whole)])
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
      files: files.map(([file, facts]) => {
        const name = posix.basename(file)
        return { ...facts, name, exported: facts.exports.join(', ').length }
      }),
      testTree: TEST_TREE.exec(path)?.[0],
    }))

/** So many folders side by side, each as small as this and with the same files in it, are examples of something. */
const MANY_PROJECTS = 10
const SMALL_PROJECT = 15

/** The folders of many small projects that look alike, such as an example for each case; each by what holds them all. */
const alikeProjects = (folders: readonly Folder[]): ReadonlyMap<Folder, string> => {
  const below = new Map<string, Map<string, string[]>>()
  for (const { path, files } of folders) {
    const parts = path.split('/')
    for (const at of parts.keys()) {
      if (at === 0) continue
      const [holder, project = ''] = [parts.slice(0, at).join('/'), parts[at]]
      const within = parts.slice(at + 1).join('/')
      const projects = below.get(holder) ?? new Map<string, string[]>()
      const held = projects.get(project) ?? []
      for (const { name } of files) held.push(`${within}/${name}`)
      below.set(holder, projects.set(project, held))
    }
  }
  const holders = new Set([...below].flatMap(([holder, projects]) => (areAlike(projects) ? holder : [])))
  return new Map(
    folders.flatMap(folder => {
      const parts = folder.path.split('/')
      const holder = parts.map((_, at) => parts.slice(0, at).join('/')).find(path => holders.has(path))
      return holder === undefined ? [] : [[folder, holder] as const]
    }),
  )
}

/** Whether most of their files are in several of them by the same name. */
const areAlike = (projects: ReadonlyMap<string, readonly string[]>): boolean => {
  const files = [...projects.values()].flat()
  if (projects.size < MANY_PROJECTS || files.length > projects.size * SMALL_PROJECT) return false
  const shared = [...grouped(files, file => file).values()].filter(same => same.length >= projects.size / 4)
  return sum(shared.map(same => same.length)) > files.length / 2
}

/** The folder at the project's top that a folder is in. */
const treeOf = ({ path }: Folder): string => path.split('/', 1).join()

/** What exports the most is what agents look for, so it is reduced last. */
const leastExportsFirst = (folders: readonly Folder[], all: readonly Folder[]): readonly Folder[] => {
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
