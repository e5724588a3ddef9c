/** Looks into the programs that a step starts, before they run. */
import { basename, dirname } from 'node:path'
import type { SimpleCommand } from '../../shared/shell/shellCommands'
import { commandsIn, MOST_LINES } from './commandsIn'
import { contentRisks } from './contentRisks'
import { type Language, langOfFile } from './languages'
import { filesBefore, type LineWrites, type StepFiles, writesOf } from './lineFiles'
import { fileCandidates, localModules } from './localModules'
import { wholePath } from './places'
import { FROM_WEB, type ProgramRef, programsOf } from './programsOf'
import type { ProgramRisks, RiskFinding, StepCheck, StepScene } from './scene'

/** How much is read for one step. The agent, and all else in the engine, waits for it. */
const MOST_PROGRAMS = 100
const MOST_TEXT = 400_000

/** Programs are read this many deep: those that the step starts, and those that these start. */
const DEEPEST = 2

/** The check of the programs that one step starts. The next step needs a new one. */
export const programRisksForStep = (): ProgramRisks => {
  const writes = new WeakMap<readonly SimpleCommand[], LineWrites>()
  let outer: StepFiles | undefined
  let programs = 0
  let length = 0
  const affords = (text = '') => {
    length += text.length
    return programs <= MOST_PROGRAMS && length <= MOST_TEXT
  }
  return (commands, at, scene, check) => {
    const command = commands[at]
    if (!command) return []
    const written = writes.get(commands) ?? writesOf(commands, scene)
    writes.set(commands, written)
    const files = filesBefore(written, at, { scene, outer })
    const isInLoop = commands.slice(0, at).some(({ sets }) => sets !== undefined)
    const before = outer
    outer = files
    const findings = programsOf(command, files, isInLoop).flatMap(program => {
      programs += 1
      return risksOf(program, { files, scene, check, affords })
    })
    outer = before
    return findings
  }
}

/** What a program is judged by, beside its text. */
type Start = {
  readonly files: StepFiles
  /** Where it starts. */
  readonly scene: StepScene
  readonly check: StepCheck
  /** Whether this text, or any more at all, may still be read for the step. */
  readonly affords: (text?: string) => boolean
}

const TOO_MUCH = "it's too much to read through"

const unchecked = (why: string, program: string): readonly RiskFinding[] => [
  { risk: 'unchecked', target: why, program },
]

const risksOf = (program: ProgramRef, start: Start): readonly RiskFinding[] => {
  const { files, scene, affords } = start
  const name = program.label || ('file' in program ? basename(program.file) : '')
  if (!affords()) return unchecked(TOO_MUCH, name)
  if ('unread' in program)
    return program.unread === FROM_WEB
      ? [{ risk: 'install', target: FROM_WEB, program: '' }]
      : unchecked(program.unread, name)
  const folder = program.folder ?? scene.folder
  const there = { ...start, scene: { ...scene, folder } }
  if ('code' in program) {
    const { lang, code } = program
    return textRisks({ label: name, lang, text: code, folders: [folder] }, there)
  }
  const named = wholePath(program.file, scene)
  const path = fileCandidates(named, program.lang).find(files.isFile) ?? named
  const label = program.label || basename(path)
  const found = program.mayBeInstalled && !files.isFile(path) ? undefined : files.textOf(path)
  if (!found) return []
  if ('why' in found) return unchecked(found.why, label)
  const lang = program.lang === 'other' ? langOfFile(basename(path), found.text) : program.lang
  return textRisks({ label, lang, text: found.text, folders: [dirname(path), folder] }, there)
}

/** A program whose text is at hand. */
type ReadProgram = {
  readonly label: string
  readonly lang: Language
  readonly text: string
  /** Where its own modules lie. */
  readonly folders: readonly string[]
}

const textRisks = (
  { label, lang, text, folders }: ReadProgram,
  { files, scene, check, affords }: Start,
): readonly RiskFinding[] => {
  if (scene.depth >= DEEPEST) return unchecked('it starts other programs, more than one level deep', label)
  const findings: RiskFinding[] = []
  const lines = new Set<string>()
  const look = (part: string, module?: string) => {
    if (!affords(part)) {
      findings.push(...unchecked(about(module, TOO_MUCH), label))
      return
    }
    findings.push(...contentRisks(part, lang, scene).map(risk => ({ ...risk, program: label })))
    const own = lang === 'sh' ? [part] : commandsIn(part, lang)
    if (own.length > MOST_LINES)
      findings.push(...unchecked(about(module, 'it runs too many commands to check'), label))
    for (const line of own.slice(0, MOST_LINES)) lines.add(line)
  }
  look(text)
  for (const module of localModules(text, lang, folders, files.isFile)) {
    const found = files.textOf(module)
    if (!found) continue
    if ('why' in found) findings.push(...unchecked(about(basename(module), found.why), label))
    else look(found.text, basename(module))
  }
  // The lines of shell code in the step itself are the step's own.
  const isStep = lang === 'sh' && !label
  const inside = isStep ? scene : { ...scene, depth: scene.depth + 1 }
  for (const command of lines) {
    const risk = check('Bash', { command }, inside)
    if (risk) findings.push(isStep ? risk : { ...risk, program: risk.program || label })
  }
  return findings
}

/** What is wrong with a program, or with a module that it uses. */
const about = (module: string | undefined, why: string) => (module ? `it uses ${module}, and ${why}` : why)
