/** A project's checks on the newest commit of its work branch. Their results last until the app ends. */
import { join } from 'node:path'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import { MINUTE } from '../../shared/basics/durations'
import type { PromoteChecks } from '../../shared/channels/branches'
import { reuseDependencies } from '../git/checkouts/dependencies/reuse'
import { takeOverSubmodules } from '../git/checkouts/submodules'
import { localRef } from '../git/names'
import { inTemporaryCheckout } from '../git/onBranch'
import { commitOf, currentBranch, pathFromRoot, root } from '../git/repository'
import { changedTrackedFiles } from '../git/status'
import { runShell, type CommandResult } from '../runtimes/runShell'

export type PromoteSettings = Pick<ProjectSettings, 'workBranch' | 'worktreeSetup'> & {
  readonly checks: Pick<ProjectSettings['checks'], 'command'>
}

/** By project folder: the last result, and whether checks run now. */
const checksRun = new Map<string, PromoteChecks>()
const checksRunning = new Set<string>()

/** How a project's checks stand. A result counts only for the command that gave it. */
export const promoteChecksOf = (
  folder: string,
  command: string,
): { readonly checks?: PromoteChecks; readonly running?: true } => {
  const checks = checksRun.get(folder)
  return {
    ...(checks?.command === command && { checks }),
    ...(checksRunning.has(folder) && { running: true }),
  }
}

export const forgetPromoteChecks = (folder: string): void => void checksRun.delete(folder)

/** Runs the checks to their end and keeps the result. While they run, asking again does nothing. */
export const runPromoteChecks = async (folder: string, settings: PromoteSettings): Promise<void> => {
  const { workBranch: branch, worktreeSetup } = settings
  const command = settings.checks.command.trim()
  if (!command || !branch || checksRunning.has(folder)) return
  checksRunning.add(folder)
  try {
    const sha = await commitOf(folder, localRef(branch))
    if (!sha) throw new Error(`There is no branch ${branch} to check.`)
    const run = { branch, sha, command }
    const result = (await holdsOnly(folder, branch))
      ? await checkInFolder(folder, run)
      : await checkInCheckout(folder, run, worktreeSetup)
    if (result) checksRun.set(folder, { ...result, sha, command, at: Date.now() })
  } finally {
    checksRunning.delete(folder)
  }
}

type Run = { readonly branch: string; readonly sha: string; readonly command: string }

/** A fix that isn't committed would make the checks pass for a commit that fails them. */
const holdsOnly = async (folder: string, branch: string): Promise<boolean> =>
  (await currentBranch(folder)) === branch && !(await changedTrackedFiles(folder)).length

/** Nothing when the folder has moved meanwhile: nobody knows then what was checked. */
const checkInFolder = async (folder: string, { sha, command }: Run): Promise<CommandResult | undefined> => {
  const result = await runShell(folder, command)
  return (await commitOf(folder, 'HEAD')) === sha ? result : undefined
}

const checkInCheckout = (
  folder: string,
  { branch, sha, command }: Run,
  setup: string,
): Promise<CommandResult> =>
  inTemporaryCheckout(folder, { branch, detachedAt: sha }, async top => {
    const place = join(top, await pathFromRoot(folder))
    await takeOverSubmodules(await root(folder), top)
    if (setup.trim()) {
      // It gets no links: through one, it would install into the person's own folder.
      const { ok, output } = await runShell(place, setup, 15 * MINUTE)
      if (!ok) return { ok, output: `Setup (${setup}) failed:\n${output}` }
    } else await reuseDependencies(folder, top)
    return runShell(place, command)
  })
