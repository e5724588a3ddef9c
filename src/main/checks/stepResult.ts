/** What one step of the quick checks found, and how it is put. */
import { stripVTControlCharacters } from 'node:util'
import type { CommandResult } from '../runtimes/runShell'

export const CHECK_STEPS = ['typecheck', 'unit', 'e2e'] as const
export type CheckStep = (typeof CHECK_STEPS)[number]

export type StepResult = {
  readonly step: CheckStep
  readonly ok: boolean
  readonly line: string
  readonly detail?: string
  /** What to run again: files, or a command that takes none. Empty only when the step passed. */
  readonly failed: readonly string[]
}

export const passed = (step: CheckStep, line: string): StepResult => ({ step, ok: true, line, failed: [] })

/** The result of tests of which only the exit code and the output tell. */
export const unreported = (
  step: 'unit' | 'e2e',
  shown: string,
  { ok, output }: CommandResult,
  failed: readonly string[],
): StepResult => {
  const tests = step === 'unit' ? 'Unit tests' : 'E2E'
  if (ok) return passed(step, `${tests} passed (${shown}).`)
  return { step, ok, line: `${tests} failed (${shown}).`, detail: tail(output, 40), failed }
}

/** The beginning of an error, indented, without the stack frames of other people's code. */
export const firstLines = (text: string, count: number): readonly string[] =>
  linesOf(text)
    .filter(line => line.trim() && !/^\s+at\b.*(?:node_modules|node:internal)/.test(line))
    .slice(0, count)
    .map(line => `    ${line.trim()}`)

export const tail = (text: string, count: number): string => linesOf(text).slice(-count).join('\n')

const linesOf = (text: string): readonly string[] => stripVTControlCharacters(text).trimEnd().split(/\r?\n/)
