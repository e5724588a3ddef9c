import { isRecord, isText } from '../../../shared/basics/shapes'
import { resolvePath } from '../commandLine/paths'
import type { StepFiles } from '../lineFiles'
import { programArguments, valuesOf } from './programArguments'
import type { ProgramRef } from './programsOf'

/** The script of the folder's package that a package manager is told to run, if any. */
export const packageScript = (
  program: string,
  args: readonly string[],
  files: StepFiles,
): ProgramRef | undefined => {
  if (!/^(?:npm|pnpm|yarn|bun)$/.test(program)) return undefined
  const given = programArguments(
    args,
    program === 'npm' ? 'w:' : 'C:F:',
    FOLDERS.concat('filter', 'workspace'),
  )
  const name = scriptName(program, given.plain)
  // One of these runs files and code as well.
  const isOther =
    program === 'bun' &&
    (/\.\w+$/.test(name ?? '') || args.some(arg => /^(?:-[ep]|--eval|--print)$/.test(arg)))
  if (!name || isOther) return undefined
  const folder = resolvePath(files.folder, valuesOf(given, 'C', ...FOLDERS)[0] ?? '.')
  const file = resolvePath(folder, 'package.json')
  const ref = { label: `the “${name}” script`, lang: 'sh', folder } as const
  const found = files.textOf(file)
  // Whether it is missing for good shows with the other programs.
  if (!found) return { ...ref, file }
  if ('why' in found) return { ...ref, unread: found.why }
  files.allowance.spend('jsonCharacter', found.text.length)
  const scripts = scriptsIn(found.text)
  // Some package managers run those before and after it too.
  const lines = [`pre${name}`, name, `post${name}`].map(key => scripts[key]).filter(isText)
  return isText(scripts[name]) ? { ...ref, code: lines.join('\n') } : undefined
}

const FOLDERS = ['prefix', 'dir', 'cwd']

const scriptName = (program: string, [first = '', second]: readonly string[]) => {
  if (/^run(?:-script)?$/.test(first)) return second
  if (first === 't') return 'test'
  if (/^(?:start|test)$/.test(first)) return first
  return program === 'npm' || OWN_COMMANDS.has(first) ? undefined : first
}

/** What the package managers that need no "run" before a script's name do themselves. */
const OWN_COMMANDS = new Set(
  'add install i ci remove rm uninstall upgrade update up outdated init create why info view list ls config cache global dlx exec x link unlink publish pack audit login logout whoami import dedupe prune store env setup patch rebuild fetch deploy build-binary workspace workspaces version versions help pm'.split(
    ' ',
  ),
)

const scriptsIn = (text: string): Readonly<Record<string, unknown>> => {
  try {
    const content: unknown = JSON.parse(text)
    return isRecord(content) && isRecord(content.scripts) ? content.scripts : {}
  } catch {
    return {} // The package manager can't read it either.
  }
}
