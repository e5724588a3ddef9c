/** What a new checkout needs besides the repository's files: the person's environment files, and dependencies. */
import { constants, existsSync, lstatSync, statSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rm, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { endOfText } from '../../../shared/basics/cutText'
import { MINUTE } from '../../../shared/basics/durations'
import { cloneCommand } from '../../runtimes/platform'
import { runCommand, runShell } from '../../runtimes/runShell'
import { keepOutOfCommits } from '../excludeList'

/** Taken over from the project's folder instead of being installed again. */
const DEP_DIRS = ['node_modules', '.venv', 'vendor/bundle'] as const

/** They tell whether those still fit another branch. */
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

/** A sample holds no secret, and is a project's file like any other. */
export const isEnvFile = (name: string): boolean =>
  /^\.env(\.[^/]+)?$/.test(name) && !/\.(example|sample|template)$/.test(name)

/** Gets a new checkout ready to work in, and says how in a line. */
export const setUpCheckout = async (folder: string, checkout: string, command: string): Promise<string> => {
  await copyEnvFiles(folder, checkout)
  const since = Date.now()
  const differ = await lockfilesDiffer(folder, checkout)
  // Through a link, the command would install into the person's own folder.
  const reused = await reuseDependencies(folder, checkout, { link: !(differ && command.trim()) })
  const runs = needsSetup(command, reused, differ)
  if (runs) {
    const { ok, output } = await runShell(checkout, command, 15 * MINUTE)
    if (!ok) throw new Error(`Worktree setup (${command}) failed:\n${endOfText(output, 2000)}`)
  }
  return setupNote(Date.now() - since, reused, runs)
}

/** Gives a checkout the project's dependency folders, as copies where those cost nothing or else as links; names them. */
export const reuseDependencies = async (
  folder: string,
  checkout: string,
  { clone = true, link = true } = {},
): Promise<readonly string[]> => {
  const reused: string[] = []
  for (const name of DEP_DIRS) {
    const [from, to] = [join(folder, name), join(checkout, name)]
    if (!existsSync(from) || hasEntry(to)) continue
    try {
      // The usual line "node_modules/" doesn't match a link, and a committed link would replace the real folder.
      await keepOutOfCommits(folder, [name])
      await mkdir(dirname(to), { recursive: true })
      if (!(clone && (await cloned(from, to)))) {
        if (!link) continue
        await symlink(from, to, 'dir')
      }
      reused.push(name)
    } catch {
      // The set-up command installs what is missing, or the agent does.
    }
  }
  return reused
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

const cloned = async (from: string, to: string): Promise<boolean> => {
  const command = cloneCommand(from, to)
  if (!command) return false
  const { ok } = await runCommand(dirname(to), command, { timeoutMs: 2 * MINUTE })
  if (!ok) await rm(to, { recursive: true, force: true })
  return ok
}

/** A link counts too, wherever it leads. */
const hasEntry = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined
