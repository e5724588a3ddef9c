/** What a project offers to be checked with. */
import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isRecord, isText } from '../../shared/basics/shapes'
import { ANY_TEXT, textInFolderSoon } from '../files/inFolder'
import { isWithin } from '../files/isWithin'
import { readManifest } from '../runtimes/packagePrograms'
import { relativePath } from './filePaths'

export type CheckedProject = {
  /** Free of links, as test runners name it in their reports. */
  readonly folder: string
  /** By the project's own script, or by the compiler alone. */
  readonly typecheck: 'script' | 'tsc' | undefined
  readonly unit: 'vitest' | 'script' | undefined
  readonly e2e: E2eSetup | undefined
}

export type E2eSetup = {
  /** Within the project's folder; empty when it is that folder. Unknown unless the configuration spells it out. */
  readonly specFolder: string | undefined
  /** Where it is unknown: the specs as Playwright lists them, once it has been asked. */
  readonly listed?: readonly string[]
  /** The command line that has to run before the specs. */
  readonly build: string | undefined
}

export const readProject = async (cwd: string): Promise<CheckedProject> => {
  // A folder that is gone has nothing to check.
  const folder = await realpath(cwd).catch(() => resolve(cwd))
  const [{ scripts, dependencies, devDependencies }, tsconfig, playwrightConfig] = await Promise.all([
    readManifest(folder),
    readFirst(folder, ['tsconfig.json']),
    readFirst(folder, PLAYWRIGHT_CONFIGS),
  ])
  const script = (name: string): string => (isRecord(scripts) && isText(scripts[name]) ? scripts[name] : '')
  const hasVitest = [dependencies, devDependencies].some(list => isRecord(list) && 'vitest' in list)
  return {
    folder,
    typecheck: script('typecheck') ? 'script' : tsconfig === undefined ? undefined : 'tsc',
    unit: hasVitest ? 'vitest' : script('test') ? 'script' : undefined,
    e2e:
      playwrightConfig === undefined
        ? undefined
        : {
            specFolder: specFolderOf(folder, playwrightConfig),
            build: buildOf(script('test:e2e')),
          },
  }
}

/** Whether a file lies with the end-to-end specs. */
export const isInSpecFolder = ({ folder, e2e }: CheckedProject, file: string): boolean =>
  e2e?.specFolder === undefined
    ? Boolean(e2e?.listed?.includes(file))
    : isWithin(join(folder, e2e.specFolder), join(folder, file))

/** The commands of a script before the one that starts Playwright; all of them when none does. */
export const buildOf = (script: string): string | undefined => {
  const at = script.indexOf('playwright test')
  // What stands right before the words, like "npx", only launches it.
  const build = at < 0 ? script : /^(.*)(?:&&|;)/s.exec(script.slice(0, at))?.[1]
  return build?.trim() || undefined
}

const PLAYWRIGHT_CONFIGS = ['ts', 'mts', 'js', 'mjs'].map(ending => `playwright.config.${ending}`)

const specFolderOf = (folder: string, config: string): string | undefined => {
  const named = /testDir:\s*['"`]([^'"`$]+)['"`]/.exec(config)?.[1]
  return named && relativePath(folder, named)
}

/** The text of the first of these files that the folder has. */
const readFirst = async (folder: string, names: readonly string[]): Promise<string | undefined> => {
  const texts = await Promise.all(names.map(name => textInFolderSoon(folder, name, ANY_TEXT)))
  return texts.find(isText)
}
