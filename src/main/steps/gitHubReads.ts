/** What gh only shows of GitHub. */
import { commandWords, programName } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { programArguments, valuesOf } from './programs/programArguments'
import type { Ground, StepInput } from './scene'

/**
 * Whether gh is only to show something, and to ask no other server for it. Whatever isn't known counts as more: gh gets
 * new actions all the time.
 */
export const readsGitHub = ({ words, literal }: SimpleCommand): boolean => {
  const [, ...args] = commandWords(words)
  // What comes in only as the line runs could be another action or server, or a file's contents.
  const isWritten = args.every(arg => !/[$`]/.test(arg) || literal?.has(arg))
  if (!isWritten || words.some(word => programName(word) === 'xargs')) return false
  if (args[0] === 'api') return fetches(args.slice(1))
  return args.join(' ') === 'auth status' || shows(args)
}

const shows = (args: readonly string[]): boolean => {
  // The repository may be named first.
  const [subject, action] = /^(?:-R|--repo)$/.test(args[0] ?? '') ? args.slice(2) : args
  const given = programArguments(args, 'R:', ['repo'])
  return (
    SHOWS.test(`${subject} ${action}`) &&
    !given.options.some(({ name }) => /^(?:w|web)$/.test(name)) &&
    ![...valuesOf(given, 'R', 'repo'), ...given.plain].some(isElsewhere)
  )
}

const SHOWS =
  /^(?:(?:issue|pr|repo|label|release|run|workflow) (?:ls|list|view)|(?:issue|pr) status|pr (?:diff|checks)|run watch|search (?:issues|prs|repos|commits|code))$/

/** Whether a word may name a repository on another server, as an address or as "git.example/shop/site". */
const isElsewhere = (word: string): boolean =>
  /^=?(?:[\w+]+:\/|[^\s/]+@|[^\s/]+\/[^\s/]+\/[^\s/]+$)/.test(word) &&
  !/^(?:https:\/\/)?github\.com\//.test(word)

/** Of requests to GitHub's interface, those that change nothing there and take no file along. */
const fetches = (args: readonly string[]): boolean => {
  const given = programArguments(args, 'X:f:H:q:t:p:', LONG_VALUES)
  const { options, plain } = given
  const methods = valuesOf(given, 'X', 'method')
  return (
    plain.length > 0 &&
    plain.every(endpoint => ENDPOINT.test(endpoint)) &&
    options.every(({ name }) => FETCHES_WITH.test(name)) &&
    methods.every(method => method === 'GET') &&
    // Without a method, fields are sent to be stored.
    (methods.length > 0 || !valuesOf(given, 'f', 'raw-field').length) &&
    valuesOf(given, 'H', 'header').every(header => /^(?:accept|x-github-api-version):/i.test(header))
  )
}

/** A whole address could lead anywhere, and a question in the other language may change things. */
const ENDPOINT = /^\/?(?!graphql)[a-z](?![^]*:\/\/)/
const LONG_VALUES = ['method', 'raw-field', 'header', 'jq', 'template', 'preview', 'cache']
const FETCHES_WITH =
  /^(?:[XfHqtpi]|method|raw-field|header|jq|template|preview|cache|paginate|slurp|include|silent)$/

/** Whether a step's command line has gh do something. */
export const usesGitHub = (input: StepInput, ground: Ground): boolean =>
  commandsOf(input, ground).some(command => runs(command, 'gh'))

/** Whether it has git work elsewhere than where it begins. There git may find other settings, which name programs. */
export const usesGitElsewhere = (input: StepInput, ground: Ground): boolean =>
  commandsOf(input, ground).some(
    command =>
      runs(command, 'git') &&
      (command.words.includes('-C') || whereItRuns(command, ground).folder !== ground.folder),
  )

const runs = ({ words }: SimpleCommand, program: string) => programName(commandWords(words)[0]) === program
