/**
 * Commands that tell a tool, or the computer, of a program to run from now on: at a time, at each sign-in or at its own
 * next use. Or they tell git of another place to fetch from and send to.
 */
import { commandWords, programName } from '../commandLine/commandWords'
import { GIT_PROGRAMS } from '../commandLine/gitCode'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import type { SimpleCommand } from '../commandLine/shellCommands'
import type { Ground } from '../scene'
import { movesWork } from './gitPlaces'
import { keepsSource, PACKAGE_PROGRAMS } from './packageSources'
import { plainOf } from './programArguments'

export const keepsProgram = (command: SimpleCommand, ground: Ground): boolean => {
  const { words } = command
  if (keepsSource(command)) return true
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const plain = plainOf(args)
  switch (program) {
    case 'git': {
      const at = gitSubcommand(args)
      const given = args.slice(at + 1)
      return (
        READS_SETTINGS.some(setting => words.some(word => setting.test(word))) ||
        (/^(?:init|clone)$/.test(args[at] ?? '') && given.some(arg => arg.startsWith('--template'))) ||
        (args[at] === 'config' && given.slice(0, -1).some(arg => GIT_PROGRAMS.test(arg))) ||
        movesWork(args, ground)
      )
    }
    case 'npm':
    case 'pnpm':
    case 'yarn': {
      const [action, ...given] = plain[0] === 'config' || plain[0] === 'c' ? plain.slice(1) : plain
      return (
        action === 'set' &&
        given.some((setting, at) => (!at || setting.includes('=')) && PACKAGE_PROGRAMS.test(setting))
      )
    }
    case 'gh':
      return (
        plain[1] === 'set' &&
        ((plain[0] === 'alias' && args.some(arg => /^(?:!|-s$|--shell$)/.test(arg))) ||
          (plain[0] === 'config' && /^(?:pager|editor|browser)$/.test(plain[2] ?? '')))
      )
    case 'direnv':
      return /^(?:allow|permit|grant)$/.test(plain[0] ?? '')
    case 'crontab':
      return !args.includes('-l')
    case 'at':
    case 'batch':
      return !args.some(arg => /^-[lcrdV]/.test(arg))
    case 'systemctl':
      return /^(?:(?:re)?enable|link|edit|(?:set|import)-environment)$/.test(plain[0] ?? '')
    case 'schtasks':
    case 'schtasks.exe':
      return args.some(arg => /^\/(?:create|change)$/i.test(arg))
    case 'defaults':
      return plain[0] === 'write' && args.some(arg => /^log(?:in|out)hook$/i.test(arg))
    default:
      return program === 'chsh'
  }
}

/** For this once, but nobody can tell what they say. */
const READS_SETTINGS = [
  /^GIT_CONFIG_(?:GLOBAL|SYSTEM)=(?!\/dev\/null$|$)/,
  /^GIT_CONFIG_(?:VALUE_\d+|KEY_\d+|PARAMETERS)=.*(?:hookspath|command|editor|pager|include|alias|program)/i,
  /^include(?:if\..*)?\.path=/i,
]
