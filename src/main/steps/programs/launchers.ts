/** Programs that start another one out of a package, such as npx. Most of them fetch what isn't installed. */
import { packageDirs, pathFolders } from '../../runtimes/installFolders'
import { programName } from '../commandLine/commandWords'
import { resolvePath } from '../commandLine/paths'
import type { Ground } from '../scene'

/** With the word that says so, for programs that do other things too. */
const LAUNCHERS: readonly (readonly [names: RegExp, word?: RegExp])[] = [
  [/^(?:npx|bunx|pnpx|uvx)$/],
  [/^(?:npm|pnpm|yarn|bun)$/, /^(?:exec|dlx|x)$/],
  [/^(?:uv|poetry|pipenv|rye|pdm|deno|pipx)$/, /^run$/],
]

const LAUNCHER_VALUES =
  /^(?:-[pC]|--(?:package|with(?:-\w+)?|from|spec|python|project|directory|dir|env-file|extra|group|filter))$/

/** The words from the program on that launchers start in the end. */
export const launched = (words: readonly string[]): readonly string[] => {
  let left = words
  for (let times = 0; times < 3; times += 1) {
    const [first, ...args] = left
    const launcher = LAUNCHERS.find(([names]) => names.test(programName(first)))
    if (!launcher || (launcher[1] && !launcher[1].test(args[0] ?? ''))) return left
    let at = launcher[1] ? 1 : 0
    for (; args[at]?.startsWith('-'); at += 1) {
      // This option is followed by a line for the shell.
      if (/^(?:-c|--call)$/.test(args[at] ?? '')) return ['npx', ...args.slice(at)]
      if (LAUNCHER_VALUES.test(args[at] ?? '')) at += 1
    }
    left = args.slice(at)
  }
  return left
}

/** The package that a command would fetch from the web to run it, since it isn't installed here. */
export const fetchedPackage = (words: readonly string[], ground: Ground): string | undefined => {
  const [first, ...args] = words
  const program = programName(first)
  const [sub = '', second = ''] = args
  if (program === 'uv' && sub === 'tool' && second === 'run')
    return fetchedPackage(['uvx', ...args.slice(2)], ground)
  if (CREATORS.test(`${program} ${sub}`)) return args.slice(1).find(arg => !arg.startsWith('-'))
  if (!FETCHERS.test(`${program} ${sub}`) || args.some(arg => /^--(?:no|no-install|offline)$/.test(arg)))
    return undefined
  const named = args.flatMap((arg, at) => {
    const [, name = PACKAGE_OPTION.test(arg) ? args[at + 1] : undefined] =
      /^--(?:package|from|spec)=(.+)/.exec(arg) ?? []
    return name ? [name] : []
  })
  const [started = ''] = launched(words)
  const packages = named.length ? named : started && started !== first ? [started] : []
  return packages.find(name => !isInstalled(name, program, ground))
}

const FETCHERS = /^(?:(?:npx|bunx|pnpx|uvx) |npm (?:exec|x)$|bun x$|(?:pnpm|yarn|bun) dlx$|pipx run$)/
const PACKAGE_OPTION = /^(?:-p|--package|--from|--spec)$/
/** These fetch a package that makes a new project. */
const CREATORS = /^(?:npm (?:create|init|innit)|(?:yarn|pnpm|bun) create)$/

const isInstalled = (written: string, launcher: string, { folder, home, disk, places }: Ground): boolean => {
  // The path of a program, which is read like any other.
  if (/^(?:\.{0,2}\/|~|[$`])/.test(written)) return true
  const name = written.replace(/(?<=.)(?:@|[=<>~]=|\[).*$/s, '')
  const above = folder.split('/').map((_, at, steps) => steps.slice(0, steps.length - at).join('/'))
  // A card's checkout may lack what the project has.
  if (
    [...above, ...places.own].some(place =>
      [`.bin/${name}`, name].some(path => disk.exists(`${place}/node_modules/${path}`)),
    )
  )
    return true
  const isPython = /^(?:uvx|pipx)$/.test(launcher)
  return [...pathFolders(process.env), ...packageDirs(home), `${home}/.local/bin`].some(place => {
    const path = resolvePath(place, name)
    // Of the programs for everyone, npx knows only those that came as packages.
    return disk.exists(path) && (isPython || /[\\/]node_modules[\\/]/.test(disk.followLinks(path)))
  })
}
