/** Commands that act as the computer's administrator, or that change the computer itself. */
import { commandWords, programName } from './commandWords'

/** Whether a command, by its words from the program on, is one of these. */
export const isAdministration = (words: readonly string[]): boolean => {
  const program = programName(words[0])
  return ADMINISTRATION.test(program) || words.includes('sudo') || startsLater(program, words.slice(1))
}

const ADMINISTRATION =
  /^(?:sudo|su|doas|launchctl|systemsetup|dscl|csrutil|spctl|networksetup|scutil|pmset|kextload|softwareupdate)$/

/** Whether a command has the computer start something by itself from now on, at a time or whenever somebody signs in. */
const startsLater = (program: string, args: readonly string[]) => {
  switch (program) {
    case 'crontab':
      return !args.includes('-l')
    case 'at':
    case 'batch':
      return !args.some(arg => /^-[lcrdV]/.test(arg))
    case 'systemctl':
      return args.some(arg => /^(?:(?:re)?enable|link|edit|(?:set|import)-environment)$/.test(arg))
    case 'loginctl':
      return args.includes('enable-linger')
    case 'schtasks':
    case 'schtasks.exe':
      return args.some(arg => /^\/(?:create|change)$/i.test(arg))
    case 'defaults':
      return args.includes('write') || args.includes('import')
    default:
      return program === 'chsh'
  }
}

/** What an administrator's command runs. */
export const withoutSudo = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = words
  if (!/^(?:sudo|doas)$/.test(programName(program))) return words
  const start = args.findIndex(
    (arg, at) => !arg.startsWith('-') && !/^-[ugCDhpRTt]$/.test(args[at - 1] ?? ''),
  )
  return start < 0 ? [] : commandWords(args.slice(start))
}
