/** What builds, tests and package managers make of a project, and make again: nobody misses it. */
import { commandWords, programName } from '../commandLine/commandWords'
import { isInside } from '../commandLine/paths'
import type { SimpleCommand } from '../commandLine/shellCommands'
import type { Ground } from '../scene'
import { wholePath } from './places'

const either = (names: string): string => `(?:${names.replaceAll('.', '\\.').replaceAll(' ', '|')})`

/** Nothing else bears these names. */
const MADE = new RegExp(
  `^(?:${either('node_modules dist-newstyle __pycache__ .venv venv .tox .nox htmlcov .coverage .nyc_output .eslintcache')}|${either(
    '.next .nuxt .output .svelte-kit .turbo .parcel-cache .cache .vite .angular .expo .gradle .dart_tool',
  )}|${either('.pytest_cache .mypy_cache .ruff_cache')}|[\\w.*-]+\\.(?:py[co]|class|o|egg-info|tsbuildinfo))$`,
)

/** Whether only tools make files and folders of this name. */
export const isMadeByTools = (name: string): boolean => MADE.test(name)

/** With files of such names a folder says that it is built. */
const MADE_WHERE_BUILT = new RegExp(`^${either('dist build target coverage')}$`)
const BUILDS =
  'package.json Makefile pyproject.toml setup.py Cargo.toml go.mod pom.xml build.gradle build.gradle.kts build.sbt composer.json Gemfile CMakeLists.txt deno.json mix.exs pubspec.yaml'.split(
    ' ',
  )

/** Whether builds put what they make into folders of this name, beside such a file or below it. */
export const isBuildFolder = (name: string, isThere: (file: string) => boolean): boolean =>
  // Many a program for computing leaves its results in "out".
  name === 'out' ? isThere('package.json') : MADE_WHERE_BUILT.test(name) && BUILDS.some(isThere)

/** Whether a path that a command names holds only such files. */
export const isBuilt = (path: string, ground: Ground): boolean => {
  // A variable may stand for the way to another place.
  if (/[$`{]/.test(path)) return false
  const { places, disk } = ground
  const whole = wholePath(path, ground)
  const roots = places.own.filter(root => isInside(whole, [root], disk))
  const isBuiltFrom = (folder: string, step: string): boolean =>
    isBuildFolder(step, name => disk.exists(`${folder}/${name}`))
  // Python marks its environments, which may have any name.
  const isEnvironment = (folder: string): boolean => disk.exists(`${folder}/pyvenv.cfg`)
  return (
    roots.length > 0 &&
    roots.every(root => {
      const steps = whole.slice(root.length + 1).split('/')
      return steps.some(
        (step, at) =>
          MADE.test(step) ||
          isEnvironment([root, ...steps.slice(0, at + 1)].join('/')) ||
          isBuiltFrom(root, step) ||
          isBuiltFrom([root, ...steps.slice(0, at)].join('/'), step),
      )
    })
  )
}

/** Whether a search finds nothing else, as in `find . -name __pycache__ -exec rm -r {} +`. */
export const findsBuilt = ({ words }: SimpleCommand): boolean => {
  const [program, ...args] = commandWords(words)
  if (programName(program) !== 'find') return false
  const end = args.findIndex(arg => /^-(?:delete|(?:exec|ok)(?:dir)?)$/.test(arg))
  const tests = end < 0 ? args : args.slice(0, end)
  const names = tests.filter((_, at) => /^-i?name$/.test(tests[at - 1] ?? ''))
  const widens = (arg: string, at: number) =>
    /^(?:!|-not|,)$/.test(arg) || (arg === '-o' && !/^-i?name$/.test(tests[at + 1] ?? ''))
  return names.length > 0 && names.every(name => MADE.test(name)) && !tests.some(widens)
}
