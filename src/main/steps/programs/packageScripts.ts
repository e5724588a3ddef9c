import { parsedJson } from '../../../shared/basics/parsedJson'
import { fieldsOf, isText } from '../../../shared/basics/shapes'
import { resolvePath } from '../commandLine/paths'
import { MADE_IN_STEP, RUNS_NEW, type StepFiles } from '../lineFiles'
import { lockedSources, namedSources, type Source, unknownScripts } from './dependencySources'
import { programArguments, valuesOf } from './programArguments'
import type { ProgramRef } from './programsOf'

/** The scripts of the folder's package that a package manager runs, if any. */
export const packageScripts = (
  program: string,
  args: readonly string[],
  files: StepFiles,
): readonly ProgramRef[] => {
  if (!/^(?:npm|pnpm|yarn|bun)$/.test(program)) return []
  const given = programArguments(args, program === 'npm' ? 'w:' : 'C:F:', FOLDERS.concat(OTHER_VALUES))
  const name = scriptName(program, given.plain)
  // One of these runs files and code as well.
  const isOther =
    program === 'bun' &&
    (/\.\w+$/.test(name ?? '') || args.some(arg => /^(?:-[ep]|--eval|--print)$/.test(arg)))
  if (isOther) return []
  const folder = resolvePath(files.folder, valuesOf(given, 'C', ...FOLDERS)[0] ?? '.')
  if (name) return namedScript(name, folder, files)
  if (given.options.some(option => RUNS_NONE.test(option.name))) return []
  const { own, sources } = runsUnasked(program, given.plain, folder, files)
  return [
    ...(own.length ? unnamedScripts(own, folder, files) : []),
    ...sources.flatMap(source =>
      'address' in source
        ? unknownScripts(source.address)
        : dependencyScripts(resolvePath(folder, source.folder), files),
    ),
  ]
}

const RUNS_NONE = /^(?:ignore-scripts|g|global|h|help|v|version)$/

const namedScript = (name: string, folder: string, files: StepFiles): readonly ProgramRef[] => {
  const ref = refOf(name, folder)
  const file = resolvePath(folder, 'package.json')
  const found = files.textOf(file)
  // Whether it is missing for good shows with the other programs.
  if (!found) return [{ ...ref, file }]
  if ('why' in found) return [{ ...ref, unread: found.why }]
  files.allowance.spend('jsonCharacter', found.text.length)
  const scripts = partOfPackage(found.text, 'scripts')
  // Some package managers run those before and after it too.
  const lines = [`pre${name}`, name, `post${name}`].map(key => scripts[key]).filter(isText)
  return isText(scripts[name]) ? [{ ...ref, code: lines.join('\n') }] : []
}

const unnamedScripts = (
  names: readonly string[],
  folder: string,
  files: StepFiles,
): readonly ProgramRef[] => {
  const ref = { ...refOf(names[0] ?? '', folder), isUnnamed: true }
  const file = resolvePath(folder, 'package.json')
  const found = files.textOf(file)
  if (!found) return [{ ...ref, file }]
  if ('why' in found) return [{ ...ref, unread: found.why === MADE_IN_STEP ? RUNS_NEW : found.why }]
  files.allowance.spend('jsonCharacter', found.text.length)
  const scripts = partOfPackage(found.text, 'scripts')
  return names.flatMap(name => {
    const code = scripts[name]
    return isText(code) ? [{ ...refOf(name, folder), isUnnamed: true, code }] : []
  })
}

/** Those of a package that lies in the project. Most have none that an install runs. */
const dependencyScripts = (folder: string, files: StepFiles): readonly ProgramRef[] => {
  const found = files.textOf(resolvePath(folder, 'package.json'))
  // What lies outside the project didn't come with it.
  const mayRun =
    found &&
    ('why' in found ? found.why === MADE_IN_STEP : /"(?:pre|post)?(?:install|prepare)"/.test(found.text))
  return mayRun ? unnamedScripts(AT_INSTALL.split(' '), folder, files) : []
}

const refOf = (script: string, folder: string) =>
  ({ label: `the “${script}” script`, lang: 'sh', folder }) as const

/** What a package manager runs by itself: the folder's own scripts, and those of packages from elsewhere. */
const runsUnasked = (
  program: string,
  [command = program === 'yarn' ? 'install' : '', ...packages]: readonly string[],
  folder: string,
  files: StepFiles,
): { readonly own: readonly string[]; readonly sources: readonly Source[] } => {
  const adds = packages.length > 0 && INSTALLS.test(command)
  const own = OWN_SCRIPTS.find(([commands]) => commands.test(command))?.[1].split(' ') ?? []
  // To add a package, most leave the folder's own scripts alone.
  if (adds) return { own: /^(?:yarn|bun)$/.test(program) ? own : [], sources: namedSources(packages) }
  // The others run only what the person has allowed.
  const hasLock = /^(?:npm|yarn)$/.test(program) && own.includes('postinstall')
  return { own, sources: hasLock ? lockedSources(folder, files) : [] }
}

export const INSTALLS =
  /^(?:i|in|ins|inst|insta|instal|install|isntall|add|link|ln|ci|ic|clean-install|install-clean)$/
const AT_INSTALL = 'preinstall install postinstall prepublish preprepare prepare postprepare'

const OWN_SCRIPTS: readonly (readonly [commands: RegExp, scripts: string])[] = [
  [INSTALLS, AT_INSTALL],
  [/^(?:c?it|(?:clean-)?install-(?:ci-)?test)$/, `${AT_INSTALL} pretest test posttest`],
  [/^pack$/, 'prepack prepare postpack'],
  [/^publish$/, 'prepublishOnly prepack prepare postpack publish postpublish'],
  [/^version$/, 'preversion version postversion'],
  [/^stop$/, 'prestop stop poststop'],
  [/^restart$/, 'prestop stop poststop prerestart restart postrestart prestart start poststart'],
]

/** A script without its commands that only clear away what a build makes. */
export const withoutCleaning = (script: string): string => script.replaceAll(CLEANING, 'true')

const BUILT =
  /(?:\.\/)?(?:dist|build|out|lib|es|esm|cjs|types|coverage|te?mp|\.(?:cache|next|nuxt|output|turbo)|[\w.*-]{0,99}\.tsbuildinfo)(?:\/\*{0,2})?/
    .source
const CLEANING = new RegExp(
  `\\b(?:(?:npx\\s)?rimraf|rm)(?:\\s+(?:-\\S+|(["']?)${BUILT}\\1))+(?=\\s*(?:$|[;&|]))`,
  'gm',
)

const FOLDERS = ['prefix', 'dir', 'cwd']
const OTHER_VALUES =
  'filter workspace registry userconfig cache loglevel omit include tag network-timeout'.split(' ')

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

/** A part of a package's file, such as its scripts or dependencies. */
export const partOfPackage = (text: string, part: string): Readonly<Record<string, unknown>> =>
  fieldsOf(readPackage(text)[part])

/** Nothing of a file that the package manager can't read either. */
export const readPackage = (text: string): Readonly<Record<string, unknown>> => fieldsOf(parsedJson(text))
