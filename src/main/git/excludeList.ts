/** The repository's own list of files that git leaves alone. Unlike ".gitignore", nobody else gets it. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { DATA_FOLDER, PRODUCT_NAME } from '../../shared/app/brand'
import { untouchedFiles } from '../agents/untouchedFiles'
import { repositoryOf } from '../files/gitSettings'
import { pathWithin, realPath } from '../files/isWithin'
import { DELETED } from '../files/project/deletedTexts'
import { readNote } from '../files/project/noteFiles'
import { readIfThere } from '../files/readFile'
import { gitEntries, tryGit } from './git'

/** Lists paths, given from a folder of the repository, so that no status shows them and no commit takes them. */
export const keepOutOfCommits = async (folder: string, paths: readonly string[]): Promise<void> => {
  const list = listFor(folder)
  if (!list) return
  await addMissing(
    list.file,
    paths.map(path => lineOf(list, path)),
  )
}

/** The paths that are listed that way, one by one. */
export const keptOutOfCommits = (folder: string): readonly string[] => {
  const list = listFor(folder)
  const start = list && lineOf(list, '')
  const lines = (list && readIfThere(list.file))?.split('\n') ?? []
  return lines.flatMap(line =>
    start && line.startsWith(start) ? line.slice(start.length).replaceAll(/\\(.)/g, '$1') : [],
  )
}

/**
 * Lists what Python leaves behind where its files run or packages are installed. Nobody wants that in a commit, and a project
 * in another language, or a young one, doesn't say so itself.
 */
export const keepPythonsOut = async (folder: string): Promise<void> => {
  const list = listFor(folder)
  if (list) await addMissing(list.file, PYTHONS)
}

const PYTHONS = ['__pycache__/', '.venv/']

/**
 * The same, and installed packages, for a repository that the app makes: it can't say itself yet what stays out, and what is
 * in its history once goes wherever it is pushed.
 */
export const keepInstalledOut = async (folder: string): Promise<void> => {
  const list = listFor(folder)
  if (list) await addMissing(list.file, [...PYTHONS, 'node_modules/'])
}

const lineOf = ({ prefix }: List, path: string): string => `/${escaped(prefix + path)}`

const escaped = (path: string): string => path.replaceAll(/[\\*?[ ]/g, String.raw`\$&`)

/**
 * Has git pass by what the app writes all day, wherever a project lies in the repository. Who wants to take such a file
 * along adds it by force; from then on git goes on with it.
 */
export const keepOwnListsOut = async (folder: string): Promise<void> => {
  const list = listFor(folder)
  if (!list) return
  // Where the board goes along, so do the sprints that its cards name.
  const takesBoard = (await tryGit(folder, ['ls-files', '--', `${DATA_FOLDER}/board.json`])) !== ''
  await addMissing(list.file, takesBoard ? OWN_PATTERNS.filter(line => line !== SPRINTS) : OWN_PATTERNS)
  if (takesBoard) await removeLine(list.file, SPRINTS)
  const others = ['ls-files', '-z', '--others', '--exclude-standard', '--', `${DATA_FOLDER}/notes`]
  const notes = await gitEntries(folder, others)
  await keepOutOfCommits(
    folder,
    notes.filter(path => readNote(join(folder, path))?.individual),
  )
}

/** Has git pass by a scratchpad that only the person sees, or offer it again now that it is shared. */
export const offerNote = async (folder: string, file: string, isOffered: boolean): Promise<void> => {
  const list = listFor(folder)
  const line = list && lineOf(list, pathWithin(folder, file) ?? '')
  if (line) await (isOffered ? removeLine(list.file, line) : addMissing(list.file, [line]))
  // What is staged is committed all the same.
  if (line && !isOffered) await tryGit(folder, ['reset', '-q', '--', file])
}

/**
 * Has git pass by what the app has put into a project's data folder and nobody has changed since. It writes what a pull or a
 * switch brings over ignored files, and would refuse to do so over new ones, even over the same.
 */
export const keepUntouchedOut = async (folder: string): Promise<void> => {
  const list = listFor(folder)
  if (!list) return
  const { paths: untouched, lead } = untouchedFiles(folder)
  const isComing =
    lead && (await tryGit(folder, ['ls-tree', '--name-only', '@{upstream}', '--', lead])) !== ''
  const before = readIfThere(list.file) ?? ''
  const heading = `# Made by ${PRODUCT_NAME} in /${list.prefix}${DATA_FOLDER}, and changed by nobody yet:`
  const lines = before.split('\n')
  const at = lines.indexOf(heading)
  if (at >= 0) {
    const own = lines
      .slice(at + 1)
      .findIndex(line => !line.startsWith(`/${escaped(list.prefix)}${DATA_FOLDER}/`))
    // The empty line keeps apart what others add.
    lines.splice(at, own < 0 ? lines.length : own + 2)
  }
  const paths = [...untouched, ...(isComing ? [lead] : [])].map(path => lineOf(list, path))
  const rest = lines.join('\n')
  const block = paths.length ? [heading, ...paths, '', ''].join('\n') : ''
  const after = block && rest && !rest.endsWith('\n') ? `${rest}\n${block}` : rest + block
  if (after === before) return
  mkdirSync(dirname(list.file), { recursive: true })
  writeFileSync(list.file, after)
}

/** The lists that the app writes in a project's data folder, as long as anything there changes. */
export const OWN_LISTS = ['board.json', 'sprints.json', 'claims.json', 'changelog.jsonl'] as const

/** Where the app keeps there what it had to move or replace. */
export const BACKUPS = 'backups'

const OWN_PATTERNS = [
  ...OWN_LISTS,
  DELETED,
  `${BACKUPS}/`,
  'board.backup-*.json',
  // What people attach to messages. The folder's own list of ignored files may go with a "git clean".
  'uploads/',
  // Beside whichever file is being written, or couldn't be read.
  '**/*.tmp',
  '**/*.part',
  '**/*.damaged-*',
].map(name => `**/${DATA_FOLDER}/${name}`)

const SPRINTS = `**/${DATA_FOLDER}/sprints.json`

const removeLine = async (file: string, line: string): Promise<void> => {
  const lines = (readIfThere(file) ?? '').split('\n')
  const kept = lines.filter(each => each.trimEnd() !== line)
  if (kept.length < lines.length) await writeFile(file, kept.join('\n'))
}

const addMissing = async (file: string, lines: readonly string[]): Promise<void> => {
  const known = (existsSync(file) ? await readFile(file, 'utf8') : '').split(/\r?\n/)
  const missing = lines.filter(line => !known.includes(line))
  if (!missing.length) return
  await mkdir(dirname(file), { recursive: true })
  await appendFile(file, `${known.at(-1) ? '\n' : ''}${missing.join('\n')}\n`)
}

/** The list, and the way from the repository's top down to a folder. */
type List = { readonly file: string; readonly prefix: string }

/** Nothing outside a repository. */
const listFor = (folder: string): List | undefined => {
  const repository = repositoryOf(folder)
  if (!repository) return undefined
  const { top, places } = repository
  const below = pathWithin(realPath(top) ?? top, realPath(folder) ?? folder)
  return { file: join(places.at(-1) ?? top, 'info', 'exclude'), prefix: below ? `${below}/` : '' }
}
