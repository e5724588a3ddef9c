/** What a new checkout needs besides the repository's files: the person's environment files, and dependencies. */
import { constants, statSync } from 'node:fs'
import { copyFile, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { endOfText } from '../../../shared/basics/cutText'
import { MINUTE } from '../../../shared/basics/durations'
import { runShell } from '../../runtimes/runShell'
import { keepOutOfCommits, keepPythonsOut } from '../excludeList'
import { hasEntry, reuseDependencies } from './dependencies/reuse'
import { root } from '../repository'
import { type Place, topOf } from './places'
import { takeOverSubmodules } from './submodules'

/** They tell whether what is installed still fits another branch. */
const LOCKFILES = [
  'package-lock.json',
  'npm-shrinkwrap.json',
  'yarn.lock',
  'pnpm-lock.yaml',
  'bun.lockb',
  'bun.lock',
  'poetry.lock',
  'uv.lock',
  'Pipfile.lock',
  'Gemfile.lock',
] as const

/** Files written within one tick of the system's clock have the same time, by which a card's are told from the set-up's. */
const TICK_MS = 20

/** A sample holds no secret, and is a project's file like any other. */
export const isEnvFile = (name: string): boolean =>
  /^\.env(\.[^/]+)?$/.test(name) && !/\.(example|sample|template)$/.test(name)

/** Gets a new checkout ready to work in, and says how in a line. */
export const setUpCheckout = async (folder: string, place: Place, command: string): Promise<string> => {
  const { path: checkout } = place
  await keepPythonsOut(folder)
  await copyEnvFiles(folder, checkout)
  const since = Date.now()
  await takeOverSubmodules(await root(folder), topOf(place))
  const differ = await lockfilesDiffer(folder, checkout)
  // Through a link, the command would install into the person's own folder.
  const reused = await reuseDependencies(folder, topOf(place), { link: !(differ && command.trim()) })
  const runs = needsSetup(command, reused, differ)
  if (runs) {
    const { ok, output } = await runShell(checkout, command, 15 * MINUTE)
    if (!ok) throw new Error(`Worktree setup (${command}) failed:\n${endOfText(output, 2000)}`)
    await wait(TICK_MS)
  }
  return setupNote(Date.now() - since, reused, runs)
}

const lockfilesDiffer = async (folder: string, checkout: string): Promise<boolean> => {
  for (const name of LOCKFILES) {
    const [ours, theirs] = await Promise.all(
      [folder, checkout].map(place => readFile(join(place, name)).catch(() => undefined)),
    )
    if (ours && theirs ? !ours.equals(theirs) : ours !== theirs) return true
  }
  return false
}

const needsSetup = (command: string, reused: readonly string[], differ: boolean): boolean =>
  command.trim() !== '' && (!reused.length || differ)

/** "Set up in 1.2s (reused node_modules, ran setup)". */
const setupNote = (ms: number, reused: readonly string[], ran: boolean): string => {
  const steps = [reused.length && `reused ${reused.join(', ')}`, ran && 'ran setup'].filter(Boolean)
  return `Set up in ${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)}s${steps.length ? ` (${steps.join(', ')})` : ''}`
}

/** One that the checkout has is a tracked sample, which the person's real values must not replace. */
const copyEnvFiles = async (folder: string, checkout: string): Promise<void> => {
  for (const name of (await readdir(folder)).filter(isEnvFile)) {
    const [from, to] = [join(folder, name), join(checkout, name)]
    try {
      if (hasEntry(to) || !statSync(from).isFile()) continue
      await keepOutOfCommits(folder, [name])
      await copyFile(from, to, constants.COPYFILE_EXCL)
    } catch {
      // Most work needs none of them.
    }
  }
}
