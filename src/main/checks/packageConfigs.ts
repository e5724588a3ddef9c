/**
 * The compiler's configurations of a project whose packages refer to each other. It checks a package against what the
 * others were last built to, if they were, and its own way to follow references writes files. So each is checked by a
 * configuration for this one time, which refers to nothing: then the compiler reads the others' sources.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { dirname, join, parse, relative, resolve } from 'node:path'
import { PRODUCT_ID } from '../../shared/app/brand'
import { unique } from '../../shared/basics/lists'
import { isRecord, isText, listOf } from '../../shared/basics/shapes'
import { textInFolder } from '../files/inFolder'
import { isWithin } from '../files/isWithin'
import { readManifest, runPackageProgram } from '../runtimes/packagePrograms'
import { asArgument, relativePath } from './filePaths'

export const TSC = { name: 'tsc', packages: ['typescript'] }
export const TSCONFIG = 'tsconfig.json'

/** A configuration that holds files. */
export type PackageConfig = {
  /** Within the project's folder. */
  readonly config: string
  /** Absolute, like all paths here. */
  readonly files: readonly string[]
  readonly options: Readonly<Record<string, unknown>>
  readonly references: readonly string[]
}

/** The configurations that hold a project's files. One that only refers to others checks nothing by itself. */
export const packageConfigs = async (
  folder: string,
  signal: AbortSignal | undefined,
): Promise<readonly PackageConfig[]> => {
  const holders: PackageConfig[] = []
  const configs = new Set([TSCONFIG])
  for (const config of configs) {
    const found = await settingsOf(folder, config, signal)
    if (!found.references.length || found.files.length) holders.push(found)
    for (const path of found.references) configs.add(relativePath(folder, path))
  }
  return holders
}

/** What the compiler makes of a configuration, asked only where there are references. */
const settingsOf = async (
  folder: string,
  config: string,
  signal: AbortSignal | undefined,
): Promise<PackageConfig> => {
  const unknown = { config, files: [], options: {}, references: [] }
  if (config === TSCONFIG && !textInFolder(folder, config, 2 ** 20)?.includes('references')) return unknown
  const args = ['--showConfig', '-p', asArgument(config)]
  const { output } = await runPackageProgram(folder, TSC, args, { signal })
  const home = resolve(folder, dirname(config))
  try {
    const settings: unknown = JSON.parse(output)
    if (!isRecord(settings)) return unknown
    const { files, references, compilerOptions } = settings
    return {
      config,
      files: listOf(files).flatMap(file => (isText(file) ? resolve(home, file) : [])),
      options: isRecord(compilerOptions) ? compilerOptions : {},
      references: listOf(references)
        .flatMap(reference => (isRecord(reference) && isText(reference.path) ? reference.path : []))
        .map(path => resolve(home, path, path.endsWith('.json') ? '' : TSCONFIG)),
    }
  } catch {
    return unknown // It lists more files than are kept of an output, or it is broken, which the check will say.
  }
}

/** Whether a package needs a configuration for this one time: it would go by old builds, or leave a file behind. */
export const needsOwnConfig = ({ files, options, references }: PackageConfig): boolean =>
  files.length > 0 && (references.length > 0 || Boolean(options.composite ?? options.incremental))

/** Writes that configuration, has it used, and removes it. */
export const withOwnConfig = async <Result>(
  folder: string,
  { config, files, options }: PackageConfig,
  packages: readonly PackageConfig[],
  run: (path: string) => Promise<Result>,
): Promise<Result> => {
  const home = resolve(folder, dirname(config))
  const others = packages.filter(other => other.config !== config)
  // From there the compiler finds the same packages of types as from the package itself, and git looks at none of it.
  const place = await mkdtemp(join(await modulesFor(home), `.${PRODUCT_ID}-`))
  try {
    const path = join(place, TSCONFIG)
    const compilerOptions = {
      composite: false,
      incremental: false,
      tsBuildInfoFile: null,
      noEmit: true,
      declaration: options.declaration === true,
      rootDir: parse(home).root,
      // A project's own usually lead to the sources already.
      ...(!options.paths && { paths: await sourcesByName(folder, others) }),
    }
    await writeFile(
      path,
      JSON.stringify({ extends: resolve(folder, config), files, include: [], compilerOptions }),
    )
    return await run(path)
  } finally {
    await rm(place, { recursive: true, force: true })
  }
}

/** The nearest folder of installed packages. The compiler itself is in one. */
const modulesFor = async (folder: string): Promise<string> => {
  const modules = join(folder, 'node_modules')
  if (existsSync(modules)) return modules
  if (dirname(folder) !== folder) return modulesFor(dirname(folder))
  throw new Error('No packages are installed here.')
}

/** What a package is imported by, and the source of what its package.json offers under that name. */
const sourcesByName = async (
  folder: string,
  packages: readonly PackageConfig[],
): Promise<Readonly<Record<string, readonly string[]>>> => {
  const found: Record<string, readonly string[]> = {}
  for (const { config, files, options } of packages) {
    const home = resolve(folder, dirname(config))
    const { name, types, typings, main, exports } = await readManifest(home)
    if (!isText(name)) continue
    const root = resolve(home, isText(options.rootDir) ? options.rootDir : '')
    const outs = [options.declarationDir, options.outDir].filter(isText).map(out => resolve(home, out))
    const sourceOf = (built: string): string | undefined => {
      const whole = resolve(home, built)
      const out = outs.find(each => isWithin(each, whole))
      const source = bare(out === undefined ? whole : join(root, relative(out, whole)))
      return files.find(file => bare(file) === source)
    }
    const offered = isRecord(exports) && Object.keys(exports).some(key => key.startsWith('.'))
    const entries = offered
      ? Object.entries(exports)
      : [['.', exports ?? types ?? typings ?? main ?? 'index.js'] as const]
    for (const [key, value] of entries) {
      const source = unique(textsIn(value)).map(sourceOf).find(Boolean)
      if (source)
        found[
          join(name, key)
            .replaceAll('\\', '/')
            .replace(/\/\.?$/, '')
        ] = [source]
    }
  }
  return found
}

/** A file's path without its ending, the same for a source and what is built of it. */
const bare = (path: string): string => path.replace(/(?:\.d)?\.[cm]?[jt]sx?$/, '')

/** All that an entry of "exports" may lead to, whatever the conditions. */
const textsIn = (value: unknown): readonly string[] =>
  isText(value) ? [value] : isRecord(value) ? Object.values(value).flatMap(textsIn) : []
