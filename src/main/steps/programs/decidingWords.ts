/** Tells the words that decide what a command does from those that only say what it does that with. */
import { commandWords, isAssignment, programName } from '../commandLine/commandWords'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import { databaseClient } from './databaseClients'
import { LOOK, WEB_CLIENTS } from './knownPrograms'
import { langOfCmd, takesNext } from './languages'
import { launched } from './launchers'
import { hasServiceActions } from './serviceActions'

/** What variables make of one word. */
export type FilledWord = {
  /** As the line has it. */
  readonly written: string
  readonly values: readonly string[]
}

/**
 * Whether a command does something else for each value of a word. Its words hold all of them in a row, the first at
 * `at`. Arguments that every check takes alike, such as the files of `wc`, may stay in that row.
 */
export const decides = (words: readonly string[], at: number, { written, values }: FilledWord): boolean => {
  const [first, ...args] = launched(commandWords(words))
  const start = words.length - args.length - 1
  if (at < start && isAssignment(written)) return values.some(value => !/^\w+=[\w-]*$/.test(value))
  if (at <= start) return true
  const program = programName(first)
  if (LOOK.has(program) || TAKES_EACH.test(program)) return false
  if (values.some(value => value.startsWith('-'))) return true
  const isWhole = /^[-$]/.test(written)
  if (COPIES.test(program))
    return isWhole && at + values.length === words.length && leadsApart(written, values)
  if (WEB_CLIENTS.test(program) || databaseClient(program)) return isWhole
  if (program === 'gh') return true
  if (program === 'git') {
    const action = start + 1 + gitSubcommand(args)
    return at <= action || (at === action + 1 && GIT_GROUPS.test(words[action] ?? ''))
  }
  const lang = langOfCmd(program)
  const before = words
    .slice(start + 1, at)
    .filter((word, place, all) => isPlain(word) && !(lang && takesNext(lang, all[place - 1])))
  if (program === 'ssh' || lang) return before.length < (args.includes('-m') ? 2 : 1)
  const hasActions = hasServiceActions(program) || INSTALLERS.test(program)
  if (!hasActions || before.length >= MOST_ACTIONS || before.some(word => ACTS.test(word))) return false
  return values.some(value => /^[\w:-]+$/.test(value)) || words.slice(at + values.length).some(isPlain)
}

/** Whether files go to different folders. As in `mv "$f" "$f.old"`, they may also get other names in the same one. */
const leadsApart = (written: string, values: readonly string[]) =>
  /^\$(?:\w+|\{\w+\})(?:\/|$)/.test(written) ||
  new Set(values.map(value => value.slice(0, value.lastIndexOf('/') + 1))).size > 1

const isPlain = (word: string) => !word.startsWith('-')

/** Programs that do the same with each of their arguments. */
const TAKES_EACH = /^(?:rm|rmdir|unlink|trash|mkdir|touch|truncate|tee|chmod|chown|sponge)$/
/** Their last argument says where the others go. */
const COPIES = /^(?:cp|mv|ln|link|install|rsync|ditto|scp)$/
const INSTALLERS = /^(?:brew|port|mas|apt(?:-get)?|yum|dnf|apk|pacman|pipx|pip[\d.]*|go|conda|supabase)$/
/** The subcommands of git that have some of their own. */
const GIT_GROUPS =
  /^(?:stash|remote|worktree|submodule|subtree|lfs|bisect|notes|config|bundle|credential|reflog)$/
/** How many names make up an action, as in "gcloud compute instances create". */
const MOST_ACTIONS = 3
/** What follows these is what they work on. */
const ACTS =
  /^(?:i|(?:un|re)?install|add|tap|upgrade|remove|rm|push|pull|build|test|start|stop|restart|logs|publish|deploy)$/

/**
 * Whether a word that is known only as the line runs names what runs then: the program, or what git or gh is to do.
 * `isLate` tells such words.
 */
export const isPickedLate = (words: readonly string[], isLate: (word: string) => boolean): boolean => {
  const [first = '', ...args] = commandWords(words)
  if (isLate(first)) return true
  const program = programName(first)
  const own = program === 'git' ? args.slice(Math.max(gitSubcommand(args), 0)) : args.filter(isPlain)
  const names = own.slice(0, program === 'git' ? 1 : program === 'gh' ? 2 : 0)
  return names.some(isLate)
}

/** Why a program can't be judged that nobody knows before. */
export const PICKED_LATE = "it's picked only as the step runs"
