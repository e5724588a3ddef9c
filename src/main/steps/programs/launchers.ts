/** Programs that start another one out of a package, such as npx. Most of them fetch what isn't installed. */
import { packageDirs, pathFolders } from '../../runtimes/installFolders'
import { programName } from '../commandLine/commandWords'
import { resolvePath } from '../commandLine/paths'
import type { Ground } from '../scene'

/** With the word that says so, for programs that do other things too. */
const LAUNCHERS: readonly (readonly [names: RegExp, word?: RegExp])[] = [
  [/^(?:npx|bunx|pnpx|uvx)$/],
  [/^(?:npm|pnpm|yarn|bun)$/, /^(?:exec|dlx|x)$/],
  [/^(?:uv|poetry|pipenv|rye|pdm|deno|pipx|hatch|conda|volta)$/, /^run$/],
  [/^(?:mise|fnm)$/, /^(?:exec|x)$/],
]

/** The options whose value is the next word. */
const LAUNCHER_VALUES =
  /^(?:-[pCn]|--(?:package|with(?:-\w+)?|from|spec|python|project|directory|dir|env-file|extra|group|filter|workspace|prefix))$/

type Launch = {
  /** The launcher with its word, as in "npm exec". */
  readonly by: string
  /** What stands before the program's name. The options behind it are the program's. */
  readonly own: readonly string[]
  /** The words from the program on. */
  readonly started: readonly string[]
}

const launchOf = ([first, ...args]: readonly string[]): Launch | undefined => {
  const program = programName(first)
  const launcher = LAUNCHERS.find(([names]) => names.test(program))
  if (!launcher) return undefined
  let by = launcher[1] ? undefined : `${program} `
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    // This option is followed by a line for the shell.
    if (by && /^(?:-c|--call)$/.test(arg)) return { by, own: args, started: ['npx', ...args.slice(at)] }
    if (arg.startsWith('-')) {
      if (LAUNCHER_VALUES.test(arg) || (arg === '-w' && /^np[mx]$/.test(program))) at += 1
    } else if (by) return { by, own: args.slice(0, at), started: args.slice(at) }
    else if (launcher[1]?.test(arg)) by = `${program} ${arg}`
    else return undefined
  }
  return by === undefined ? undefined : { by, own: args, started: [] }
}

/** The words from the program on that launchers start in the end. */
export const launched = (words: readonly string[]): readonly string[] => {
  let left = words
  for (let times = 0; times < 3; times += 1) left = launchOf(left)?.started ?? left
  return left
}

/** The package that a command would fetch from the web to run it, since it isn't installed here. */
export const fetchedPackage = (words: readonly string[], ground: Ground): string | undefined => {
  const [first, ...args] = words
  const program = programName(first)
  const [sub = '', second = ''] = args
  if (program === 'uv' && sub === 'tool' && second === 'run')
    return fetchedPackage(['uvx', ...args.slice(2)], ground)
  if (CREATORS.test(`${program} ${sub}`))
    return args.find(
      (arg, at) =>
        at > 0 && !arg.startsWith('-') && !/^(?:-w|--(?:workspace|scope))$/.test(args[at - 1] ?? ''),
    )
  const { by = '', own = [] } = launchOf(words) ?? {}
  if (!FETCHERS.test(by) || own.some(arg => /^--(?:no|no-install|offline)$/.test(arg))) return undefined
  const option = program === 'uvx' ? /^--from$/ : /^(?:-p|--package|--spec)$/
  const named = own.flatMap((arg, at) => {
    const [, name = option.test(arg) ? own[at + 1] : undefined] =
      /^--(?:package|from|spec)=(.+)/.exec(arg) ?? []
    return name ? [name] : []
  })
  const [started, next = ''] = launched(words)
  const packages = named.length || !started || /^(?:-c|--call)$/.test(next) ? named : [started]
  return packages.find(name => !isInstalled(name, program, ground))
}

const FETCHERS = /^(?:(?:npx|bunx|pnpx|uvx) |npm (?:exec|x)|bun x|(?:pnpm|yarn|bun) dlx|pipx run)$/
/** These fetch a package that makes a new project. */
const CREATORS = /^(?:npm (?:create|init|innit)|(?:yarn|pnpm|bun) create)$/

/** A package's name without its version. */
export const bareName = (written: string): string => written.replace(/(?<=.)(?:@|[=<>~]=|\[).*$/s, '')

const isInstalled = (written: string, launcher: string, { folder, home, disk, places }: Ground): boolean => {
  // The path of a program, which is read like any other.
  if (/^(?:\.{0,2}\/|~|[$`])/.test(written)) return true
  const name = bareName(written)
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
