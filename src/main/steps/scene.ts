/** What a step is judged by, beside its own words. */
import type { StepRisk } from '../../shared/permissions'
import type { ShellPlace } from '../../shared/shell/paths'
import type { SimpleCommand } from '../../shared/shell/shellCommands'

/** What a step would do that the person should approve. */
export type RiskFinding = {
  /** Reading is judged apart. */
  readonly risk: Exclude<StepRisk, 'read'>
  /** What it is about: a path, a host, a command, a button, or why a program couldn't be checked. */
  readonly target?: string
  /**
   * The program the step starts in which it was found: a file's name, "the “build” script", or nothing but an empty
   * text for code written into the step. Left out when the finding is about the command itself.
   */
  readonly program?: string
  /** The host of the checkout page. */
  readonly page?: string
}

/** Where a step is taken, and what is known there. A step starts in `folder`. */
export type StepScene = ShellPlace & {
  /** The folders the step may change: the turn's own and the project's. All are absolute. */
  readonly roots: readonly string[]
  readonly disk: Disk
  /** Whether the business uses this site already: the person opened or allowed it. An agent's visit is no reason. */
  readonly trusts: (host: string) => boolean
  /** The tool servers that the app itself gave this turn. A connected service may bear the same name. */
  readonly ownServers: ReadonlySet<string>
  /** How many programs deep a command line was found; 0 for the step itself. */
  readonly depth: number
  readonly programRisks: ProgramRisks
}

/** The little that the judgement asks of the file system. Nothing here throws. */
export type Disk = {
  /** Whether "Notes" and "notes" are the same file. */
  readonly ignoresCase: boolean
  /** Where a path leads once all links are followed; nothing when there is no such file. */
  readonly realPath: (path: string) => string | undefined
  readonly isFolder: (path: string) => boolean
  /** Whether it was asked so often that it stopped answering. What it was asked about since isn't known. */
  readonly isSpent: () => boolean
}

/**
 * Judges the programs that a command starts by their text. `commands` is the whole line and `at` the command's place
 * on it. Shell code among a command's own arguments, as in `bash -c "…"`, stands on the line by itself and isn't
 * handed over. Command lines found in a program go back to `check`, in a scene one program deeper.
 */
export type ProgramRisks = (
  commands: readonly SimpleCommand[],
  at: number,
  scene: StepScene,
  check: StepCheck,
) => readonly RiskFinding[]

/** Judges one step: a tool's name and its input. */
export type StepCheck = (
  tool: string,
  input: Readonly<Record<string, unknown>>,
  scene: StepScene,
) => RiskFinding | undefined
