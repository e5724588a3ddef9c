/** A checkout's submodules. No commit takes their files, and git keeps their history with the checkout. */
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { CARD_START } from '../../../shared/landing/texts'
import { isWithin, realPath } from '../../files/isWithin'
import { A_MINUTE, git, tryGit, TWO_MINUTES } from '../git'
import { literal } from '../names'
import { gitFolders } from '../plainHead'
import { commitOf, forkPoint } from '../repository'
import { statusEntries } from '../status'

/** From the checkout's top. */
export const submodulesOf = async (top: string): Promise<readonly string[]> =>
  (await listedIn(top)).map(({ path }) => path)

type Submodule = { readonly name: string; readonly path: string }

const listedIn = async (top: string): Promise<readonly Submodule[]> => {
  if (!existsSync(join(top, LIST))) return []
  // Git fails when the list names none.
  const said = await tryGit(top, ['config', '-z', '-f', LIST, '--get-regexp', String.raw`\.path$`])
  const listed = Array.from(said.matchAll(/submodule\.([^\n]+)\.path\n([^\0]+)\0/g), found => {
    const [, name = '', path = ''] = found
    return { name, path }
  })
  // Either may have been written to lead elsewhere; git passes such a name over too.
  return listed.filter(
    ({ name, path }) => isWithin(top, join(top, path)) && !name.split(/[/\\]/).includes('..'),
  )
}

/**
 * Gives a new checkout the submodules that the project has, since hardly anything builds without them. Their history lies
 * there already, so a server is asked only for an update that the project's own lack.
 */
export const takeOverSubmodules = async (project: string, top: string): Promise<void> => {
  for (const submodule of await listedIn(top)) {
    const [from, to] = [join(project, submodule.path), join(top, submodule.path)]
    if (!isFetched(from) || isFetched(to)) continue
    try {
      if (await takeOver(project, top, submodule)) await takeOverSubmodules(from, to)
    } catch {
      // Half of one would pass for an edit. Whoever needs it can still fetch it.
      const history = join((await gitFolders(top)).own, 'modules', submodule.name)
      for (const half of [to, history]) await rm(half, { recursive: true, force: true })
      await mkdir(to, { recursive: true })
    }
  }
}

/** Gives whether it did: the project's may lack the commit that the checkout wants. */
const takeOver = async (project: string, top: string, { name, path }: Submodule): Promise<boolean> => {
  const [from, to] = [join(project, path), join(top, path)]
  const history = (await gitFolders(from)).shared
  // A link could lead to any repository of the person's.
  const isOwn = [project, (await gitFolders(project)).shared].some(place =>
    isWithin(realPath(place) ?? place, realPath(history) ?? history),
  )
  const entry = await tryGit(top, ['ls-files', '--stage', '--', literal(path)])
  const wanted = /^160000 ([\da-f]+) /.exec(entry)?.[1]
  if (!isOwn || !wanted) return false
  const isHere = () => commitOf(from, `${wanted}^{commit}`)
  if (!(await isHere())) {
    // A landing updates the project's submodule in its branch only.
    const quietly = ['--quiet', '--no-write-fetch-head', '--no-tags', '--no-recurse-submodules']
    await tryGit(from, ['fetch', ...quietly, 'origin'], A_MINUTE)
    if (!(await isHere())) return false
  }
  const fromHistory = ['-c', `submodule.${name}.url=${history}`, '-c', 'protocol.file.allow=always']
  const update = ['submodule', 'update', '--quiet', '--no-fetch', '--checkout', '--', literal(path)]
  await git(top, [...fromHistory, ...update], TWO_MINUTES)
  const address = (await tryGit(from, ['config', 'remote.origin.url'])).trim()
  if (address) await git(to, ['remote', 'set-url', 'origin', address])
  // What the person hasn't pushed is on no server.
  const branches = '+refs/remotes/origin/*:refs/remotes/origin/*'
  await git(to, ['fetch', '--quiet', '--no-write-fetch-head', '--prune', history, branches], TWO_MINUTES)
  return true
}

/** Links a checkout's submodules with their history again, after the project has moved. */
export const relinkSubmodules = async (top: string): Promise<void> => {
  const { own } = await gitFolders(top)
  for (const { name, path } of await listedIn(top)) {
    const [folder, history] = [join(top, path), join(own, 'modules', name)]
    if (!isFetched(folder) || !existsSync(history)) continue
    await writeFile(join(folder, '.git'), `gitdir: ${history}\n`)
    await git(top, ['config', '-f', join(history, 'config'), 'core.worktree', folder])
    await relinkSubmodules(folder)
  }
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

/**
 * Those that nobody has moved since the card began, while its branch has taken in the base's update of them. An agent's own
 * rebase or merge leaves them behind, and the next commit would take that update back.
 */
export const submodulesBehind = async (
  top: string,
  base: string,
  changed: readonly string[],
): Promise<readonly string[]> => {
  const behind: string[] = []
  for (const path of await submodulesOf(top)) {
    if (!changed.includes(path) || !isFetched(join(top, path))) continue
    const at = (ref: string): Promise<string | undefined> => commitOf(top, `${ref}:${path}`)
    const [here, began, now] = await Promise.all([
      commitOf(join(top, path), 'HEAD'),
      at(CARD_START),
      at('HEAD'),
    ])
    if (here === began && here !== now && now === (await at(await forkPoint(top, 'HEAD', base))))
      behind.push(path)
  }
  return behind
}

/** A rebase leaves submodules where they were, and the next commit would take the base's update of one back. */
export const updateSubmodules = async (top: string, paths?: readonly string[]): Promise<void> => {
  const fetched = (paths ?? (await submodulesOf(top))).filter(path => isFetched(join(top, path)))
  const update = ['submodule', 'update', '--checkout', '--recursive', '--', ...fetched.map(literal)]
  // The rebase itself has gone through.
  if (fetched.length) await tryGit(top, update, TWO_MINUTES)
}

const LIST = '.gitmodules'

const isFetched = (folder: string): boolean => existsSync(join(folder, '.git'))
