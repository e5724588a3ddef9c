/** Whether a project's checks failed before somebody's work as they do with it, so that the work isn't to blame. */
import { realpathSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { placeIn } from '../git/checkouts/places'
import { setUpCheckout } from '../git/checkouts/setup'
import { inTemporaryCheckout } from '../git/onBranch'
import { pathFromRoot } from '../git/repository'
import { LONGEST_OUTPUT, type runShell } from '../runtimes/runShell'

type FailedChecks = {
  /** Where the work is, and the commit that it began from. */
  readonly folder: string
  readonly commit: string
  readonly command: string
  readonly output: string
  /** The project's command that sets up a checkout. */
  readonly setup: string
}

/** The last failure on a commit. As long as a project's checks fail, they do for each card that begins there. */
let latest: { readonly commit: string; readonly command: string; readonly output: string } | undefined

/** Runs the checks on the commit from before the work. They take as long as those that failed. */
export const failedBefore = async (
  { folder, commit, command, output, setup }: FailedChecks,
  run: typeof runShell,
  signal: AbortSignal,
): Promise<boolean> => {
  const failure = withoutPlace(output, folder)
  if (latest?.commit === commit && latest.command === command && sameFailure(failure, latest.output)) {
    return true
  }
  return inTemporaryCheckout(folder, { branch: 'before', detachedAt: commit }, async top => {
    const place = placeIn(top, await pathFromRoot(folder))
    await mkdir(place.path, { recursive: true })
    await setUpCheckout(folder, place, setup)
    const before = await run(place.path, command, undefined, signal)
    if (before.ok || signal.aborted) return false
    latest = { commit, command, output: withoutPlace(before.output, place.path) }
    return sameFailure(failure, latest.output)
  })
}

export const withoutPlace = (output: string, folder: string): string =>
  output.replaceAll(realpathSync(folder), '').replaceAll(folder, '')

/** Whether two runs failed alike. Times and counts don't matter, nor does what passed. Where it isn't sure, they didn't. */
export const sameFailure = (one: string, other: string): boolean =>
  failsNoMoreThan(one, other) && failsNoMoreThan(other, one)

const failsNoMoreThan = (output: string, other: string): boolean => {
  const known = new Set(failureLines(other))
  // Two long outputs begin at different lines.
  const isCut = output.length > LONGEST_OUTPUT * 0.9
  return failureLines(isCut ? output.slice(LONGEST_OUTPUT * 0.2) : output).every(line => known.has(line))
}

const failureLines = (output: string): readonly string[] =>
  output.split('\n').flatMap(line => {
    const text = line.replaceAll(/\d+(?:[.,:]\d+)*(?:\s?(?:ms|s|m|min|sec|seconds?)\b)?/g, '#').trim()
    return text && !PASSED.test(text) ? text : []
  })

/** How the usual test programs mark what passed, and count it. */
const PASSED = /^(?:[✓√✔]|ok\b|PASS\b)|(?:\bok|\bPASSED|\bPASS)$|^\S+ \.+\s*(?:\[\s*#%\])?$/
