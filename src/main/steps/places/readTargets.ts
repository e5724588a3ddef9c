/** The places that an agent's step names to read. */
import { isAdministration, withoutSudo } from '../commandLine/administration'
import { commandWords, programName } from '../commandLine/commandWords'
import { isInside, LONGEST_PATH, withoutOption } from '../commandLine/paths'
import { followsLinks, foldersRead, knownPart, mayBe } from '../commandLine/reach'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { DECLARES } from '../commandLine/variables'
import { commandsOf, whereItRuns } from '../commandsOf'
import { madeByGit } from './changedPaths'
import { newFolders } from './newFolders'
import { otherProjectsIn } from './otherProjects'
import { wholePath, wholePaths } from './places'
import { toolPaths } from './protectedPaths'
import { isToolPlace, type ReadTarget, refusedPlace } from './readPlaces'
import type { Ground, StepInput } from '../scene'

/** The places that a tool call reads. A command's are those its words name; what it finds by itself isn't known. */
export const readTargets = (tool: string, input: StepInput, ground: Ground): readonly ReadTarget[] => {
  if (tool !== 'Bash')
    return toolPaths(tool, input, ground).map(path => {
      const whole = wholePath(path, ground)
      // A search for names looks only into the folder before its pattern.
      return { path: tool === 'Glob' ? knownPart(whole) : whole, whole: tool === 'Grep' }
    })
  const found = new Map<string, ReadTarget>()
  const commands = commandsOf(input, ground)
  const made: string[] = []
  commands.forEach((command, at) => {
    const reads = commandReads(command, ground).filter(({ path }) => !isInside(path, made, ground.disk))
    made.push(...newFolders(command, ground))
    for (const target of needsAdministrator(command, commands[at + 1]) ? closed(reads, ground) : reads) {
      if (target.whole || !found.has(target.path)) found.set(target.path, target)
    }
  })
  return [...found.values()]
}

/**
 * Whether the person is asked about the command as the administrator's. A question about folders before that would
 * be one too many, and so would one for a "cd" that only leads there.
 */
const needsAdministrator = ({ words }: SimpleCommand, next: SimpleCommand | undefined) => {
  const own = commandWords(words)
  const leadsThere = next && /^(?:cd|pushd)$/.test(own[0] ?? '') && isAdministration(commandWords(next.words))
  return leadsThere || isAdministration(own)
}

/** The private stores among them, which stay closed. */
const closed = (targets: readonly ReadTarget[], ground: Ground) =>
  targets.filter(target => refusedPlace(target, ground))

const commandReads = (command: SimpleCommand, ground: Ground): readonly ReadTarget[] => {
  if (command.unreadable !== undefined) return []
  const { words, inputs = [], piped = [] } = command
  const here = whereItRuns(command, ground)
  const [first, ...args] = withoutSudo(commandWords(words))
  const program = programName(first)
  const worksIn = here !== ground && !/^(?:cd|pushd)$/.test(program) ? [{ path: wholePath('.', here) }] : []
  const folders = new Set(foldersRead(words))
  const wholes = [...folders].map(path => wholePath(path.slice(0, LONGEST_PATH), here))
  const read = [...readArguments(program, args), ...inputs, ...listOfXargs(words)].filter(
    word => !folders.has(withoutOption(word)),
  )
  const named = read.flatMap(word => (MOUNTS.test(word) ? [] : placesOf(word, program, here)))
  const mounted = read.flatMap(word => placeOf(mountedIn(word.slice(0, LONGEST_PATH)), program, here))
  // What it is to read comes by the names that an earlier command lists.
  const isFed = words.some(word => programName(word) === 'xargs')
  const readsListed = isFed && !NAMES_ONLY.test(program) && !WRITES_ALL.test(program)
  return [
    ...worksIn,
    ...(program === 'ps' && showsVariables(args) ? [{ path: '/proc/self/environ' }] : []),
    ...[...named, ...namedInCode(command, program, here)].map(path => ({ path })),
    ...mounted.map(path => ({ path, whole: true })),
    ...[...wholes, ...(followsLinks(words) ? wholes.flatMap(path => linksBelow(path, here)) : [])].map(
      path => ({
        path,
        whole: true,
      }),
    ),
    ...(readsListed ? piped.flatMap(lister => listedPlaces(lister, ground)) : []),
  ]
}

/** What a command names within a program, in the value of a variable or as its input. */
const namedInCode = ({ words, heredoc = '', redirects }: SimpleCommand, program: string, here: Ground) => {
  const isCode = (word: string) => /^\w+=/.test(word) || (LIKE_CODE.test(word) && !TAKES_TEXT.test(program))
  // With a redirect, it is mostly what a new file is to say.
  const texts = [...words.filter(isCode), ...(redirects.length ? [] : [heredoc])]
  return texts.flatMap(text => otherProjectsIn(text, here))
}

/** Programs whose words with spaces are sentences. */
const TAKES_TEXT = /^(?:echo|printf|git|gh)$/

/** The file from which xargs takes the words that it passes on, and so shows them. */
const listOfXargs = (words: readonly string[]): readonly string[] => {
  const at = words.findIndex(word => programName(word) === 'xargs')
  const own = at < 0 ? [] : words.slice(at + 1, words.length - commandWords(words).length)
  return own.flatMap((word, place) => {
    const [, file] = /^(?:-[0oprtx]*a|--arg-file=)([^]*)/.exec(word) ?? []
    return file || (file === '' || word === '--arg-file' ? (own[place + 1] ?? []) : [])
  })
}

/** Whether "ps" is to show what other programs know, such as the key that agents run on. "-e" means all programs. */
const showsVariables = (args: readonly string[]) =>
  args.some(
    (arg, at) =>
      /^(?:[a-zA-Z]*e[a-zA-Z]*|-[a-zA-Z]*E[a-zA-Z]*)$/.test(arg) &&
      !/^-?[a-zA-Z]*[CGOUgkopqstu]$|^--/.test(args[at - 1] ?? ''),
  )

const listedPlaces = (lister: SimpleCommand, ground: Ground) => {
  const here = whereItRuns(lister, ground)
  const [program, ...args] = commandWords(lister.words)
  ground.allowance.spend('word', 2 * lister.words.length)
  return args.flatMap(word => placesOf(word, programName(program), here)).map(path => ({ path, whole: true }))
}

/** Programs that only deal with names. */
const NAMES_ONLY = /^(?:echo|printf|ls|basename|dirname)$/
const WRITES_ALL = /^(?:rm|rmdir|unlink|mkdir|touch|chmod|chown|truncate|tee|trash)$/
const WRITES_LAST = /^(?:cp|mv|ln|install|rsync|ditto|scp)$/
/** Programs whose first plain argument is a pattern or code, unless an option gives it. */
const TAKES_PATTERN = /^(?:[efz]?grep|rg|ag|ack|sed|g?awk|jq)$/
const GIVES_PATTERN = /^(?:-[a-zA-Z]*[ef]|--(?:regexp|expression|file|from-file))/

/** What programs sign in with never leaves its place by that. */
const SIGNS_IN: readonly (readonly [programs: RegExp, option: RegExp])[] = [
  [/^(?:ssh|scp|sftp|ssh-copy-id|autossh|mosh)$/, /^-[iF]$/],
  [/^(?:kubectl|helm|oc|k9s)$/, /^--kubeconfig$/],
]

const readArguments = (program: string, given: readonly string[]): readonly string[] => {
  if (WRITES_ALL.test(program) || DECLARES.test(program) || program === 'ssh-add') return []
  if (program === 'git') {
    const made = madeByGit(given)
    return given.filter(arg => !made.includes(arg))
  }
  const option = SIGNS_IN.find(([programs]) => programs.test(program))?.[1]
  const args = option ? given.filter((_, at) => !option.test(given[at - 1] ?? '')) : given
  const isPlain = (word: string) => !word.startsWith('-')
  if (WRITES_LAST.test(program)) {
    const hasTarget = program !== 'rsync' && args.some(arg => /^(?:-[a-zA-Z]*t|--target-directory)/.test(arg))
    const plain = args.filter(isPlain)
    return hasTarget || plain.length < 2 ? plain : plain.slice(0, -1)
  }
  const pattern =
    TAKES_PATTERN.test(program) && !args.some(arg => GIVES_PATTERN.test(arg)) ? args.findIndex(isPlain) : -1
  return args.filter((_, at) => at !== pattern)
}

const BEGINS_AS_PATH =
  /^(?:[/~]|\.\.(?:\/|$)|\$(?:HOME|PWD|\{(?:HOME|PWD)(?:[^\w}][^}]*)?\})(?:\/|$)|[a-z]:[\\/])/i

/** What a container gets whole, as by `~/data:/data` or `type=bind,source=~/data,target=/data`; empty for other words. */
const mountedIn = (word: string): string =>
  MOUNTS.exec(word)?.[1] ?? /^([^:\s]{2,}|[~/]):\S*$/.exec(withoutOption(word))?.[1] ?? ''

const MOUNTS = /(?:^|[=,])(?:source|src)=([^,\s]+)/

/** The places that a word names, if it names any. */
const placesOf = (word: string, program: string, here: Ground): readonly string[] =>
  placeOf(withoutOption(word.slice(0, LONGEST_PATH)), program, here)

const placeOf = (written: string, program: string, here: Ground): readonly string[] => {
  if (!written || written.startsWith('-') || written.includes('://')) return []
  const isPath = BEGINS_AS_PATH.test(written)
  // A variable that the line doesn't set may hold anything.
  if (!isPath && /^[$`]/.test(written)) return []
  const { exists } = here.disk
  const paths = wholePaths(written, here)
  return [...paths, ...paths.flatMap(path => linksNamed(path, here))].filter(path => {
    const known = knownPart(path)
    if (!isPath) return exists(known)
    // Addresses on a site begin with "/" too.
    if (!exists(known.split('/', 2).join('/') || '/')) return false
    const isCode = LIKE_CODE.test(written) && (program === 'echo' || known === '/' || !exists(known))
    return !isCode || refusedPlace({ path }, here)
  })
}

const linksBelow = (folder: string, { places, disk }: Ground): readonly string[] =>
  isInside(folder, places.own, disk) ? disk.linksIn(folder, true).map(way => `${folder}/${way}`) : []

/** The links that a pattern names in a working folder. Whoever wrote the repository may have them lead anywhere. */
const linksNamed = (path: string, ground: Ground): readonly string[] => {
  const { places, disk } = ground
  const folder = knownPart(path)
  if (folder === path || !isInside(folder, places.own, disk) || isToolPlace(folder, ground)) return []
  const [pattern = '', ...rest] = path.slice(folder.length + 1).split('/')
  return disk
    .linksIn(folder)
    .filter(name => mayBe(pattern, name))
    .map(name => [folder, name, ...rest].join('/'))
}

/** Signs that are rare in paths. A word with them is one when there is such a file. */
const LIKE_CODE = /[\s|;<>()]/
