import { repositoryPlace } from '../../shared/permissions/webHosts'
import { upstreamIn } from '../files/gitSettings'
import { commandWords, programName } from './commandLine/commandWords'
import { gitFolder } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { programArguments, valuesOf } from './programs/programArguments'
import { gitCall } from './pushed'
import type { StepInput, StepScene } from './scene'

type FetchedPull = {
  readonly folder: string
  /** Its number, its branch or its address. Of what an address brings, only that is known. */
  readonly named: string
  /** The remote or the repository that the step names for it. */
  readonly from?: string | undefined
}

/** The pull requests whose files a step brings in. Tools start what comes with them as soon as it is there. */
export const pullRequestsIn = (input: StepInput, scene: StepScene): readonly FetchedPull[] =>
  commandsOf(input, scene).flatMap((command, at, all): readonly FetchedPull[] => {
    const { folder } = whereItRuns(command, scene)
    const { action = '', given = [], args: fetched = [] } = gitCall(command) ?? {}
    if (/^(?:fetch|pull)$/.test(action)) {
      const top = gitFolder(given, folder)
      const [from, ...refs] = programArguments(fetched, 'j:o:s:X:', WITH_VALUE).plain
      if (from !== undefined && (refs.length || repositoryPlace(from))) return pullsFrom(top, from, refs)
      const switched = all.slice(0, at).flatMap(each => {
        const { action: before = '', plain = [] } = gitCall(each) ?? {}
        return /^(?:switch|checkout)$/.test(before) ? plain.slice(0, 1) : []
      })
      const { remote, merge } = upstreamIn(top, switched.at(-1)) ?? upstreamIn(top) ?? {}
      return remote && merge && (from ?? remote) === remote ? pullsFrom(top, remote, [merge]) : []
    }
    const [program, ...args] = commandWords(command.words)
    const words = programArguments(args, 'R:b:', ['repo', 'branch', 'color'])
    const [verb = '', named = ''] = words.plain[0] === 'pr' ? words.plain.slice(1) : words.plain
    const brings = /^(?:checkout|co)$/.test(verb) || (verb === 'diff' && all.some(appliesDiff))
    return programName(program) === 'gh' && brings
      ? [{ folder, named, from: valuesOf(words, 'R', 'repo')[0] }]
      : []
  })

/** Whether a command changes files as a diff says. */
const appliesDiff = (command: SimpleCommand): boolean =>
  /^(?:apply|am)$/.test(gitCall(command)?.action ?? '') ||
  programName(commandWords(command.words)[0]) === 'patch'

/** Whatever comes from an address may be a stranger's. GitHub's own instructions fetch a fork's branch so. */
const pullsFrom = (folder: string, from: string, refs: readonly string[]): readonly FetchedPull[] => {
  if (repositoryPlace(from)) return [{ folder, named: '', from }]
  return refs.flatMap(ref => {
    const [, named] = /^\+?(?:refs\/)?pull\/([^/]+)\//.exec(ref) ?? []
    return named ? [{ folder, named, from }] : []
  })
}

/** The options of fetch and pull whose value may be the next word. */
const WITH_VALUE = [
  'deepen',
  'depth',
  'filter',
  'jobs',
  'negotiation-tip',
  'refmap',
  'server-option',
  'shallow-exclude',
  'shallow-since',
  'strategy',
  'strategy-option',
  'upload-pack',
]
