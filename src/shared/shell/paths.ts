/** Paths as shell lines write them. Only their text counts: nothing is looked up on disk. */

/** Where a shell line starts. Both folders are absolute. */
export type ShellPlace = { readonly folder: string; readonly home: string }

/**
 * Puts the home folder in the place of "~", "$HOME" or "${HOME}" at the start of a path, and "." in that of "$PWD",
 * which is the folder that the path leads from.
 */
export const expandHome = (path: string, home: string): string =>
  path.replace(/^(?:~|\$(?:HOME|PWD|\{HOME\}|\{PWD\}))(?=[\\/]|$)/, start =>
    start.includes('PWD') ? '.' : home,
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
  let whole = isAbsolute ? drive : start.replace(/\/$/, '')
  for (const step of steps.split('/')) {
    if (step === '..') whole = whole.slice(0, Math.max(drive.length, whole.lastIndexOf('/')))
    else if (step && step !== '.') whole += `/${step}`
  }
  return whole === drive ? `${drive}/` : whole
}

const DRIVE = /^[a-z]:/i

/** Whether a path, as it leads from a folder, is one of these places or lies in one. */
export const isInside = (
  path: string,
  { folder, home }: ShellPlace,
  places: readonly string[],
  { ignoresCase = false } = {},
): boolean => {
  const plain = (from: string, to: string) => {
    const whole = resolvePath(from, to)
    return ignoresCase ? whole.toLowerCase() : whole
  }
  const target = plain(folder, expandHome(path, home))
  return places.some(place => {
    const whole = plain(folder, place)
    return target === whole || target.startsWith(whole.endsWith('/') ? whole : `${whole}/`)
  })
}

/** Where a "cd" with these arguments leads. It stays when that can't be told before the line runs. */
export const cdTarget = ({ folder, home }: ShellPlace, args: readonly string[]): string => {
  const target = args.find(arg => !/^-[LPe@]+$/.test(arg))
  if (target === undefined) return home
  const path = expandHome(target, home)
  return path === '-' || /[$`*?]/.test(path) ? folder : resolvePath(folder, path)
}

/** A word without what may stand before a path in it: an option, a name, and the sign for a file's content. */
export const withoutOption = (word: string): string =>
  word.replace(/^(?:-{0,2}[\w-]+=|-[a-zA-Z](?=[~/]))?@?(?:file:\/\/)?/, '')
