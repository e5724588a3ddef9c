/**
 * Touches: the paths that a card says it will change. From them alone it follows which cards may run side by side
 * and who holds a file. An entry that ends in "/" is a folder and stands for all that is in it.
 */
import { grouped } from '../basics/lists'
import type { BoardCard } from './board'

/** Files that many cards touch and that merge badly, in every project. */
const HOT_FILES = [
  'package.json',
  'package-lock.json',
  'npm-shrinkwrap.json',
  'yarn.lock',
  'pnpm-lock.yaml',
  'bun.lock',
  'bun.lockb',
  'Cargo.lock',
  'poetry.lock',
  'uv.lock',
  'Pipfile.lock',
  'Gemfile.lock',
  'composer.lock',
  'go.sum',
] as const

/** These change together, so any of them counts as "package.json". */
const LOCK_FAMILY: ReadonlySet<string> = new Set(HOT_FILES.slice(0, 7))

/** The end-to-end tests, which one card at a time may touch. */
const E2E = 'tests/e2e/'

/** What two cards share, in words; or that one of them lists no files, and so has to run alone. */
export type Overlap = { readonly on: string } | { readonly unknown: true }

type OverlapOptions = {
  /** The project's own hot files. */
  readonly hot?: readonly string[] | undefined
  /** Whose Touches often miss: their files count as the folders they are in. */
  readonly cautious?: { readonly a?: boolean; readonly b?: boolean }
}

/** Whether two cards' Touches overlap, and on what. */
export const overlap = (
  a: readonly string[] | undefined,
  b: readonly string[] | undefined,
  { hot, cautious }: OverlapOptions = {},
): Overlap | undefined => {
  const ours = workAreas(a, cautious?.a)
  const theirs = workAreas(b, cautious?.b)
  if (!ours.length || !theirs.length) return { unknown: true }

  for (const x of ours) {
    const y = theirs.find(other => meets(x, other))
    if (y !== undefined) return { on: isFolder(x) && !isFolder(y) ? y : x }
  }
  const hotEntries = workAreas(hotFiles(hot))
  const folder = hotEntries.find(
    entry => isFolder(entry) && [ours, theirs].every(paths => paths.some(path => meets(path, entry))),
  )
  if (folder !== undefined) return { on: folder }

  const hotNames = new Set(hotEntries.filter(entry => !isFolder(entry)).map(nameOf))
  const ourNames = new Set(ours.filter(path => !isFolder(path)).map(nameOf))
  const name = theirs
    .filter(path => !isFolder(path))
    .map(nameOf)
    .find(each => ourNames.has(each) && hotNames.has(each))
  if (name !== undefined) return { on: name }

  const testsToo = [ours, theirs].every(paths => paths.some(path => path.startsWith(E2E)))
  return testsToo ? { on: 'the e2e tests' } : undefined
}

const hotFiles = (own: readonly string[] = []): readonly string[] => [...new Set([...HOT_FILES, ...own])]

export type HotFileSuggestion = { readonly file: string; readonly cards: number }

/** The files that many pieces of work changed and that aren't hot yet, the most changed first. */
export const suggestHotFiles = (
  changed: readonly (readonly string[])[],
  own: readonly string[] | undefined,
  { min = 3, max = 5 } = {},
): readonly HotFileSuggestion[] => {
  const hot = [E2E, ...workAreas(hotFiles(own))]
  const isHot = (path: string): boolean =>
    hot.some(entry => (isFolder(entry) ? path.startsWith(entry) : entry === path || entry === lastPart(path)))
  const changes = grouped(
    changed.flatMap(files => workAreas(files)),
    path => path,
  )
  return Array.from(changes, ([file, { length }]) => ({ file, cards: length }))
    .filter(({ file, cards }) => cards >= min && !isHot(file))
    .toSorted((a, b) => b.cards - a.cards || a.file.localeCompare(b.file))
    .slice(0, max)
}

/** The files a running card keeps others from: its Touches, and what it claimed since. */
const claimsOf = ({ files = [], claims = [] }: BoardCard): readonly string[] => [
  ...new Set([...files, ...claims]),
]

/**
 * The running card that keeps a file from the asking one and those that run in one task with it. Of two that both
 * have the file, the one that started first keeps it; a card that waits for its agent keeps nothing from that agent.
 */
export const holderOf = (
  file: string,
  cards: readonly BoardCard[],
  askingId: string,
  hot?: readonly string[],
): BoardCard | undefined => {
  const headOf = (card: BoardCard): BoardCard => cards.find(({ id }) => id === card.bundledWith) ?? card
  const having = cards.filter(card => {
    const shared = card.column === 'doing' && overlap([file], claimsOf(card), { hot })
    return shared && 'on' in shared
  })
  const asking = cards.find(({ id }) => id === askingId)
  const ours = asking && headOf(asking)
  if (!ours) return having[0]
  const isOursToo = having.some(card => headOf(card) === ours)
  const startsFirst = (a: BoardCard, b: BoardCard): boolean =>
    a.startedAt === b.startedAt
      ? cards.indexOf(a) < cards.indexOf(b)
      : (a.startedAt ?? Infinity) < (b.startedAt ?? Infinity)
  return having.find(card => {
    const theirs = headOf(card)
    const isBehind = theirs.assignee !== undefined && theirs.assignee === ours.assignee
    return theirs !== ours && !isBehind && (!isOursToo || startsFirst(theirs, ours))
  })
}

/** The changed files that a card's Touches don't cover. */
export const touchMisses = (touches: readonly string[], changed: readonly string[]): readonly string[] => {
  const areas = workAreas(touches)
  const names = new Set(areas.filter(path => !isFolder(path)).map(nameOf))
  return changed.filter(file => !areas.some(area => meets(area, file)) && !names.has(nameOf(file)))
}

/** How many of an agent's runs changed files, and how many of those changed one outside the card's Touches. */
type TouchStats = { readonly cards: number; readonly missed: number }

/** Whether an agent's Touches miss so often that its cards count with whole folders. */
export const isCautious = (stats: TouchStats | undefined): boolean =>
  stats !== undefined && stats.cards >= 3 && stats.missed * 3 >= stats.cards

/** A path's last part; a folder's is its name. */
export const lastPart = (path: string): string => path.replace(/\/+$/, '').split('/').at(-1) ?? ''

/** Whether Touches name no single file, which keeps their card from running beside many others. */
export const onlyFolders = (touches: readonly string[]): boolean => {
  const areas = workAreas(touches)
  return areas.length > 0 && areas.every(isFolder)
}

/** Touches as they are compared: clean, each once. */
const workAreas = (files: readonly string[] = [], asFolders = false): readonly string[] => {
  const paths = files.map(file => file.trim().replace(/^\.\//, '').replace(/\*+$/, '')).filter(Boolean)
  return [...new Set(asFolders ? paths.map(folderOf) : paths)]
}

const isFolder = (path: string): boolean => path.endsWith('/')

/** A path's folder; a folder is its own, and a file at the top has none. */
const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1) || path

const meets = (a: string, b: string): boolean =>
  a === b || (isFolder(a) && b.startsWith(a)) || (isFolder(b) && a.startsWith(b))

const nameOf = (path: string): string => {
  const name = lastPart(path)
  return LOCK_FAMILY.has(name) ? 'package.json' : name
}
