/**
 * The folders for temporary files are everybody's. Teams that do one job for several clients on the same day call their
 * files there the same, and one client's figures would end up in another's report.
 */
import { MINUTE } from '../../shared/basics/durations'
import type { Timestamp } from '../../shared/basics/timestamp'
import { WRITE_TOOLS } from '../../shared/permissions/tools'
import { isInside } from './commandLine/paths'
import { reach } from './commandLine/reach'
import { commandsOf, whereItRuns } from './commandsOf'
import { type ChangedPath, changedPaths } from './places/changedPaths'
import { wholePath } from './places/places'
import type { ReadTarget } from './places/readPlaces'
import { readTargets } from './places/readTargets'
import type { Ground, StepInput } from './scene'
import { writtenFile } from './stepRisk'

type Claim = { readonly projectId: string; readonly at: Timestamp }

const MOST_CLAIMS = 200
/** How long a step may take to make its file. */
const COMING_MS = MINUTE

/** By the paths that agents have written to, the latest last. */
const claims = new Map<string, Claim>()

/**
 * The temporary file of another project's agents that a step would read, write or remove; nothing when there is none.
 * What the step itself writes there is its project's from now on.
 */
export const othersScratch = (
  tool: string,
  input: StepInput,
  projectId: string,
  ground: Ground,
): string | undefined => {
  const { places, disk } = ground
  const changed = changedBy(tool, input, ground)
  const named: readonly ReadTarget[] = [...readTargets(tool, input, ground), ...changed]
  for (const [path, claim] of claims) {
    const isNamed = named.some(target => {
      const way = reach(target.path, path, disk)
      return way === 'inside' || (way === 'above' && target.whole)
    })
    if (!isNamed || claim.projectId === projectId) continue
    if (disk.exists(path) || Date.now() - claim.at < COMING_MS) return path
    claims.delete(path)
  }
  for (const { path, removes } of changed) {
    claims.delete(path)
    const isShared = isInside(path, places.writable, disk) && !isInside(path, places.own, disk)
    if (isShared && !removes && !places.writable.includes(path))
      claims.set(path, { projectId, at: Date.now() })
  }
  for (const path of [...claims.keys()].slice(0, -MOST_CLAIMS)) claims.delete(path)
  return undefined
}

const changedBy = (tool: string, input: StepInput, ground: Ground): readonly ChangedPath[] =>
  WRITE_TOOLS.has(tool)
    ? [{ path: wholePath(writtenFile(input), ground) }]
    : commandsOf(input, ground).flatMap(command =>
        changedPaths(command).map(({ path, removes }) => ({
          path: wholePath(path, whereItRuns(command, ground)),
          removes,
        })),
      )
