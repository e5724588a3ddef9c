/** The one way in which the app runs git. */
import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { PRODUCT_ID, PRODUCT_NAME } from '../../shared/app/brand'
import { takingTurns } from '../../shared/basics/takingTurns'
import { repositoryOf } from '../files/gitSettings'
import { isWithin } from '../files/isWithin'
import { refuseStandIn } from '../runtimes/appleGit'
import type { Environment } from '../runtimes/installFolders'
import { programsMayRun } from '../runtimes/ownPrograms'
import { ProgramFailure, runProgram } from '../runtimes/runProgram'
import { gitFolders } from './plainHead'

export type GitOptions = {
  /** 15 seconds unless given. */
  readonly timeoutMs?: number
  readonly input?: string
  /** Variables on top of the app's own. */
  readonly env?: Environment
  /** UTF-8 unless given. */
  readonly encoding?: BufferEncoding
}

/** For what talks to a remote, and for changes of a few files. */
export const A_MINUTE: GitOptions = { timeoutMs: 60_000 }
export const TWO_MINUTES: GitOptions = { timeoutMs: 120_000 }
/**
 * For what runs hooks, which may be every check that the project has, and for what changes a whole folder: large files may
 * have to be fetched for that, and one that is stopped halfway looks like edits of the person's.
 */
export const WITH_HOOKS: GitOptions = { timeoutMs: 600_000 }

export const MOST_OUTPUT = 20 * 1024 * 1024

/** The projects whose own settings would have git run commands that the person hasn't allowed. */
const closed = new Set<string>()

/** Keeps git out of a project's folder, or lets it in again. */
export const closeToGit = (folder: string, isClosed: boolean): void => {
  if (isClosed) closed.add(folder)
  else closed.delete(folder)
}

export const isClosedToGit = (folder: string): boolean => [...closed].some(place => isWithin(place, folder))

/** The commands that run a repository's hooks, and what keeps them from it. */
const RUNS_HOOKS = new Set(
  'am checkout cherry-pick commit merge pull push rebase reset restore revert stash switch worktree'.split(
    ' ',
  ),
)
const NO_HOOKS = ['-c', 'core.hooksPath=/dev/null']

/** A folder that git isn't let into, though it has a repository. */
export class ClosedToGit extends Error {
  override readonly message =
    'This folder brings settings that have git run commands, so git does nothing here until you trust the folder.'
}

/** What git prints, unchanged. When it fails, the message is all that it said. */
export const git = async (
  folder: string,
  args: readonly string[],
  { timeoutMs = 15_000, input, env, encoding }: GitOptions = {},
): Promise<string> => {
  if (isClosedToGit(folder)) throw new ClosedToGit()
  await refuseStandIn()
  const mayRunHooks = !args.some(arg => RUNS_HOOKS.has(arg)) || (await programsMayRun(folder))
  if (NEED_REPOSITORY.has(args[0] ?? '') && isOutsideRepositories(folder))
    throw new ProgramFailure(NO_REPOSITORY)
  const run = (own?: Environment): Promise<string> =>
    runProgram(
      // A repository's own settings could name a program that git would start for a mere question.
      { file: 'git', args: ['-c', 'core.fsmonitor=false', ...(mayRunHooks ? [] : NO_HOOKS), ...args] },
      {
        folder,
        input,
        env: { ...PATIENCE, ...process.env, ...UNATTENDED, ...own, ...env },
        limitMs: timeoutMs,
        mostOutput: MOST_OUTPUT,
        encoding,
      },
    )
  const pastLock = async ([waitMs, ...later]: readonly number[]): Promise<string> => {
    try {
      return await (args[0] === 'status' ? statusInTurn(folder, run) : run())
    } catch (error) {
      if (waitMs === undefined || !(isLockedOut(error, args) || isOvertaken(error, args))) throw error
      await wait(waitMs)
      return pastLock(later)
    }
  }
  try {
    return await pastLock(LOCK_WAITS_MS)
  } catch (error) {
    if (error instanceof ProgramFailure) error.message = allSaid(error)
    throw error
  }
}

type Statuses = { readonly inTurn: ReturnType<typeof takingTurns>; mayWrite: boolean }

const statuses = new Map<string, Statuses>()

const LONG_MS = 2000

/**
 * Each status reads a file anew that looks changed and isn't, until one writes that down in the index. So they take turns, and
 * the next may do so after one that took long.
 */
const statusInTurn = (folder: string, run: (own?: Environment) => Promise<string>): Promise<string> => {
  const top = repositoryOf(folder)?.top ?? folder
  const known: Statuses = statuses.get(top) ?? { inTurn: takingTurns(), mayWrite: false }
  statuses.set(top, known)
  return known.inTurn(async () => {
    const { mayWrite } = known
    const since = Date.now()
    try {
      return await run(mayWrite ? { GIT_OPTIONAL_LOCKS: '1' } : {})
    } finally {
      known.mayWrite = !mayWrite && Date.now() - since > LONG_MS
    }
  })
}

/**
 * What is asked about every project, many times a day. Many are in no repository, and to start git only to hear so holds
 * up the engine.
 */
const NEED_REPOSITORY = new Set(['for-each-ref', 'ls-files', 'remote', 'rev-parse', 'status', 'worktree'])

const isOutsideRepositories = (folder: string): boolean =>
  // With this, git doesn't look for it around the folder.
  !process.env.GIT_DIR && existsSync(folder) && !repositoryOf(folder)

/** In git's own words. */
const NO_REPOSITORY = {
  stdout: '',
  stderr: 'fatal: not a git repository (or any of the parent directories): .git\n',
  exitCode: 128,
  ending: 'It ended with code 128.',
}

/** A shell's prompt or an agent's status holds the index for a moment only. A lock that stays is left to the person. */
const LOCK_WAITS_MS = [50, 150, 400, 1000]

/** Whether git found the index locked before it did anything. Halfway through, a rebase says so in a merge's words. */
const isLockedOut = (error: unknown, args: readonly string[]): boolean =>
  error instanceof ProgramFailure &&
  /^(?:fatal|error): Unable to create '.*index\.lock': File exists/.test(error.stderr) &&
  (error.stderr.startsWith('fatal') || args.includes('merge'))

/** Whether another fetch has noted the same news first. Whatever else keeps a ref locked stays until somebody prunes. */
const isOvertaken = (error: unknown, args: readonly string[]): boolean =>
  args[0] === 'fetch' &&
  error instanceof ProgramFailure &&
  /cannot lock ref '.*': is at \w+ but expected/.test(error.stderr)

/** The same, where a failure reads as no answer. Never ask so before something is deleted. */
export const tryGit = (folder: string, args: readonly string[], options?: GitOptions): Promise<string> =>
  git(folder, args, options).catch(() => '')

/** The same, and of an answer that is too long its beginning: for diffs, which are cut anyway. */
export const beginningOf = (folder: string, args: readonly string[]): Promise<string> =>
  git(folder, args).catch((error: unknown) =>
    error instanceof ProgramFailure && error.exitCode === null ? error.stdout : '',
  )

/** The entries that a command with "-z" lists; only so does git leave names as they are. */
export const gitEntries = async (folder: string, args: readonly string[]): Promise<readonly string[]> =>
  (await git(folder, args)).split('\0').filter(Boolean)

/** The answer of a command that says yes by exit code 0 and no by 1. Any other end is a failure. */
export const gitAgrees = async (folder: string, args: readonly string[]): Promise<boolean> => {
  try {
    await git(folder, args)
    return true
  } catch (error) {
    if (error instanceof ProgramFailure && error.exitCode === 1) return false
    throw error
  }
}

/**
 * Runs a command that makes commits of the app's own: a commit, a merge, a rebase or a stash. On a computer where git
 * knows no name or no address, the product's stand in.
 */
export const gitCommitting = async (
  folder: string,
  args: readonly string[],
  options: GitOptions = WITH_HOOKS,
): Promise<string> => {
  const settings = Object.entries(await missingIdentity(folder))
  const missing = settings.flatMap(([key, value]) => ['-c', `${key}=${value}`])
  try {
    return await git(folder, [...missing, ...args], options)
  } catch (error) {
    identified.delete((await gitFolders(folder)).shared)
    throw error
  }
}

/**
 * What git finds where an agent runs it: the same stand-ins for somebody whom it doesn't know, and the setting that keeps
 * it from obeying a folder which only looks like the inside of a repository.
 */
export const agentGitEnv = async (folder: string): Promise<Environment> => {
  if (isClosedToGit(folder)) return {}
  const { 'user.name': name, 'user.email': email } = await missingIdentity(folder)
  const count = Number(process.env.GIT_CONFIG_COUNT) || 0
  return {
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: 'safe.bareRepository',
    [`GIT_CONFIG_VALUE_${count}`]: 'explicit',
    ...(name && { GIT_AUTHOR_NAME: name, GIT_COMMITTER_NAME: name }),
    ...(email && { GIT_AUTHOR_EMAIL: email, GIT_COMMITTER_EMAIL: email }),
  }
}

/** The repositories where git knows a name and an address. They may be gone after a failure, so git is asked again. */
const identified = new Set<string>()

/** A remote that says nothing for so long isn't there any more. Git itself would wait on, with all that waits for it. */
const PATIENCE: Environment = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '120' }

/** Makes git's messages ones that the app can read, and keeps git from waiting for a person or for a lock. */
export const UNATTENDED: Environment = {
  // Unlike LC_ALL, this leaves hooks their character set.
  LANGUAGE: 'en',
  GIT_TERMINAL_PROMPT: '0',
  GIT_EDITOR: 'true',
  // A status would otherwise lock the index, and an agent's commit at that moment fails.
  GIT_OPTIONAL_LOCKS: '0',
}

const allSaid = ({ stderr, stdout, exitCode, ending }: ProgramFailure): string => {
  // Output that was cut off for its size is no message.
  const said = [stderr, stdout.length > MOST_OUTPUT / 8 ? '' : stdout]
    .map(text => text.trim())
    .filter(Boolean)
  return (said.length && exitCode !== null ? said : [...said, ending]).join('\n')
}

const PRODUCT_IDENTITY = { 'user.name': PRODUCT_NAME, 'user.email': `${PRODUCT_ID}@localhost` }

const missingIdentity = async (folder: string): Promise<Partial<typeof PRODUCT_IDENTITY>> => {
  const { shared } = await gitFolders(folder)
  if (identified.has(shared)) return {}
  const isKnown = Boolean(await tryGit(folder, ['var', 'GIT_COMMITTER_IDENT']))
  const settings = await Promise.all(
    Object.entries(isKnown ? {} : PRODUCT_IDENTITY).map(async setting =>
      (await tryGit(folder, ['config', setting[0]])).trim() ? [] : [setting],
    ),
  )
  const missing = Object.fromEntries(settings.flat())
  if (!Object.keys(missing).length) identified.add(shared)
  return missing
}
