/**
 * The rules "Always allow" and "Never allow", such as `Bash(git push *)`, `Edit(.env*)` or `mcp__mail`. Claude Code
 * reads them itself; this is for the steps of other programs.
 */
import { isText } from '../../shared/basics/shapes'
import { WRITE_TOOLS } from '../../shared/permissions/tools'
import { urlHost } from '../../shared/permissions/webHosts'
import { changedPaths } from './places/changedPaths'
import { startedByOptions } from './commandLine/allCommands'
import { commandWords, programName } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { wholePath } from './places/places'
import { readTargets } from './places/readTargets'
import { changesNothing } from './readOnlyCommand'
import type { StepInput, StepScene } from './scene'
import { writtenFile } from './stepRisk'

type Rule = { readonly name: string; readonly pattern: string | undefined }

/** The first rule that holds for any part of a step. What is too much to look at is against any rule that might. */
export const ruleAgainst = (
  rules: readonly string[],
  tool: string,
  input: StepInput,
  scene: StepScene,
): string | undefined =>
  rules.find(text => {
    const rule = ruleOf(text)
    if (tool === 'Bash' && /^(?:Bash|Read|Edit)$/.test(rule.name) && rule.pattern !== undefined) {
      const { name, pattern } = rule
      return scene.allowance.within(() => isAgainstLine(name, pattern, input, scene), true)
    }
    return names(rule, tool) && scene.allowance.within(() => fits(rule, tool, input, scene, 'some'), true)
  })

/** Whether the rules allow all of a step. */
export const allowedByRules = (
  texts: readonly string[],
  tool: string,
  input: StepInput,
  scene: StepScene,
): boolean => {
  const rules = texts.map(ruleOf).filter(rule => names(rule, tool))
  const allowsAll = (): boolean =>
    tool === 'Bash'
      ? rules.some(({ pattern }) => pattern === undefined) ||
        commandsOf(input, scene).every(
          command => allowsCommand(rules, command) && !startsMore(rules, command, scene),
        )
      : rules.some(rule => fits(rule, tool, input, scene, 'every'))
  return rules.length > 0 && scene.allowance.within(allowsAll, false)
}

/**
 * Whether the rules allow a command that starts another program by its options, as `git fetch --upload-pack=…` does, and
 * not that program. Claude Code takes a star for any options, so it wouldn't ask.
 */
export const hidesProgram = (texts: readonly string[], input: StepInput, scene: StepScene): boolean => {
  const rules = texts.map(ruleOf).filter(rule => names(rule, 'Bash'))
  if (!rules.length || rules.some(({ pattern }) => pattern === undefined)) return false
  const hides = (command: SimpleCommand): boolean =>
    [command.words, commandWords(command.words)].some(words =>
      allowsCommand(rules, { words, redirects: [] }),
    ) && startsMore(rules, command, scene)
  return scene.allowance.within(() => commandsOf(input, scene).some(hides), true)
}

const allowsCommand = (
  rules: readonly Rule[],
  { words, redirects, unreadable }: Pick<SimpleCommand, 'words' | 'redirects' | 'unreadable'>,
): boolean =>
  unreadable === undefined &&
  redirects.every(path => path === '/dev/null') &&
  rules.some(({ pattern = '*' }) => fitsCommand(pattern, words))

/** Whether a command starts others by its options that no rule allows. Those that only look do no harm. */
const startsMore = (rules: readonly Rule[], command: SimpleCommand, scene: StepScene): boolean =>
  startedByOptions(command, whereItRuns(command, scene), scene.allowance).some(
    started => !changesNothing(started) && !allowsCommand(rules, started),
  )

const ruleOf = (text: string): Rule => {
  const [, name = '', pattern] = /^([^(]*)(?:\((.*)\))?$/s.exec(text.trim()) ?? []
  return { name, pattern: pattern === '*' ? undefined : pattern || undefined }
}

const names = ({ name }: Rule, tool: string): boolean =>
  fitsStars(name, tool) ||
  (name.startsWith('mcp__') && tool.startsWith(`${name}__`)) ||
  (WRITE_TOOLS.has(name) && WRITE_TOOLS.has(tool)) ||
  (name === 'Read' && tool === 'Grep')

/** `how` says whether a file counts by either of its name and the place that it leads to, or only by both. */
const fits = (
  { pattern }: Rule,
  tool: string,
  input: StepInput,
  scene: StepScene,
  how: 'some' | 'every',
): boolean => {
  if (pattern === undefined) return true
  if (pattern.startsWith('domain:')) {
    return fitsStars(pattern.slice('domain:'.length).toLowerCase(), urlHost(tool, input) ?? '')
  }
  const file = writtenFile(input) || (isText(input.path) ? input.path : '')
  return file !== '' && placesOf(wholePath(file, scene), scene)[how](path => fitsPath(pattern, path, scene))
}

/** A command is against a rule for the files that it reads or changes, too. */
const isAgainstLine = (name: string, pattern: string, input: StepInput, scene: StepScene): boolean => {
  const commands = commandsOf(input, scene)
  if (name === 'Bash') {
    return commands.some(({ words }) => {
      const [program, ...args] = commandWords(words)
      return fitsCommand(pattern, words) || fitsCommand(pattern, [programName(program), ...args])
    })
  }
  const paths =
    name === 'Read'
      ? readTargets('Bash', input, scene).map(({ path }) => path)
      : commands.flatMap(command =>
          changedPaths(command).map(({ path }) => wholePath(path, whereItRuns(command, scene))),
        )
  return paths.flatMap(path => placesOf(path, scene)).some(path => fitsPath(pattern, path, scene))
}

const placesOf = (path: string, { disk }: StepScene): readonly string[] => [path, disk.followLinks(path)]

/** "git push *", and the older "git push:*", hold without any further word too. */
const fitsCommand = (pattern: string, words: readonly string[]): boolean => {
  const line = words.join(' ')
  const start = /^(.*)[ :]\*$/s.exec(pattern)?.[1]
  return start === undefined
    ? fitsStars(pattern, line)
    : fitsStars(start, line) || fitsStars(`${start} *`, line)
}

/**
 * As in .gitignore, from the folder that the agent works in: a name alone counts at any depth, and a folder with all
 * that is in it. "//" begins at the root of the disk, "~/" at home.
 */
const fitsPath = (pattern: string, path: string, { home, places }: StepScene): boolean => {
  const [start = ''] = /^(?:\/\/|~\/|\.?\/)/.exec(pattern) ?? []
  const parts = pattern.slice(start.length).split('/').filter(Boolean)
  const wanted = start || parts.length > 1 ? parts : ['**', ...parts]
  const roots = start === '//' ? [''] : start === '~/' ? [home] : places.own
  return roots.some(
    root => path.startsWith(`${root}/`) && fitsParts(wanted, path.slice(root.length + 1).split('/')),
  )
}

const fitsParts = ([wanted, ...more]: readonly string[], parts: readonly string[]): boolean => {
  if (wanted === undefined) return true
  if (wanted === '**') return parts.some((_, at) => fitsParts(more, parts.slice(at)))
  const [part, ...rest] = parts
  return part !== undefined && fitsStars(wanted, part) && fitsParts(more, rest)
}

/** Each star stands for any text. It takes one pass, however long the text is. */
const fitsStars = (pattern: string, text: string): boolean => {
  const [first = '', ...middle] = pattern.split('*')
  const last = middle.pop()
  if (last === undefined) return text === first
  let at = text.startsWith(first) ? first.length : -1
  for (const piece of middle) {
    const found = at < 0 ? -1 : text.indexOf(piece, at)
    at = found < 0 ? -1 : found + piece.length
  }
  return at >= 0 && text.length - last.length >= at && text.endsWith(last)
}
