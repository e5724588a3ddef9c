/** The places that an agent's step names to read. */
import { allCommands } from '../../shared/shell/allCommands'
import { commandText } from '../../shared/shell/commandText'
import { commandWords, programName } from '../../shared/shell/commandWords'
import { withoutOption } from '../../shared/shell/paths'
import { foldersRead } from '../../shared/shell/reach'
import type { SimpleCommand } from '../../shared/shell/shellCommands'
import { type Ground, wholePath } from './places'
import { toolPaths } from './protectedPaths'
import { knownPart, type ReadTarget, refusedPlace } from './readPlaces'
import { withVariables } from './withVariables'

/** The places that a tool call reads. A command's are those its words name; what it finds by itself isn't known. */
export const readTargets = (
  tool: string,
  input: Readonly<Record<string, unknown>>,
  ground: Ground,
): readonly ReadTarget[] => {
  if (tool !== 'Bash')
    return toolPaths(tool, input).map(path => {
      const whole = wholePath(path, ground)
      // A search for names looks only into the folder before its pattern.
      return { path: tool === 'Glob' ? knownPart(whole) : whole, whole: tool === 'Grep' }
    })
  const found = new Map<string, ReadTarget>()
  for (const command of withVariables(allCommands(commandText(input.command) ?? '', ground))) {
    for (const target of commandReads(command, ground)) {
      if (target.whole || !found.has(target.path)) found.set(target.path, target)
    }
  }
  return [...found.values()]
}

const commandReads = (command: SimpleCommand, ground: Ground): readonly ReadTarget[] => {
  if (command.unreadable !== undefined) return []
  const { words, inputs = [], piped = [], cwd = ground.folder } = command
  const here = { ...ground, folder: cwd }
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const worksIn = cwd !== ground.folder && !/^(?:cd|pushd)$/.test(program) ? [{ path: cwd }] : []
  const named = [...readArguments(program, args), ...inputs].flatMap(word => placeOf(word, program, here))
  // What it is to read comes by the names that an earlier command lists.
  const isFed = words.some(word => programName(word) === 'xargs')
  const readsListed = isFed && !NAMES_ONLY.test(program) && !WRITES_ALL.test(program)
  return [
    ...worksIn,
    ...named.map(path => ({ path })),
    ...foldersRead(words).map(path => ({ path: wholePath(path, here), whole: true })),
    ...(readsListed ? piped.flatMap(lister => listedPlaces(lister, ground)) : []),
  ]
}

const listedPlaces = ({ words, cwd = '' }: SimpleCommand, ground: Ground) => {
  const here = { ...ground, folder: cwd || ground.folder }
  const [program, ...args] = commandWords(words)
  return args.flatMap(word => placeOf(word, programName(program), here)).map(path => ({ path, whole: true }))
}

/** Programs that only deal with names. */
const NAMES_ONLY = /^(?:echo|printf|ls|basename|dirname)$/
const WRITES_ALL = /^(?:rm|rmdir|unlink|mkdir|touch|chmod|chown|truncate|tee|trash)$/
const WRITES_LAST = /^(?:cp|mv|ln|install|rsync|ditto|scp)$/
/** Programs whose first plain argument is a pattern or code, unless an option gives it. */
const TAKES_PATTERN = /^(?:[efz]?grep|rg|ag|ack|sed|g?awk|jq)$/
const GIVES_PATTERN = /^(?:-[a-zA-Z]*[ef]|--(?:regexp|expression|file|from-file))/

const readArguments = (program: string, args: readonly string[]): readonly string[] => {
  if (WRITES_ALL.test(program)) return []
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

const BEGINS_AS_PATH = /^(?:[/~]|\.\.(?:\/|$)|\$(?:HOME|PWD|\{HOME\}|\{PWD\})(?:\/|$)|[a-z]:[\\/])/i

/** The place that a word names, if it names any. */
const placeOf = (word: string, program: string, here: Ground): readonly string[] => {
  const written = withoutOption(word)
  if (!written || written.startsWith('-') || written.includes('://')) return []
  const isPath = BEGINS_AS_PATH.test(written)
  // A variable that the line doesn't set may hold anything.
  if (!isPath && /^[$`]/.test(written)) return []
  const path = wholePath(written.slice(0, LONGEST_PATH), here)
  const { disk } = here
  const isThere = (place: string) => disk.realPath(place) !== undefined || disk.isSpent()
  const known = knownPart(path)
  if (!isPath) return isThere(known) ? [path] : []
  // Addresses on a site begin with "/" too.
  if (!isThere(known.split('/').slice(0, 2).join('/') || '/')) return []
  const isCode = LIKE_CODE.test(written) && (program === 'echo' || known === '/' || !isThere(known))
  return isCode && !refusedPlace({ path }, here) ? [] : [path]
}

const LONGEST_PATH = 4096

/** Signs that are rare in paths. A word with them is one when there is such a file. */
const LIKE_CODE = /[\s|;<>()]/
