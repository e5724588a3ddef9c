/** The languages that programs are written in, as far as the checks of their text need to know. */
import { programName } from '../commandLine/commandWords'

export type Language = 'py' | 'js' | 'sh' | 'applescript' | 'rb' | 'pl' | 'php' | 'other'

/** The language that an interpreter runs; none for other programs. */
export const langOfCmd = (program: string): Language | undefined =>
  INTERPRETERS.find(([names]) => names.test(program))?.[1]

const INTERPRETERS: readonly (readonly [names: RegExp, language: Language])[] = [
  [/^(?:python[\d.]*|pypy3?)$/, 'py'],
  [/^(?:node|nodejs|tsx|ts-node|deno|bun)$/, 'js'],
  [/^(?:(?:ba|z|da|k|a|fi)?sh|source|\.)$/, 'sh'],
  [/^osascript$/, 'applescript'],
  [/^(?:ruby|irb)$/, 'rb'],
  [/^perl$/, 'pl'],
  [/^php$/, 'php'],
  [/^(?:swift|Rscript|lua|julia)$/, 'other'],
]

/** The language of a program's file, by the interpreter its first line names or else by its ending. */
export const langOfFile = (name: string, text = ''): Language => {
  const [first = '', ...others] = (/^#!([^\n]{1,500})/.exec(text)?.[1] ?? '').trim().split(/\s+/)
  const interpreter = programName(first) === 'env' ? others.find(word => !word.startsWith('-')) : first
  const ending = ENDINGS.find(([endings]) => endings.test(name))?.[1]
  // Text that doesn't say what it is runs in the shell.
  return langOfCmd(programName(interpreter)) ?? ending ?? (text && !name.includes('.') ? 'sh' : 'other')
}

const ENDINGS: readonly (readonly [endings: RegExp, language: Language])[] = [
  [/\.py$/i, 'py'],
  [/\.(?:[mc]?[jt]s|[jt]sx)$/i, 'js'],
  [/\.(?:sh|bash|zsh|command)$/i, 'sh'],
  [/\.(?:scpt|applescript)$/i, 'applescript'],
  [/\.rb$/i, 'rb'],
  [/\.pl$/i, 'pl'],
  [/\.php$/i, 'php'],
]

type Options = {
  /** The option that code follows, and the code when it is in the same word. */
  readonly code?: RegExp
  /** Options whose value is the next word. */
  readonly values?: RegExp
}

/** The options of interpreters that say what they run. */
export const INTERPRETER_OPTIONS: Readonly<Record<Language, Options>> = {
  py: { code: /^-[bBdEiIOPqRsStuvx]*c([^]*)$/, values: /^-[WXQ]$/ },
  js: {
    code: /^(?:-[a-z]*[ep]|--eval|--print)(?:=([^]*))?$/,
    values:
      /^(?:-[rC]|--(?:require|import|loader|experimental-loader|conditions|env-file|inspect-port|tsconfig|cwd))$/,
  },
  rb: { code: /^-[alnpsSw]*e([^]*)$/, values: /^-[IrE]$/ },
  pl: { code: /^-[acflnpstTuUvwWX\d]*[eE]([^]*)$/, values: /^-[IM]$/ },
  php: { code: /^-[rR]([^]*)$/, values: /^-[cdz]$/ },
  // The code among a shell's arguments stands on the line by itself.
  sh: { values: /^[-+][a-zA-Z]*[oO]$|^--(?:rcfile|init-file)$/ },
  applescript: {},
  other: { code: /^-e([^]*)$/ },
}

/** Whether the value of an interpreter's option is the next word. */
export const takesNext = (lang: Language, option = ''): boolean =>
  INTERPRETER_OPTIONS[lang].values?.test(option) === true
