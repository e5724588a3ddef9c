/** Which places agents may read: freely, once the person allowed it, or never. */
import { dirname } from 'node:path'
import { above, isInside, resolvePath } from '../commandLine/paths'
import { knownPart, reach } from '../commandLine/reach'
import { ENVIRONMENT, REFUSED } from './privatePlaces'
import type { Ground } from '../scene'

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
  const { places, disk } = ground
  const folders = allowed.map(folder => resolvePath(ground.folder, folder))
  for (const target of targets) {
    const known = knownPart(target.path)
    // A working folder may hold links to other places.
    const path = isInside(known, places.own, disk) ? disk.followLinks(known) : known
    const isOrdinary = ordinaryPlace(path, ground)
    const others = isOrdinary ? places.othersWithin : places.otherProjects
    // Leave to read a folder is none for the other projects in it.
    const project = others.find(each => isInside(path, [each], disk))
    const counting = project === undefined ? folders : folders.filter(each => isInside(each, [project], disk))
    const isFree = isOrdinary && project === undefined
    if (!isFree && !allowedRead(path, ground, counting)) return { ask: project ?? readFolder(path, ground) }
    const named = path + target.path.slice(known.length)
    const below = others.find(each => {
      const way = reach(named, each, disk)
      return (way === 'inside' || (way === 'above' && target.whole)) && !folders.includes(each)
    })
    if (below !== undefined) return { ask: below }
  }
  return undefined
}

/** Whether all these places lie in the working folders, also by their links. */
export const staysInOwn = (targets: readonly ReadTarget[], { places, disk }: Ground): boolean =>
  targets.every(({ path }) => isInside(disk.followLinks(knownPart(path)), places.own, disk))

/** Whether this is one of the owner's private stores, or a search through it. */
export const refusedPlace = ({ path, whole }: ReadTarget, ground: Ground): boolean => {
  const isRefused = (way: string) =>
    isSecretFile(way, ground) ||
    ENVIRONMENT.test(way) ||
    isOthersConversation({ path: way, whole }, ground) ||
    ground.places.homes.some(home => reachesPrivate({ path: way, whole }, home, ground))
  const real = ground.disk.followLinks(path)
  return isRefused(path) || (real !== path && isRefused(real))
}

const isOthersConversation = ({ path, whole }: ReadTarget, { places, disk }: Ground): boolean =>
  places.conversations.some(place => {
    const way = reach(path, place, disk)
    if (way === 'inside') return !places.isOwnConversation(path.slice(place.length + 1).replace(/\/.*/s, ''))
    return way === 'above' && whole === true && disk.exists(place)
  })

const reachesPrivate = ({ path, whole }: ReadTarget, home: string, { disk, allowance }: Ground) => {
  const inHome = reach(path, home, disk)
  if (inHome === 'apart') return false
  const known = knownPart(path)
  // Most paths are told apart from all private ones by the first folder on their way.
  const [first] = known.slice(home.length + 1).split('/', 1)
  if (first && !FIRST_PARTS.has(first.toLowerCase())) return false
  allowance.spend('path', 2 * REFUSED.length)
  allowance.spend('pathCharacter', REFUSED.length * path.length)
  const isExact = inHome === 'inside' && !whole && known === path
  return REFUSED.some(name => {
    const place = `${home}/${name}`
    const way = reach(path, place, disk)
    if (way === 'apart' || (way === 'above' && !whole)) return false
    // A search or a pattern finds only what is there.
    return isExact || disk.exists(place)
  })
}

const FIRST_PARTS = new Set(REFUSED.map(place => place.replace(/\/.*/, '').toLowerCase()))

/** Programs keep passwords and keys in such files. Those of the business are its own. */
const isSecretFile = (path: string, { places, disk }: Ground) =>
  /^\/\.env(?![\w-])(?!.*\.(?:example|sample|template)$)/i.test(path.slice(path.lastIndexOf('/'))) &&
  !isInside(path, places.own, disk)

/** Whether agents read here without asking. */
const ordinaryPlace = (path: string, ground: Ground): boolean => {
  const { places, disk } = ground
  // A link may lead out of a working folder, or into one.
  const real = disk.followLinks(path)
  return isInside(real, places.readable, disk) || isToolPlace(path, ground) || isToolPlace(real, ground)
}

/** Whether only installed programs, their packages and their caches lie here. */
export const isToolPlace = (path: string, { places, disk }: Ground): boolean =>
  PACKAGES.test(path) || isInside(path, places.tools, disk)

const PACKAGES =
  /(?:^|[\\/])(?:node_modules|site-packages|dist-packages|\.venv|venv|__pypackages__|vendor[\\/]bundle)(?:[\\/]|$)/

/** Whether the person allowed reading here. The home folder stands only for the files right in it. */
const allowedRead = (path: string, ground: Ground, allowed: readonly string[]): boolean => {
  const { home, disk } = ground
  const isHome = (folder: string) => folder.length === home.length && isInside(folder, [home], disk)
  return allowed.some(folder =>
    isHome(folder)
      ? isHome(path) || (isHome(dirname(path)) && !disk.isFolder(path))
      : isInside(path, [folder], disk),
  )
}

/**
 * The folder that the person is asked about for a read, and that their answer is kept for. One with a history of its own
 * is asked about alone.
 */
const readFolder = (path: string, ground: Ground): string => {
  const { home, disk } = ground
  const repository = above(path).find(each => each !== home && disk.exists(`${each}/.git`))
  if (repository !== undefined && reach(repository, home, disk) === 'inside') return repository
  const parts = path.split('/')
  const inHome = reach(path, home, disk) === 'inside'
  const top = parts.slice(0, inHome ? home.split('/').length + 1 : 3).join('/')
  return inHome && top === path && !disk.isFolder(path) ? home : top
}
