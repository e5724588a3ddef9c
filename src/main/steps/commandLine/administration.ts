/** Commands that act as the computer's administrator, or that change the computer itself. */
import { commandWords, programName } from './commandWords'

/** Whether a command, by its words from the program on, is one of these. */
export const isAdministration = (words: readonly string[]): boolean =>
  ADMINISTRATION.test(programName(words[0])) || words.includes('sudo')

const ADMINISTRATION =
  /^(?:sudo|su|doas|launchctl|systemsetup|dscl|csrutil|spctl|networksetup|scutil|pmset|kextload|softwareupdate)$/

/** What an administrator's command runs. */
export const withoutSudo = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = words
  if (!/^(?:sudo|doas)$/.test(programName(program))) return words
  const start = args.findIndex(
    (arg, at) => !arg.startsWith('-') && !/^-[ugCDhpRTt]$/.test(args[at - 1] ?? ''),
  )
  return start < 0 ? [] : commandWords(args.slice(start))
}
