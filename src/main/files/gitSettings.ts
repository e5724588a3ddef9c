/**
 * What a repository's own settings have git run as soon as anybody looks at its files or fetches. A clone never brings
 * any, but a folder that was unpacked or copied may.
 */
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isWithin, realPath } from './isWithin'
import { readIfThere } from './readFile'

/** In lines for the person. What runs only at a commit or a switch, as most hooks do, isn't among them. */
export const gitBrings = (folder: string): readonly string[] => {
  const { top, places } = repositoryOf(folder) ?? { top: folder, places: [] }
  const lines = places.flatMap(place => {
    const text = settingsIn(place)
    const hookFolders = [join(place, 'hooks'), ...valuesIn(text, /hookspath/).map(path => resolve(top, path))]
    return [
      ...valuesIn(text, RUNS)
        .filter(value => !HARMLESS.test(value))
        .map(value => `A command that git runs by itself: ${value}`),
      ...(READS_MORE.test(text) ? ['Settings for git from another file, which can start commands'] : []),
      ...(IS_COMMAND.test(text) ? ['An address for git that is a command'] : []),
      ...hookFolders.flatMap(hooks =>
        HOOKS.filter(name => existsSync(join(hooks, name))).map(name => `A hook that git runs: ${name}`),
      ),
    ]
  })
  return [...new Set(lines)]
}

const settingsIn = (place: string): string =>
  ['config', 'config.worktree'].map(name => readIfThere(join(place, name)) ?? '').join('\n')

/**
 * The folders among a checkout's own files whose hooks git runs, at its top. Husky's is one of them before it is set up,
 * too: an install does that. `own` are git's folders, to which no clone brings any.
 */
export const broughtHooks = (
  folder: string,
):
  | { readonly top: string; readonly folders: readonly string[]; readonly own: readonly string[] }
  | undefined => {
  const repository = existsSync(folder) ? repositoryOf(folder) : undefined
  if (!repository) return undefined
  const { top, places } = repository
  const set = places
    .flatMap(place => valuesIn(settingsIn(place), /hookspath/))
    // Husky's own folder only leads on to the project's.
    .map(path => resolve(top, path.replace(/[\\/]_$/, '')))
    .filter(path => isWithin(top, path) && !isWithin(join(top, '.git'), path))
  return {
    top,
    folders: [...new Set([join(top, '.husky'), ...set])],
    own: places.map(place => join(place, 'hooks')),
  }
}

/** Where a branch, or else the one that is checked out, takes its news from: a remote or an address, and what is there. */
export const upstreamIn = (
  folder: string,
  branch?: string,
): { readonly remote: string; readonly merge: string } | undefined => {
  const { places = [] } = (existsSync(folder) && repositoryOf(folder)) || {}
  const [own = ''] = places
  const name = branch ?? /^ref: refs\/heads\/(.+)/.exec(readIfThere(join(own, 'HEAD')) ?? '')?.[1]
  const sections = places.flatMap(place => settingsIn(place).split(/^(?=[ \t]*\[)/m))
  const section = sections.find(each => each.trimStart().startsWith(`[branch "${name}"]`)) ?? ''
  const [[remote], [merge]] = [valuesIn(section, /remote/), valuesIn(section, /merge/)]
  return remote && merge ? { remote, merge } : undefined
}

/** The addresses that the repository which a folder is in has for one of its remotes, or for all. */
export const remoteAddresses = (folder: string, remote?: string): readonly string[] => {
  const { places = [] } = (existsSync(folder) && repositoryOf(folder)) || {}
  return [...new Set(places)]
    .flatMap(place => settingsIn(place).split(/^(?=[ \t]*\[)/m))
    .filter(section =>
      section.trimStart().startsWith(`[remote "${remote === undefined ? '' : `${remote}"]`}`),
    )
    .flatMap(section => valuesIn(section, /(?:push)?url/))
}

/** Any of these may stand behind another one on its line. */
const RUNS =
  /clean|smudge|process|textconv|external|command|program|sshcommand|gitproxy|askpass|uploadpack|fsmonitor|alternaterefscommand|recentobjectshook|helper|update/

const READS_MORE = /\[\s*include(?:if)?\b/i
const IS_COMMAND = /\bext::|(?:^|[\s\]])vcs[ \t]*=/i

/** What people and well-known tools set there: switches, names of git's own helpers, large files, and another key. */
const HARMLESS = new RegExp(
  [
    /[\w-]*/,
    /git-lfs [\w %-]+/,
    /ssh(?: +(?:-i *[\w~./@-]+|-o *(?:identitiesonly|addkeystoagent)=\w+|-F *\/dev\/null|-p *\d+))*/,
  ]
    .map(({ source }) => `^(?:${source})$`)
    .join('|'),
  'i',
)

const HOOKS = ['reference-transaction', 'post-index-change']

const valuesIn = (text: string, names: RegExp): readonly string[] =>
  Array.from(
    text.matchAll(new RegExp(`(?:^|[\\s\\]])(?:${names.source})[ \\t]*=((?:\\\\\\r?\\n|.)*)`, 'gim')),
    // It may go on in the next line.
    ([, value = '']) => value.replaceAll(/\\\r?\n|\\?"/g, '').trim(),
  )

type Repository = { readonly top: string; readonly places: readonly string[] }

/**
 * The top of the checkout that a folder is in, and where git keeps its settings: what belongs to the checkout alone, then
 * what all have in common. Nothing outside a repository. Starting git holds up the engine, so nobody asks it there.
 */
export const repositoryOf = (folder: string): Repository | undefined => {
  const found = repositoryAbove(folder)
  // Git looks upwards from where a link leads.
  const real = found ? folder : (realPath(folder) ?? folder)
  return real === folder ? found : repositoryAbove(real)
}

const repositoryAbove = (folder: string): Repository | undefined => {
  const inside = join(folder, '.git')
  // In a further checkout this is a file, which names the place.
  const link = readIfThere(inside)
  const own = link === undefined ? inside : resolve(folder, link.replace(/^gitdir: /, '').trimEnd())
  if (existsSync(join(own, 'HEAD')))
    return { top: folder, places: [own, resolve(own, readIfThere(join(own, 'commondir'))?.trimEnd() ?? '')] }
  // Git also takes a folder for a repository that only looks like the inside of one.
  if (existsSync(join(folder, 'HEAD')) && existsSync(join(folder, 'objects')))
    return { top: folder, places: [folder] }
  return dirname(folder) === folder ? undefined : repositoryAbove(dirname(folder))
}
