/** The files and folders that a command writes, moves or removes, as it names them. */
import { commandWords, programName } from '../commandLine/commandWords'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import { isInside, LONGEST_PATH } from '../commandLine/paths'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../commandsOf'
import { plainOf, programArguments, valuesOf } from '../programs/programArguments'
import type { Ground, StepInput } from '../scene'
import { wholePath } from './places'

export type ChangedPath = {
  readonly path: string
  /** It is taken away from there. */
  readonly removes?: boolean
  /** When it is a folder, what is put into it. */
  readonly gets?: readonly string[]
}

/** The paths that a command changes: first those among its arguments, then the files its output goes to. */
export const changedPaths = ({ words, redirects }: SimpleCommand): readonly ChangedPath[] => {
  const [program, ...args] = commandWords(words)
  return [...changedBy(programName(program), args), ...written(redirects)].filter(
    ({ path }) => path && path.length <= LONGEST_PATH && !STREAMS.test(path),
  )
}

/** Whether a command line changes a place, or something in it. */
export const changesPlace = (place: string, input: StepInput, ground: Ground): boolean =>
  commandsOf(input, ground).some(command =>
    changedPaths(command).some(({ path }) =>
      isInside(wholePath(path, whereItRuns(command, ground)), [place], ground.disk),
    ),
  )

/** What only looks like a file. */
export const STREAMS = /^(?:-|\/dev\/(?:null|tty|std(?:out|err)|fd\/\d+))$/

const written = (paths: readonly string[]) => paths.map(path => ({ path }))
const removed = (paths: readonly string[]) => paths.map(path => ({ path, removes: true }))

const changedBy = (program: string, args: readonly string[]): readonly ChangedPath[] => {
  switch (program) {
    case 'rm':
    case 'rmdir':
    case 'unlink':
    case 'trash':
      return removed(plainOf(args))
    case 'mkdir':
    case 'touch':
    case 'truncate':
    case 'tee':
      return written(plainOf(args))
    case 'chmod':
    case 'chown':
      // The mode comes first, but for one such as "-w".
      return written(plainOf(args).slice(args.some(arg => /^-[rwxXst]+$/.test(arg)) ? 0 : 1))
    case 'cp':
    case 'ln':
    case 'link':
    case 'install':
    case 'rsync':
    case 'ditto':
      return copied(args).slice(-1)
    case 'mv':
      return copied(args)
    case 'sed':
      return editedInPlace(args, 'e:f:l:i::', ['e', 'f', 'expression', 'file'])
    case 'perl':
      return editedInPlace(args, 'e:E:I:i::M::m::0::F::', ['e', 'E'])
    case 'yq':
      return args.some(arg => /^-[a-zA-Z]*i|^--inplace/.test(arg)) ? written(plainOf(args).slice(-1)) : []
    case 'sponge':
      return written(plainOf(args))
    case 'dd':
      return written(args.flatMap(arg => (arg.startsWith('of=') ? arg.slice('of='.length) : [])))
    case 'sort':
      return written(valuesOf(programArguments(args, 'k:o:S:t:T:', ['output']), 'o', 'output'))
    case 'uniq':
      return written(
        programArguments(args, 'f:s:w:', ['skip-fields', 'skip-chars', 'check-chars']).plain.slice(1),
      )
    case 'tree':
      // The values of its options follow the whole word, in their order.
      return written(args.filter((_, at) => /^-[a-zA-Z]*o/.test(args[at - 1] ?? '')))
    case 'git':
      return changedByGit(args)
    case 'zip':
      return written(plainOf(args).slice(0, 1))
    case 'unzip':
      return written(valuesOf(programArguments(args, 'd:P:'), 'd'))
    case 'tar':
    case 'bsdtar':
    case 'gtar':
      return packed(args)
    case 'curl':
      return written(
        valuesOf(programArguments(args, CURL_VALUES, ['output', 'output-dir']), 'o', 'output', 'output-dir'),
      )
    case 'wget': {
      const names = ['output-document', 'directory-prefix']
      return written(valuesOf(programArguments(args, 'O:P:o:a:e:t:T:w:Q:U:', names), 'O', 'P', ...names))
    }
    default:
      return []
  }
}

const changedByGit = (args: readonly string[]): readonly ChangedPath[] => {
  const at = gitSubcommand(args)
  const own = args.slice(at + 1)
  switch (args[at]) {
    case 'mv':
      return copied(own)
    case 'rm':
      // These leave the files where they are.
      return own.some(arg => /^(?:--cached|--dry-run|-[a-z]*n[a-z]*)$/.test(arg)) ? [] : removed(plainOf(own))
    case 'restore': {
      const { options, plain } = programArguments(own, 's:U:', ['source', 'pathspec-from-file'])
      const has = (...names: readonly string[]) => options.some(({ name }) => names.includes(name))
      return has('S', 'staged') && !has('W', 'worktree') ? [] : written(plain)
    }
    case 'checkout':
      // Without the dashes, a word may be a branch.
      return written(own.includes('--') ? own.slice(own.indexOf('--') + 1) : [])
    default:
      return written([...madeByGit(args), ...givenByGit(args)])
  }
}

/** The folder that git makes for a clone or a further checkout, where the command names it. */
export const madeByGit = (args: readonly string[]): readonly string[] => {
  const at = gitSubcommand(args)
  if (args[at] === 'clone')
    return programArguments(args.slice(at + 1), 'b:c:o:j:u:', CLONE_VALUES).plain.slice(1, 2)
  return args[at] === 'worktree' && args[at + 1] === 'add'
    ? programArguments(args.slice(at + 2), 'b:B:', ['reason']).plain.slice(0, 1)
    : []
}

/** The files that git puts its output into. */
const givenByGit = (args: readonly string[]): readonly string[] => {
  const at = gitSubcommand(args)
  const packs = /^(?:archive|format-patch)$/.test(args[at] ?? '')
  const given = programArguments(args.slice(at + 1), packs ? 'o:' : '', ['output', 'output-directory'])
  const bundle = args[at] === 'bundle' && given.plain[0] === 'create' ? given.plain.slice(1, 2) : []
  return [...valuesOf(given, 'o', 'output', 'output-directory'), ...bundle]
}

const CLONE_VALUES =
  'branch config origin jobs upload-pack depth filter reference separate-git-dir shallow-since template'.split(
    ' ',
  )

/** The short options of curl that take a value. */
export const CURL_VALUES = 'A:b:c:C:d:D:e:E:F:H:K:m:o:P:Q:r:t:T:u:U:w:x:X:y:Y:z:'

/** What is copied or moved, as taken away, and last where it goes. */
export const copied = (args: readonly string[]): readonly ChangedPath[] => {
  const [folder] = valuesOf(programArguments(args, 't:', ['target-directory']), 't', 'target-directory')
  const plain = plainOf(args).filter(path => path !== folder)
  const target = folder || (plain.length > 1 ? plain.at(-1) : '.')
  const sources = folder || plain.length < 2 ? plain : plain.slice(0, -1)
  return [...removed(sources), { path: target ?? '', gets: sources.map(programName) }]
}

const editedInPlace = (args: readonly string[], short: string, code: readonly string[]) => {
  const given = programArguments(args, short)
  const isWritten = given.options.some(({ name }) => name === 'i' || name === 'in-place')
  // Some systems want an empty word after "-i". Then comes the code, unless an option held it.
  const files = given.plain.filter(Boolean).slice(valuesOf(given, ...code).length ? 0 : 1)
  return isWritten ? written(files) : []
}

const packed = (args: readonly string[]) => {
  const [mode = '', ...others] = args
  const given = programArguments([/^\w/.test(mode) ? `-${mode}` : mode, ...others], 'f:C:T:X:b:', [
    'file',
    'directory',
  ])
  const unpacks = given.options.some(({ name }) => /^(?:x|extract|get)$/.test(name))
  const packs = given.options.some(({ name }) => /^(?:[cru]|create|append|update)$/.test(name))
  if (unpacks) return written(valuesOf(given, 'C', 'directory'))
  return packs ? written(valuesOf(given, 'f', 'file')) : []
}
