import { commandWords, programName } from './commandLine/commandWords'
import { gitFolder } from './commandLine/gitSubcommand'
import { commandsOf, whereItRuns } from './commandsOf'
import { programArguments, valuesOf } from './programs/programArguments'
import { gitCall } from './pushed'
import type { StepInput, StepScene } from './scene'

type FetchedPull = {
  readonly folder: string
  /** Its number, its branch or its address. */
  readonly named: string
  /** The remote or the repository that the step names for it. */
  readonly from?: string | undefined
}

/** The pull requests whose files a step fetches or checks out. Tools start what comes with them as soon as it is there. */
export const pullRequestsIn = (input: StepInput, scene: StepScene): readonly FetchedPull[] =>
  commandsOf(input, scene).flatMap((command): readonly FetchedPull[] => {
    const { folder } = whereItRuns(command, scene)
    const { action = '', given = [], plain: refs = [] } = gitCall(command) ?? {}
    if (/^(?:fetch|pull)$/.test(action))
      return refs.flatMap(ref => {
        const [, named] = /^\+?(?:refs\/)?pull\/([^/]+)\//.exec(ref) ?? []
        return named ? [{ folder: gitFolder(given, folder), named, from: refs[0] }] : []
      })
    const [program, ...args] = commandWords(command.words)
    const words = programArguments(args, 'R:b:', ['repo', 'branch'])
    const [verb = '', named = ''] = words.plain[0] === 'pr' ? words.plain.slice(1) : words.plain
    return programName(program) === 'gh' && /^(?:checkout|co)$/.test(verb)
      ? [{ folder, named, from: valuesOf(words, 'R', 'repo')[0] }]
      : []
  })
