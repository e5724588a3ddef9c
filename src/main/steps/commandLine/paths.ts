/** Paths as shell lines write them. Only their text counts: nothing is looked up on disk. */

/** Whose shell it is: their home folder, which is absolute, and their login name. */
export type Person = { readonly home: string; readonly user: string }

/** Where a shell line starts. The folder is absolute. */
export type ShellPlace = Person & { readonly folder: string }

/** No system opens a longer path. A longer word of a command is text or code, and only its beginning may be one. */
export const LONGEST_PATH = 4096

/**
 * Puts the home folder in the place of "~", "$HOME" or "${HOME}" at the start of a path, and "." in that of "$PWD"
 * and "~+", which are the folder that the path leads from. "~name" is the home folder of whoever has that name.
 * "${HOME:-/tmp}" and the like count as the home folder, too.
 */
export const expandHome = (path: string, { home, user }: Person): string =>
  path.replace(
    /^(?:~(?:\+|([a-zA-Z_][\w.@-]*))?|\$(?:HOME|PWD|\{(?:HOME|PWD)(?:[^\w}][^}]*)?\}))(?=[\\/]|$)/,
    (start, name?: string) => {
      if (name === undefined) return /PWD|\+/.test(start) ? '.' : home
      if (name.toLowerCase() === user.toLowerCase()) return home
      return `${/^(?:[a-z]:)?[\\/]Users(?=[\\/])/i.exec(home)?.[0] ?? '/home'}/${name}`
    },
  )

/** A path as it leads from an absolute folder: absolute itself, and without "." and "..". */
export const resolvePath = (folder: string, path: string): string => {
  const isWindows = DRIVE.test(folder)
  // There, shells take both slashes, and name a drive "/c/" too.
  const given = isWindows ? path.replaceAll('\\', '/').replace(/^\/([a-z])(?=\/|$)/i, '$1:') : path
  const start = isWindows ? folder.replaceAll('\\', '/') : folder
  const [drive = ''] = isWindows ? (DRIVE.exec(given) ?? DRIVE.exec(start) ?? []) : []
  const steps = isWindows ? given.replace(DRIVE, '') : given
  const isAbsolute = given.startsWith('/') || steps !== given
  const whole = isAbsolute ? steps || '/' : `${start.slice(drive.length)}/${steps}`
  return drive + (DETOUR.test(whole) || !whole.startsWith('/') ? withoutDetours(whole) : whole)
}

const DETOUR = /\/\.{0,2}(?:\/|$)/

const withoutDetours = (path: string) => {
  const kept: string[] = []
  for (const step of path.split('/')) {
    if (step === '..') kept.pop()
    else if (step && step !== '.') kept.push(step)
  }
  return `/${kept.join('/')}`
}

const DRIVE = /^[a-z]:/i

/** Whether a path is one of these places or lies in one. All are as `resolvePath` gives them. */
export const isInside = (path: string, places: readonly string[], { ignoresCase = false } = {}): boolean =>
  places.some(place => {
    if (path.length > place.length && path[place.length] !== '/' && !place.endsWith('/')) return false
    return ignoresCase
      ? path.slice(0, place.length).toLowerCase() === place.toLowerCase()
      : path.startsWith(place)
  })

/** A path and the folders above it, the nearest first. */
export const above = (path: string): readonly string[] => {
  const parts = path.split('/')
  return parts.map((_, at) => parts.slice(0, parts.length - at).join('/')).filter(Boolean)
}

/** Where a "cd" with these arguments leads. It stays when that can't be told before the line runs. */
export const cdTarget = (place: ShellPlace, args: readonly string[]): string => {
  const { folder, home } = place
  const target = args.find(arg => !/^-[LPe@]+$/.test(arg))
  if (target === undefined) return home
  const path = expandHome(target, place)
  return path === '-' || /[$`*?]/.test(path) ? folder : resolvePath(folder, path)
}

/** A word without what may stand before a path in it: an option, a name, and the sign for a file's content. */
export const withoutOption = (word: string): string =>
  word.replace(/^(?:-{0,2}[\w-]+=|-[a-zA-Z](?=[~/]))?@?(?:file:\/\/)?/, '')
