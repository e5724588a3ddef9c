/** A checkout's submodules. No commit takes their files, and git keeps their history with the checkout. */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isWithin } from '../../files/isWithin'
import { git, tryGit, TWO_MINUTES } from '../git'
import { literal } from '../names'
import { commitOf } from '../repository'
import { statusEntries } from '../status'

/** From the checkout's top. */
export const submodulesOf = async (top: string): Promise<readonly string[]> => {
  if (!existsSync(join(top, LIST))) return []
  // Git fails when the list names none.
  const said = await tryGit(top, ['config', '-z', '-f', LIST, '--get-regexp', String.raw`\.path$`])
  const paths = Array.from(said.matchAll(/\n([^\0]+)\0/g), ([, path = '']) => path)
  return paths.filter(path => isWithin(top, join(top, path)))
}

/** The first submodule with work that would go with the checkout. `changed` is what the checkout's status lists. */
export const submoduleWithWork = async (
  top: string,
  base: string | undefined,
  changed: readonly string[],
): Promise<string | undefined> => {
  const holdsWork = async (path: string): Promise<boolean> => {
    const folder = join(top, path)
    if (!isFetched(folder)) {
      // A new checkout has an empty folder there, in which git sees no file. The list may outlive a submodule.
      const isFilled = existsSync(folder) && readdirSync(folder).length > 0
      return isFilled && (await git(top, ['ls-files', '--stage', '--', literal(path)])).startsWith('160000')
    }
    if (changed.includes(path) && (await statusEntries(folder)).length) return true
    const ofBase = base && (await commitOf(top, `${base}:${path}`))
    const elsewhere = ['--remotes', '--tags', ...(ofBase ? [ofBase] : [])]
    return Boolean(await git(folder, ['rev-list', '-1', '--ignore-missing', 'HEAD', '--not', ...elsewhere]))
  }
  for (const path of await submodulesOf(top)) if (await holdsWork(path)) return path
  return undefined
}

/** A rebase leaves submodules where they were, and the next commit would take the base's update of one back. */
export const updateSubmodules = async (top: string): Promise<void> => {
  const fetched = (await submodulesOf(top)).filter(path => isFetched(join(top, path)))
  const update = ['submodule', 'update', '--checkout', '--recursive', '--', ...fetched.map(literal)]
  // The rebase itself has gone through.
  if (fetched.length) await tryGit(top, update, TWO_MINUTES)
}

const LIST = '.gitmodules'

const isFetched = (folder: string): boolean => existsSync(join(folder, '.git'))
