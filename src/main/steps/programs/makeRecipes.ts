/** What a project's Makefile or justfile runs for the targets that a command names. */
import { resolvePath } from '../commandLine/paths'
import { MADE_IN_STEP, RUNS_NEW, type StepFiles } from '../lineFiles'
import type { RiskFinding } from '../scene'
import { IS_AGENT } from './agentPrograms'
import { programArguments, valuesOf } from './programArguments'
import type { ProgramRef } from './programsOf'

export const makeRecipes = (
  program: string,
  args: readonly string[],
  files: StepFiles,
): readonly ProgramRef[] => {
  const given = programArguments(args, 'C:f:I:o:W:d:', ['directory', 'file', 'makefile', 'justfile'])
  if (given.options.some(({ name }) => /^(?:n|dry-run|just-print|v|version|l|list)$/.test(name))) return []
  const folder = resolvePath(files.folder, valuesOf(given, 'C', 'directory')[0] ?? '.')
  const named = valuesOf(given, 'f', 'file', 'makefile', 'justfile')
  const names = named.length ? named : program === 'just' ? JUSTFILES : MAKEFILES
  const paths = names.map(name => resolvePath(folder, name))
  const path = paths.find(files.isFile) ?? paths.at(-1) ?? ''
  const found = files.textOf(path)
  if (found && 'why' in found && found.why === MADE_IN_STEP)
    return [{ label: path.slice(folder.length + 1), lang: 'sh', folder, unread: RUNS_NEW }]
  if (!found || 'why' in found || found.text.length > BIGGEST) return []
  files.allowance.spend('character', 4 * found.text.length)
  // Variables may stand among them, and the number behind "-j".
  const targets = given.plain.filter(arg => !/=|^\d+$/.test(arg))
  const lines = linesFor(targets, found.text, files)
  return lines.length
    ? [
        {
          label: path.slice(folder.length + 1),
          lang: 'sh',
          folder,
          isBuild: true,
          code: lines.join('\n'),
        },
      ]
    : []
}

/** Whether a finding is more than builds do all the time: they install, delete, and start what they have made. */
export const countsInBuild = ({ risk, target = 'http' }: RiskFinding): boolean =>
  /^(?:admin|signin|spend|send)$/.test(risk) ||
  target === IS_AGENT ||
  (risk === 'install' && target.startsWith('http'))

const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile']
const JUSTFILES = ['justfile', 'Justfile', '.justfile']

/** A longer one, or more lines, would take the time that the rest of the step is judged in. */
const BIGGEST = 50_000
const MOST_LINES = 150

type Rule = { readonly needs: readonly string[]; readonly lines: readonly string[] }

/** The lines for the shell of these targets, or else of the first, and of all that they need. */
const linesFor = (targets: readonly string[], text: string, files: StepFiles): readonly string[] => {
  const { rules, values } = readRules(text, files)
  const [first = ''] = [...rules.keys()].filter(name => !name.startsWith('.'))
  const wanted = new Set(targets.length ? targets : [first])
  const lines: string[] = []
  // What a target needs joins the end of the set, and its turn comes too.
  for (const target of wanted) {
    for (const rule of rules.get(target) ?? []) {
      for (const name of rule.needs) wanted.add(name)
      lines.push(...rule.lines)
    }
    if (lines.length >= MOST_LINES) break
  }
  return lines.slice(0, MOST_LINES).map(line => asShellLine(line, values))
}

const readRules = (text: string, { allowance }: StepFiles) => {
  const rules = new Map<string, Rule[]>()
  const values = new Map<string, string>()
  let lines: string[] = []
  for (const line of text.replaceAll(/\\\r?\n/g, ' ').split('\n')) {
    allowance.spend('word')
    if (/^[ \t]/.test(line)) {
      if (line.trim()) lines.push(line.trim())
      continue
    }
    const [, name, value = ''] = /^(?:export )?([\w.-]+)[ \t]*[:?+]{0,2}=(.*)/.exec(line) ?? []
    if (name) {
      values.set(name, value.trim())
      continue
    }
    const end = line.indexOf(':')
    if (end < 1 || line.startsWith('#')) continue
    const [needed = '', own] = line.slice(end).replace(/^:+/, '').split(';', 2)
    lines = own?.trim() ? [own.trim()] : []
    const rule = { needs: needed.split(/\s+/).filter(Boolean), lines }
    for (const target of line.slice(0, end).split(/\s+/).filter(Boolean)) {
      allowance.spend('glance')
      const known = rules.get(target)
      if (known) known.push(rule)
      else rules.set(target, [rule])
    }
  }
  return { rules, values }
}

/** A line with make's own signs taken away, and its variables put in or written as the shell's. */
const asShellLine = (line: string, values: ReadonlyMap<string, string>): string =>
  line
    .replace(/^[@+-]+\s*/, '')
    .replaceAll(/\$\((?:shell )([^()]*)\)/g, '$$$$($1)')
    .replaceAll(
      /\$[({]([\w.-]+)[)}]/g,
      (_, name: string) => values.get(name) ?? `$${name.replaceAll(/\W/g, '_')}`,
    )
    .replaceAll('$$', '$')
