/**
 * Shell lines, taken apart without running them: every check of an agent's command works on these records. A line
 * is read the way the shell would, with its loops, conditions, functions and all it runs on the way in `$( )`.
 */
import { Allowance } from './allowance'
import type { ShellPlace } from './paths'
import { ShellReader } from './reader'

/** One program that a line runs, or something the shell does itself. */
export type SimpleCommand = {
  /**
   * As the program gets them, without quotes and escapes, after the variables set for it. What the shell puts in
   * only as the line runs stays as written: `$file`, `$(date)`, `*.csv`. There is always at least one word.
   */
  readonly words: readonly string[]
  /** Its words as the line has them, where the values of variables have been put in since. */
  readonly written?: readonly string[]
  /** The files its output goes to. */
  readonly redirects: readonly string[]
  /** The files it reads its input from. */
  readonly inputs?: readonly string[]
  /** The text that stands in the line as its input. */
  readonly heredoc?: string
  /** With a heredoc: it runs whatever comes of the commands before it, and no redirect of it adds to a file. */
  readonly overwrites?: true
  /** The folder it runs in, when the line's own is known. */
  readonly cwd?: string
  /** The commands whose output comes in through a pipe; those before them are in their own `piped`. */
  readonly piped?: readonly SimpleCommand[]
  /** The commands whose output is put into its words or its heredoc. They are on the list as well. */
  readonly inserted?: readonly SimpleCommand[]
  /** For the list of a `for`: the variable that is each of its words in turn. */
  readonly sets?: string
  /** The words in which the value of a variable may become several words, since it isn't in quotes. */
  readonly split?: ReadonlySet<string>
  /** The function whose body it begins. */
  readonly defines?: string
  /** The words in which a "$" or a backquote stands for itself. */
  readonly literal?: ReadonlySet<string>
  /**
   * Set on a record of its own, the last, when some of the line couldn't be read: why, as a sentence about the
   * program ("it's too much to read through"). Its only word is the text that was left. Such a line is never harmless.
   */
  readonly unreadable?: string
}

/**
 * The simple commands of a line, in the order in which they end. Never throws: a line that the allowance isn't
 * enough for is unreadable as a whole. `isSure` is false for a line that another command may or may not run.
 *
 * What the shell does itself is put down as the program that would do the same, so that checks need to know programs
 * only: `[[` is `[`, the list of a `for` and the word of a `case` are an `echo`, and files without a command, as in
 * `> notes.txt` or `done < names.txt`, belong to a `cat`.
 */
export const shellCommands = (
  line: string,
  place?: ShellPlace,
  allowance = new Allowance(),
  { isSure = true } = {},
): readonly SimpleCommand[] => new ShellReader(line, place, allowance, isSure).read()
