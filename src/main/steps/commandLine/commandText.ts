import { isText } from '../../../shared/basics/shapes'
import { programName, SHELLS } from './commandWords'

/** Whether a tool's input holds a command. */
export const hasCommand = ({ command }: Readonly<Record<string, unknown>>): boolean =>
  isText(command) || Array.isArray(command)

/** A tool's command as one line. Some tools give it as a list of words, often a shell's and its code. */
export const commandText = (command: unknown): string | undefined => {
  if (isText(command)) return command
  if (!Array.isArray(command)) return undefined
  const words = command.map(String)
  const [program, flag = '', code] = words
  const isCode = words.length === 3 && SHELLS.test(programName(program)) && /^-(?=.*c)[a-z]+$/i.test(flag)
  return isCode ? code : words.map(asOneWord).join(' ')
}

const asOneWord = (word: string) =>
  /^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`
