/** Looks into the programs that a step starts, before they run. */
import { basename, dirname } from 'node:path'
import { TOO_MUCH } from '../commandLine/allowance'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { commandsIn } from '../commandsIn'
import { contentRisks } from './contentRisks'
import { type Language, langOfFile } from './languages'
import { filesBefore, type LineWrites, type StepFiles, writesOf } from '../lineFiles'
import { fileCandidates, localModules } from './localModules'
import { wholePath } from '../places/places'
import { countsInBuild } from './makeRecipes'
import { FROM_WEB, PICKED_LATE, type ProgramRef, programsOf } from './programsOf'
import { withoutCleaning } from './packageScripts'
import type { ProgramRisks, RiskFinding, StepCheck, StepScene } from '../scene'

/** Programs are read this many deep: those that the step starts, and those that these start. */
const DEEPEST = 2
/** An install often builds, with scripts that start others. They are read as deep as if somebody had typed the build. */
const AT_INSTALL = -2

/** The check of the programs that one step starts. The next step needs a new one. */
export const programRisksForStep = (): ProgramRisks => {
  const writes = new WeakMap<readonly SimpleCommand[], LineWrites>()
  let outer: StepFiles | undefined
  const programRisks: ProgramRisks = (commands, at, scene, check) => {
    const command = commands[at]
    if (!command) return []
    const written = writes.get(commands) ?? writesOf(commands, scene)
    writes.set(commands, written)
    const files = filesBefore(written, at, { scene, outer })
    const programs = programsOf(command, files)
    const before = outer
    outer = files
    const findings: RiskFinding[] = []
    for (const program of programs) {
      const name = program.label || ('file' in program ? basename(program.file) : '')
      // What was found before the allowance ran out stays.
      const read = () => {
        for (const finding of risksOf(program, name, { files, scene, check }))
          if (!program.isBuild || countsInBuild(finding)) findings.push(finding)
        return []
      }
      findings.push(...scene.allowance.within<readonly RiskFinding[]>(read, [unchecked(TOO_MUCH, name)]))
    }
    outer = before
    return findings
  }
  return (commands, at, scene, check) =>
    scene.allowance.within(
      () => programRisks(commands, at, scene, check),
      [{ risk: 'unchecked', target: TOO_MUCH }],
    )
}

/** What a program is judged by, beside its text. */
type Start = {
  readonly files: StepFiles
  /** Where it starts. */
  readonly scene: StepScene
  readonly check: StepCheck
}

const unchecked = (why: string, program: string): RiskFinding => ({ risk: 'unchecked', target: why, program })

const risksOf = (program: ProgramRef, name: string, start: Start): Iterable<RiskFinding> => {
  const { files, scene } = start
  if ('unread' in program)
    return program.unread === FROM_WEB
      ? [{ risk: 'install', target: FROM_WEB, program: '' }]
      : [unchecked(program.unread, name)]
  const folder = program.folder ?? scene.folder
  const install = program.isUnnamed && !scene.isInstall && ({ isInstall: true, depth: AT_INSTALL } as const)
  const build = program.isBuild && ({ isBuild: true, depth: Math.min(scene.depth, AT_INSTALL) } as const)
  const there = { ...start, scene: { ...scene, folder, ...install, ...build } }
  if ('code' in program) {
    const { lang, code } = program
    return textRisks({ label: name, lang, text: code, folders: [folder], isAgents: !name }, there)
  }
  const named = wholePath(program.file, scene)
  const path = fileCandidates(named, program.lang).find(files.isFile) ?? named
  if (program.isPattern && !files.isFile(path)) {
    const paths = files.matching(path)
    return paths
      ? paths.flatMap(each => [...risksOf({ ...program, file: each, isPattern: false }, '', start)])
      : [unchecked(PICKED_LATE, name)]
  }
  const label = program.label || basename(path)
  const found = program.mayBeInstalled && !files.isFile(path) ? undefined : files.textOf(path)
  if (!found) return []
  if ('why' in found) return [unchecked(found.why, label)]
  const lang = program.lang === 'other' ? langOfFile(basename(path), found.text) : program.lang
  const isAgents = files.writesTo(path).length > 0 || scene.isAgentsOwn(path)
  return textRisks({ label, lang, text: found.text, folders: [dirname(path), folder], isAgents }, there)
}

/** A program whose text is at hand. */
type ReadProgram = {
  readonly label: string
  readonly lang: Language
  readonly text: string
  /** Where its own modules lie. */
  readonly folders: readonly string[]
  /** An agent has written it just now, rather than the people whose project it is. */
  readonly isAgents: boolean
}

function* textRisks(
  { label, lang, text: written, folders, isAgents }: ReadProgram,
  { files, scene, check }: Start,
): Generator<RiskFinding> {
  const text = scene.isInstall && lang === 'sh' ? withoutCleaning(written) : written
  if (scene.depth >= DEEPEST) {
    yield unchecked('it starts other programs, more than one level deep', label)
    return
  }
  const deedsIn = (part: string) =>
    contentRisks(part, lang, scene, isAgents).map(risk => ({ ...risk, program: label }))
  const parts = [text]
  yield* deedsIn(text)
  for (const module of localModules(text, lang, folders, files.isFile)) {
    const found = files.textOf(module)
    if (!found) continue
    if ('why' in found) yield unchecked(`it uses ${basename(module)}, and ${found.why}`, label)
    else {
      parts.push(found.text)
      yield* deedsIn(found.text)
    }
  }
  if (lang !== 'sh') scene.inPrograms.push(...parts.map(part => ({ text: part })))
  // The lines of shell code in the step itself are the step's own.
  const isStep = lang === 'sh' && !label
  const inside = isStep ? scene : { ...scene, depth: scene.depth + 1 }
  const lines = lang === 'sh' ? parts : parts.flatMap(part => commandsIn(part, lang, scene.allowance))
  for (const command of new Set(lines)) {
    const line = { command }
    scene.inPrograms.push({ line, ground: inside })
    const risk = check('Bash', line, inside)
    if (risk) yield isStep ? risk : { ...risk, program: risk.program || label }
  }
}
