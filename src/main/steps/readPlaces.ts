/** Which places agents may read: freely, once the person allowed it, or never. */
import { basename, dirname } from 'node:path'
import { isInside } from '../../shared/shell/paths'
import { reach } from '../../shared/shell/reach'
import { followLinks, type Ground, SCRATCH } from './places'
import { REFUSED } from './privatePlaces'
import type { Disk } from './scene'

/** A place that a step reads. */
export type ReadTarget = {
  /** Absolute. Whatever the shell puts in only as the line runs, such as the names for a "*", is still missing. */
  readonly path: string
  /** All that lies below it is read too. */
  readonly whole?: boolean
}

export type ReadVerdict =
  | { readonly refused: string }
  /** The folder to ask the person about. */
  | { readonly ask: string }

/** What stands in the way of reading these places; nothing when all are free to read or allowed. */
export const readVerdict = (
  targets: readonly ReadTarget[],
  ground: Ground,
  allowed: readonly string[],
): ReadVerdict | undefined => {
  const refused = targets.find(target => refusedPlace(target, ground))
  if (refused) return { refused: refused.path }
  const asked = targets
    .map(({ path }) => beyondLinks(knownPart(path), ground))
    .find(path => !ordinaryPlace(path, ground) && !allowedRead(path, ground, allowed))
  return asked === undefined ? undefined : { ask: readFolder(asked, ground) }
}

/** Where a path really leads that begins in a working folder, which may hold links to other places. */
const beyondLinks = (path: string, ground: Ground) =>
  isInside(path, ground, ground.roots, ground.disk) ? followLinks(path, ground.disk) : path

/** What the shell or a search replaces by names. */
const SIGNS = /[*?[{$`]/

/** A path without its pattern: the folder in which the shell looks for names. */
export const knownPart = (path: string): string => {
  const at = path.search(SIGNS)
  return at < 0 ? path : path.slice(0, path.lastIndexOf('/', at)) || '/'
}

/** Whether this is one of the owner's private stores, or a search through it. */
export const refusedPlace = (target: ReadTarget, ground: Ground): boolean => {
  const { home, disk } = ground
  const homes = new Set([home, followLinks(home, disk)])
  return [...new Set([target.path, followLinks(target.path, disk)])].some(
    way =>
      isSecretFile(way, ground) ||
      [...homes].some(folder => reachesPrivate({ ...target, path: way }, folder, disk)),
  )
}

const reachesPrivate = ({ path, whole }: ReadTarget, home: string, disk: Disk) => {
  const inHome = reach(path, home, disk)
  if (inHome === 'apart') return false
  const isExact = inHome === 'inside' && !whole && !SIGNS.test(path)
  // Most paths are told apart from all private ones by the first folder on their way.
  if (isExact && !FIRST_PARTS.has((path.split('/')[home.split('/').length] ?? '').toLowerCase())) return false
  // A search or a pattern finds only what is there. After too many questions nobody knows what that is.
  if (!isExact && disk.isSpent()) return true
  return REFUSED.some(name => {
    const place = `${home}/${name}`
    const way = reach(path, place, disk)
    if (way === 'apart' || (way === 'above' && !whole)) return false
    return isExact || disk.realPath(place) !== undefined
  })
}

const FIRST_PARTS = new Set(REFUSED.map(place => place.replace(/\/.*/, '').toLowerCase()))

/** Programs keep passwords and keys in such files. Those of the business are its own. */
const isSecretFile = (path: string, ground: Ground) =>
  /^\.env(?![\w-])/i.test(basename(path)) && !isInside(path, ground, ownFolders(ground), ground.disk)

/** The working folders, by all their names. */
const ownFolders = ({ roots, disk }: Ground) => [...roots, ...roots.map(root => followLinks(root, disk))]

/** Whether agents read here without asking. */
export const ordinaryPlace = (path: string, ground: Ground): boolean => {
  const { roots, disk } = ground
  // A link may lead out of a working folder, or into one.
  const real = followLinks(path, disk)
  if (real === path && isInside(path, ground, roots, disk)) return true
  if (isToolPlace(path, ground)) return true
  const scratch = [...SCRATCH, '/private/var/folders']
  const free = [...ownFolders(ground), ...scratch, ...scratch.map(folder => followLinks(folder, disk))]
  return isInside(real, ground, free, disk) || (real !== path && isToolPlace(real, ground))
}

/** Whether only installed programs, their packages and their caches lie here. */
export const isToolPlace = (path: string, ground: Ground): boolean =>
  PACKAGES.test(path) ||
  isInside(path, ground, [...SYSTEM, ...HOME_TOOLS.map(place => `${ground.home}/${place}`)], ground.disk)

const PACKAGES =
  /(?:^|[\\/])(?:node_modules|site-packages|dist-packages|\.venv|venv|__pypackages__|vendor[\\/]bundle)(?:[\\/]|$)/

const SYSTEM = [
  ...'/usr /bin /sbin /opt /System /Library /Applications /dev /etc /private/etc /nix C:/Windows'.split(' '),
  'C:/Program Files',
  'C:/Program Files (x86)',
]

/** Where tools keep their programs and caches in the home folder. */
const HOME_TOOLS =
  '.npm .cache .local/bin .local/lib .local/share/uv .local/share/pipx .local/share/virtualenvs .local/share/mise .local/pipx .pyenv .nvm .volta .fnm .cargo .rustup .bun .deno .rbenv .gem .asdf .yarn .pnpm-store .gradle .m2 go/pkg Library/Caches Library/pnpm Library/Python Library/Developer .swiftpm .conda miniconda3 anaconda3 .bundle .claude/projects .claude/plans .claude/skills .claude/plugins .claude/todos .claude/shell-snapshots'.split(
    ' ',
  )

/** Whether the person allowed reading here. The home folder stands only for the files right in it. */
export const allowedRead = (path: string, ground: Ground, allowed: readonly string[]): boolean => {
  const { home, disk } = ground
  const isHome = (folder: string) =>
    isInside(folder, ground, [home], disk) && isInside(home, ground, [folder], disk)
  return allowed.some(folder =>
    isHome(folder)
      ? isHome(path) || (isHome(dirname(path)) && !disk.isFolder(path))
      : isInside(path, ground, [folder], disk),
  )
}

/** The folder that the person is asked about for a read, and that their answer is kept for. */
export const readFolder = (path: string, { home, disk }: Ground): string => {
  const parts = path.split('/')
  const inHome = reach(path, home, disk) === 'inside'
  const top = parts.slice(0, inHome ? home.split('/').length + 1 : 3).join('/')
  return inHome && top === path && !disk.isFolder(path) ? home : top
}
