/** What a step is judged by, beside its own words. */
import type { StepRisk } from '../../shared/permissions/permissions'
import type { Allowance } from './commandLine/allowance'
import type { ShellPlace } from './commandLine/paths'
import type { SimpleCommand } from './commandLine/shellCommands'
import type { Disk } from './places/disk'
import type { KnownPlaces } from './places/knownPlaces'

/** What a step would do that the person should approve. */
export type RiskFinding = {
  /** What it reads, and whose programs it runs, is judged apart. */
  readonly risk: Exclude<StepRisk, 'read' | 'brought'>
  /** What it is about: a path, a host, a command, a button, or why a program couldn't be checked. */
  readonly target?: string
  /** Where else it sends something. */
  readonly alsoTo?: readonly string[]
  /**
   * The program the step starts in which it was found: a file's name, "the “build” script", or nothing but an empty
   * text for code written into the step. Left out when the finding is about the command itself.
   */
  readonly program?: string
  /** The host of the checkout page. */
  readonly page?: string
}

export const finding = (risk: RiskFinding['risk'], target?: string): RiskFinding => ({
  risk,
  ...(target && { target }),
})

/** A tool's input. */
export type StepInput = Readonly<Record<string, unknown>>

/** Where a step is taken, and what all its checks share, so that nothing is worked out twice. It starts in `folder`. */
export type Ground = ShellPlace & {
  readonly places: KnownPlaces
  readonly disk: Disk
  readonly allowance: Allowance
  /** The command lines that were read, by the input they came in. */
  readonly lines: WeakMap<StepInput, readonly SimpleCommand[]>
}

/** That, and what else is known there. */
export type StepScene = Ground & {
  /** Whether the business uses this site already: the person opened it. That agents may open it is no reason. */
  readonly trusts: (host: string) => boolean
  /** Whether agents made this file, and nobody has taken over their work yet. */
  readonly isAgentsOwn: (path: string) => boolean
  /** The tool servers that the app itself gave this turn. A connected service may bear the same name. */
  readonly ownServers: ReadonlySet<string>
  /** How many programs deep a command line was found; 0 for the step itself. */
  readonly depth: number
  /** A package manager or git runs it by itself, so it isn't held up for clearing away an old build. */
  readonly isInstall?: true
  /** It is part of a build, which may install, delete and start what it makes, as builds do. */
  readonly isBuild?: true
  readonly programRisks: ProgramRisks
  /** What the lines that were judged came to, and what was read in their programs on the way. */
  readonly findings: WeakMap<StepInput, RiskFinding | undefined>
  readonly inPrograms: InProgram[]
}

/** A program's text, or a command line that it runs. */
export type InProgram = { readonly text: string } | { readonly line: StepInput; readonly ground: Ground }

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
export type StepCheck = (tool: string, input: StepInput, scene: StepScene) => RiskFinding | undefined
