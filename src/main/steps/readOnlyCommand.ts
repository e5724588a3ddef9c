import { commandWords, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf } from './commandsOf'
import type { Ground, StepInput } from './scene'

/** Whether a step's command line only looks at things, so that a reviewer may run it. */
export const readOnlyCommand = (input: StepInput, ground: Ground): boolean =>
  ground.allowance.within(() => commandsOf(input, ground).every(changesNothing), false)

const changesNothing = ({ words, redirects, unreadable }: SimpleCommand) => {
  if (unreadable !== undefined || redirects.some(path => path !== '/dev/null')) return false
  const [first, ...args] = commandWords(words)
  return first === undefined || onlyLooks(programName(first), args)
}

const onlyLooks = (program: string, args: readonly string[]) => {
  if (program === 'find') return !args.some(arg => /^-(?:delete|(?:exec|ok)(?:dir)?|fprint.*|fls)$/.test(arg))
  if (program === 'sort') return !args.some(arg => /^-[a-zA-Z]*o|^--output/.test(arg))
  if (program !== 'git') return LOOK.has(program)
  return (
    GIT_LOOKS.test(args[gitSubcommand(args)] ?? '') &&
    !args.some(arg => /^(?:-[dD]|--output(?:=.*)?)$/.test(arg))
  )
}

const GIT_LOOKS = /^(?:status|log|diff|show|ls-files|rev-parse|branch|blame|grep)$/

/** The programs that only look, whatever their arguments. */
const LOOK: ReadonlySet<string> = new Set(
  'ls cat head tail grep rg egrep fgrep wc find tree file stat du pwd echo printf sort uniq diff cmp which date basename dirname realpath jq cut tr column less more test [ true cd md5 shasum'.split(
    ' ',
  ),
)
