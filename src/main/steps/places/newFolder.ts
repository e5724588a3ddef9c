/** The folders for temporary files that a line makes for itself, so that it may also clear them away. */
import { commandWords, programName } from '../commandLine/commandWords'
import type { SimpleCommand } from '../commandLine/shellCommands'

const MAKES = /mktemp(?:[ \t]+(?:[\w./=-]+|'[\w./-]+'|"?\$\{?TMPDIR(?::-[\w/]+)?\}?[\w./-]*"?))*/.source

/** What stands in a line for a folder that `mktemp -d` has just made. */
const MADE = new RegExp(
  `^(?:\\$\\(|\`)[ \\t]*${MAKES}(?:[ \\t]*2>[ \\t]*/dev/null)?(?:[ \\t]*\\|\\|[ \\t]*${MAKES})?[ \\t]*(?:\\)|\`)$`,
)

export const isNewFolder = (word: string): boolean => MADE.test(word) && /[ \t]-(?:q?d|-directory)/.test(word)

/** Whether such a folder holds nothing but what the line has made there: nothing was moved into it before. */
export const holdsOwnFiles = (earlier: readonly SimpleCommand[]): boolean =>
  !earlier.some(({ words, cwd = '', defines }) => {
    const [program, ...args] = commandWords(words)
    // A function may bear the name of the program that makes it.
    if (defines === 'mktemp') return true
    if (!/^(?:mv|rsync)$/.test(programName(program))) return false
    const takesFolder = args.some(arg => /^-[a-zA-Z]*t|^--target/.test(arg))
    return takesFolder || /mktemp/.test(`${cwd} ${args.at(-1) ?? ''}`)
  })
