/**
 * A checkout takes over what is installed in the project, which costs no time. What runs there finds the checkout's own
 * code all the same, and what is installed there stays there.
 */
import { existsSync, lstatSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { MINUTE } from '../../../../shared/basics/durations'
import { unique } from '../../../../shared/basics/lists'
import { cloneCommand } from '../../../runtimes/platform'
import { runCommand } from '../../../runtimes/runShell'
import { keepOutOfCommits } from '../../excludeList'
import { gitEntries } from '../../git'
import { pathFromRoot, root } from '../../repository'
import { linkFolder } from './linkFolder'
import { type OwnCode, ownCodeIn } from './ownCode'
import { layerPython } from './pythonEnvironment'

type Dependencies = {
  /** The folder's name. */
  readonly name: string
  /** Each package of the repository may have one. */
  readonly inPackages?: true
  /** It names no place by its full path, so a copy that costs nothing serves even better. */
  readonly clones?: true
  readonly layer: (from: string, to: string, ownCode: OwnCode) => Promise<void>
}

const DEP_DIRS: readonly Dependencies[] = [
  {
    name: 'node_modules',
    inPackages: true,
    clones: true,
    layer: (from, to, ownCode) =>
      linkFolder(from, to, {
        ownCode,
        // What else has a dot is what tools remember of this very folder.
        takes: name => !name.startsWith('.') || name === '.bin',
        opens: name => name.startsWith('@') || name === '.bin',
      }),
  },
  { name: '.venv', layer: layerPython },
  {
    name: 'vendor/bundle',
    clones: true,
    // "ruby/3.3.0/gems/rails-7.1.0"
    layer: (from, to, ownCode) => linkFolder(from, to, { ownCode, opens: (_, level) => level < 4 }),
  },
]

/** Gives a checkout what the project has installed, and names it. Without `link`, only as copies that cost nothing. */
export const reuseDependencies = async (
  folder: string,
  top: string,
  { clone = true, link = true } = {},
): Promise<readonly string[]> => {
  const [repository, below] = await Promise.all([root(folder), pathFromRoot(folder)])
  const ownCode = ownCodeIn(repository, top)
  const takeOver = async ({ clones, layer }: Dependencies, way: string): Promise<boolean> => {
    const [from, to] = [join(repository, way), join(top, way)]
    try {
      await mkdir(dirname(to), { recursive: true })
      if (clones && clone && (await cloned(from, to))) return true
      if (link) await layer(from, to, ownCode)
      return link
    } catch {
      // The set-up command installs what is missing, or the agent does.
      await rm(to, { recursive: true, force: true })
      return false
    }
  }
  const reused: string[] = []
  for (const dependencies of DEP_DIRS) {
    const places = dependencies.inPackages ? unique([below, ...(await packagesIn(top))]) : [below]
    const ways = places
      .map(place => place + dependencies.name)
      .filter(way => existsSync(join(repository, way)) && !hasEntry(join(top, way)))
    await keepOutOfCommits(repository, ways)
    const taken = await Promise.all(ways.map(way => takeOver(dependencies, way)))
    if (taken.includes(true)) reused.push(dependencies.name)
  }
  return reused
}

/** The ways from a checkout's top to its packages: "packages/menu/", and empty for the top itself. */
const packagesIn = async (top: string): Promise<readonly string[]> => {
  const manifests = await gitEntries(top, ['ls-files', '-z', '--', ':(glob)**/package.json'])
  return manifests.map(file => file.slice(0, -'package.json'.length))
}

const cloned = async (from: string, to: string): Promise<boolean> => {
  const command = cloneCommand(from, to)
  if (!command) return false
  const { ok } = await runCommand(dirname(to), command, { timeoutMs: 2 * MINUTE })
  if (!ok) await rm(to, { recursive: true, force: true })
  return ok
}

/** A link counts too, wherever it leads. */
export const hasEntry = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined
