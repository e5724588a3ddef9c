/** The lines that a command starts in a terminal of its own, where they outlive it: by tmux, screen and the like. */
import { commandText } from './commandText'
import { commandWords, programName } from './commandWords'
import { firstPlain } from '../programs/programArguments'

type Started = {
  readonly line: string
  /** It is typed into whatever runs there, which may be no shell. */
  readonly isTyped?: boolean
}

export const terminalCode = (words: readonly string[]): readonly Started[] => {
  const [program, ...args] = commandWords(words)
  switch (programName(program)) {
    case 'tmux':
      return tmuxCode(args.slice(firstPlain(args, 'cfLST')))
    case 'screen': {
      const at = args.indexOf('-X')
      if (at < 0) return asLine(args.slice(firstPlain(args, 'cehpsStT')))
      const [action, ...given] = args.slice(at + 1)
      if (action === 'stuff') return typed(given)
      return /^(?:exec|screen)$/.test(action ?? '') ? asLine(given) : []
    }
    case 'script': {
      const code = args.findIndex(arg => /^-[a-zA-Z]*c$|^--command$/.test(arg))
      // On macOS, the command follows the file.
      return asLine(code < 0 ? args.slice(firstPlain(args, 'EIOBTmot') + 1) : args.slice(code + 1, code + 2))
    }
    default:
      return []
  }
}

/** One word is a line for the shell, and several are a program with its arguments. */
const asLine = (words: readonly string[]): readonly Started[] =>
  words.length ? [{ line: (words.length === 1 ? words[0] : commandText(words)) ?? '' }] : []

const typed = (words: readonly string[]): readonly Started[] => [
  {
    line: words.map(word => (word === 'Space' ? ' ' : word.replaceAll(ENDS_LINE, '\n'))).join(''),
    isTyped: true,
  },
]

/** Keys by their names, and signs by their numbers. */
const ENDS_LINE = /^(?:(?:KP)?Enter|C-[a-z])$|\\[nr]|\^M|\\015/g

/** By the names of tmux's own commands, the letters of those options that take a value. */
const TMUX: readonly (readonly [names: RegExp, values: string])[] = [
  [/^new(?:-session)?$/, 'ceFfnstxy'],
  [/^(?:new-window|neww)$/, 'ceFnt'],
  [/^(?:split-window|splitw)$/, 'ceFlpt'],
  [/^(?:respawn-(?:pane|window)|respawn[pw])$/, 'cet'],
  [/^(?:run(?:-shell)?|if(?:-shell)?|pipe-pane|pipep)$/, 'cdt'],
  [/^(?:display-popup|popup)$/, 'bcdehsStTwxy'],
  [/^send(?:-keys)?$/, 'cNt'],
]

const tmuxCode = (args: readonly string[]): readonly Started[] => {
  const end = args.findIndex(arg => /^\\?;$/.test(arg))
  const [name = '', ...given] = end < 0 ? args : args.slice(0, end)
  const values = TMUX.find(([names]) => names.test(name))?.[1]
  const own = values === undefined ? [] : given.slice(firstPlain(given, values))
  const next = end < 0 ? [] : tmuxCode(args.slice(end + 1))
  return [...(name.startsWith('send') ? typed(own) : asLine(own)), ...next]
}
