/**
 * The lists in a project from which well-known tools have git run commands as its hooks. Git's own folder only names
 * the tool, so a change to the list counts at the next commit already.
 */
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { Allowance } from '../commandLine/allowance'
import { resolvePath } from '../commandLine/paths'
import type { StepFiles } from '../lineFiles'
import { readPackage } from './packageScripts'

/** What such a list, or the folder with its scripts, may be called; for a pattern. */
export const HOOK_LISTS =
  /\.?lefthook(?:-local)?\.(?:ya?ml|jsonc?|toml)|\.pre-commit-config\.ya?ml|\.?simple-git-hooks\.(?:[cm]?js|json)/
    .source

/** The lines for the shell that the lists at the top of a checkout have for a hook. */
export const listedHooks = (hook: string, top: string, files: StepFiles): readonly string[] => {
  const textOf = (name: string) => {
    const found = files.textOf(resolvePath(top, name))
    if (!found || 'why' in found) return ''
    files.allowance.spend('character', found.text.length)
    return found.text
  }
  return [
    ...LEFTHOOK.flatMap(name => {
      const section = sectionOf(textOf(name), hook)
      const scripts = section.matchAll(/^[ \t]+(?:-[ \t]+script:[ \t]*)?["']?([\w.-]+\.\w+)["']?:?[ \t]*$/gm)
      return [
        ...valuesOf(section, 'run'),
        ...Array.from(scripts, ([, script = '']) => `.lefthook/${hook}/${script}`),
      ]
    }),
    ...localHooks(textOf('.pre-commit-config.yaml'), hook),
    ...hooksInPackage(textOf('package.json'), files.allowance).flatMap(([name, line]) =>
      name === hook ? [line] : [],
    ),
  ]
}

const LEFTHOOK = ['lefthook.yml', '.lefthook.yml', 'lefthook-local.yml']

/** Whether a package's file would list other hooks than before. */
export const changesHooks = (before: string, after: string, allowance: Allowance): boolean =>
  JSON.stringify(hooksInPackage(before, allowance)) !== JSON.stringify(hooksInPackage(after, allowance))

/** The names under which a package's file lists hooks. That of Husky is mostly a dependency's. */
export const NAMES_HOOKS = /["'.](?:simple-git-hooks|gitHooks|husky\.hooks)\b/
const MAY_LIST = /"(?:simple-git-hooks|gitHooks|husky)"/

const hooksInPackage = (
  text: string,
  allowance: Allowance,
): readonly (readonly [hook: string, line: string])[] => {
  allowance.spend('character', text.length)
  if (!MAY_LIST.test(text)) return []
  allowance.spend('jsonCharacter', text.length)
  const { 'simple-git-hooks': simple, gitHooks, husky } = readPackage(text)
  return [simple, gitHooks, isRecord(husky) && husky.hooks]
    .filter(isRecord)
    .flatMap(Object.entries)
    .flatMap(([hook, line]) => (isText(line) ? [[hook, line] as const] : []))
}

/** Those that the project brings itself. The others come from repositories that are fetched, like packages. */
const localHooks = (text: string, hook: string) =>
  text
    .split(/^(?=[ \t]*-[ \t]+repo:)/m)
    .filter(repository => /^[ \t]*-[ \t]+repo:[ \t]*["']?local\b/.test(repository))
    .flatMap(repository => repository.split(/^(?=[ \t]*-[ \t]+\w+:)/m))
    .filter(each => {
      const [stages = 'pre-commit'] = /\bstages:[^\n]*(?:\n\s*-[^\n:]*)*/.exec(each) ?? []
      const isCode = !/\blanguage:\s*["']?(?:pygrep|fail|docker)/.test(each)
      return isCode && (stages.includes(hook) || stages.includes(hook.replace(/^pre-/, ' ')))
    })
    .flatMap(each => valuesOf(each, 'entry'))

/** The lines below a name at the left edge of such a file. */
const sectionOf = (text: string, name: string): string => {
  const lines = text.split('\n')
  const at = lines.findIndex(line => line.replaceAll(/["']/g, '').startsWith(`${name}:`))
  return at < 0 ? '' : [lines[at]?.slice(name.length), ...deeperThan(0, lines, at)].join('\n')
}

/** The lines behind one that belong to it, since they begin further in. */
const deeperThan = (edge: number, lines: readonly string[], at: number): readonly string[] => {
  let end = at + 1
  while (end < lines.length && !lines[end]?.slice(0, edge + 1).trim()) end += 1
  return lines.slice(at + 1, end)
}

/** The values of a name, each on its line or in the deeper lines behind it. */
const valuesOf = (text: string, name: string): readonly string[] => {
  const lines = text.split('\n')
  const isNamed = new RegExp(`(?:^|[{,]\\s{0,9})["']?${name}["']?:\\s{0,9}(.*)$`)
  return lines.flatMap((line, at) => {
    const start = line.search(/[^\s-]/)
    const [, value] = isNamed.exec(line.slice(Math.max(0, start))) ?? []
    if (value === undefined) return []
    const below = deeperThan(start, lines, at)
    if (/^[|>]/.test(value)) return below.join(value.startsWith('|') ? '\n' : ' ')
    const whole = [value, ...below].join(' ').trim()
    return /^(["'])([^]*)\1/.exec(whole)?.[2] ?? whole
  })
}
