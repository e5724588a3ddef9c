/** The steps that put code from elsewhere among a project's own files, where nothing tells later that it came from there. */
import { repositoryPlace, isSamePlace } from '../../../shared/permissions/webHosts'
import { remoteAddresses, repositoryOf } from '../../files/gitSettings'
import { commandWords, programName } from '../commandLine/commandWords'
import { gitFolder, gitSubcommand } from '../commandLine/gitSubcommand'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../commandsOf'
import { copied } from '../places/changedPaths'
import { wholePath } from '../places/places'
import type { Ground, StepInput } from '../scene'
import { launched } from './launchers'
import { programArguments, valuesOf } from './programArguments'

/** Code that a step brings in. */
export type Bringing = {
  /** The folder that it comes into, or the very file or folder when it `isWhole`. */
  readonly place: string
  readonly isWhole?: boolean
  /** Where it comes from, as the command names it: "github.com/shop/site". */
  readonly from?: string | undefined
  /** It is copied or moved from here. That only counts when this place isn't trusted itself. */
  readonly source?: string
  /** Git makes a repository for it, in which the person may have worked before. */
  readonly mayBeOwn?: boolean
  /** Git fetches it into this folder's repository, unless that fails. */
  readonly isFetched?: boolean
  /** It is a pull request, which anybody can open. One from a branch of the repository itself is the team's own. */
  readonly isPullRequest?: boolean
}

export const broughtBy = (input: StepInput, ground: Ground): readonly Bringing[] =>
  commandsOf(input, ground).flatMap(command => {
    const here = whereItRuns(command, ground)
    const [first, ...args] = launched(commandWords(command.words))
    const program = programName(first)
    if (program === 'git') return byGit(args, here)
    if (program === 'gh') return byGh(args, here)
    if (COPIES.test(program)) return byCopy(args, here)
    const into = UNPACKS.find(([programs]) => programs.test(program))?.[1](args)
    return into === undefined || command.piped?.some(packsOwn) ? [] : [{ place: wholePath(into, here) }]
  })

const byGit = (args: readonly string[], ground: Ground): readonly Bringing[] => {
  const at = gitSubcommand(args)
  const folder = gitFolder(args.slice(0, at), ground.folder)
  const given = programArguments(args.slice(at + 1), 'P:s:X:j:o:m:b:', GIT_VALUES)
  const [first = '', second = ''] = given.plain
  switch (args[at]) {
    case 'submodule':
      // Their paths lead from the top, wherever git runs.
      return /^(?:add|update)$/.test(first)
        ? [{ place: repositoryOf(folder)?.top ?? folder, mayBeOwn: true }]
        : []
    case 'subtree': {
      const [prefix] = valuesOf(given, 'P', 'prefix')
      if (!prefix || !/^(?:add|pull|merge)$/.test(first)) return []
      return [
        { place: wholePath(prefix, { ...ground, folder }), isWhole: true, from: repositoryPlace(second) },
      ]
    }
    case 'pull':
    case 'fetch': {
      if (isElsewhere(first, folder, ground))
        return [{ place: folder, isWhole: true, isFetched: true, from: repositoryPlace(first) }]
      return given.plain.flatMap(ref => {
        const [, number] = /^\+?(?:refs\/)?pull\/(\d+)\//.exec(ref) ?? []
        return number ? [pullRequest(number, folder)] : []
      })
    }
    default:
      return []
  }
}

const byGh = (args: readonly string[], { folder }: Ground): readonly Bringing[] => {
  const { plain } = programArguments(args, 'R:b:', ['repo', 'branch'])
  const [action = '', named = ''] = plain[0] === 'pr' ? plain.slice(1) : plain
  return /^(?:checkout|co)$/.test(action) ? [pullRequest(named, folder)] : []
}

const pullRequest = (named: string, folder: string): Bringing => ({
  place: folder,
  isFetched: true,
  isPullRequest: true,
  from: `pull request ${/(?:^|\/pull\/)(\d+)/.exec(named)?.[1] ?? named}`.trim(),
})

const GIT_VALUES =
  'prefix message strategy strategy-option jobs depth deepen upload-pack server-option refmap branch name reference'.split(
    ' ',
  )

/** Whether git is given an address in the place of a remote's name, and it is none of the repository's own. */
const isElsewhere = (address: string, folder: string, ground: Ground) => {
  if (!/[:/\\$]|^\.+$/.test(address)) return false
  ground.allowance.spend('question', CALLS_TO_FIND)
  const place = repositoryPlace(address)
  if (place !== undefined)
    return !remoteAddresses(folder).some(known => isSamePlace(repositoryPlace(known), place))
  if (remoteAddresses(folder, address).length) return false
  const shared = (path: string) => repositoryOf(path)?.places.at(-1)
  return shared(wholePath(address, { ...ground, folder })) !== shared(folder)
}

const CALLS_TO_FIND = 8

const COPIES = /^(?:cp|mv|ln|rsync|ditto|install)$/

const byCopy = (args: readonly string[], here: Ground): readonly Bringing[] => {
  const changed = copied(args)
  const target = wholePath(changed.at(-1)?.path ?? '.', here)
  return changed.slice(0, -1).map(({ path }) => {
    const source = wholePath(path, here)
    // "tool/." and "tool/*" mean all that is in it.
    const isContents = /(?:^|\/)(?:\.|\*)?$/.test(path)
    const place = isContents || !here.disk.isFolder(target) ? target : `${target}/${programName(source)}`
    return { place, isWhole: true, source }
  })
}

/** What unpacks archives or checks out from other systems than git, and into which folder; nothing when it only looks. */
const UNPACKS: readonly (readonly [
  programs: RegExp,
  into: (args: readonly string[]) => string | undefined,
])[] = [
  [
    /^(?:bsd|g)?tar$/,
    ([mode = '', ...others]) => {
      const given = programArguments([/^\w/.test(mode) ? `-${mode}` : mode, ...others], 'f:C:T:X:b:', [
        'file',
        'directory',
      ])
      const unpacks = given.options.some(({ name }) => /^(?:x|extract|get)$/.test(name))
      return unpacks ? (valuesOf(given, 'C', 'directory').at(-1) ?? '.') : undefined
    },
  ],
  [
    /^unzip$/,
    args => {
      const given = programArguments(args, 'd:P:')
      const looks = given.options.some(({ name }) => /^[lptvzZ]$/.test(name))
      return looks || !given.plain.length ? undefined : (valuesOf(given, 'd')[0] ?? '.')
    },
  ],
  [
    /^(?:7z[azr]?|7zz|unrar|rar)$/,
    ([mode = '', ...others]) =>
      /^[xe]$/.test(mode) ? (others.find(arg => arg.startsWith('-o'))?.slice('-o'.length) ?? '.') : undefined,
  ],
  [/^(?:unar|cpio|pax|degit|tiged)$/, () => '.'],
  [/^jar$/, ([mode = '']) => (/^-?-?(?:x|extract)/.test(mode) ? '.' : undefined)],
  [/^(?:svn|hg)$/, ([mode = '']) => (/^(?:co|checkout|export|clone)$/.test(mode) ? '.' : undefined)],
]

/** Whether a command packs files of this computer, which another one unpacks: so people copy folders. */
const packsOwn = ({ words }: SimpleCommand): boolean => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  if (program === 'git') return args[gitSubcommand(args)] === 'archive'
  return program.endsWith('tar') && /^-?[a-zA-Z]*c/.test(args[0] ?? '')
}
