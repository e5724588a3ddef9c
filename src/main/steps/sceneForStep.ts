import { homeFolder } from '../../shell/folders'
import { Allowance } from './commandLine/allowance'
import { resolvePath } from './commandLine/paths'
import { diskForStep, type FileSystem } from './disk'
import { knownPlaces } from './knownPlaces'
import { programRisksForStep } from './programRisks'
import type { StepScene } from './scene'

/**
 * The scene of one step that an agent is about to take; the next step needs a new one. The first working folder is
 * where the step starts.
 */
export const sceneForStep = (
  roots: readonly [string, ...string[]],
  known: Pick<StepScene, 'trusts' | 'ownServers'>,
  { home = homeFolder(), files }: { readonly home?: string; readonly files?: FileSystem } = {},
): StepScene => {
  const place = { folder: resolvePath(roots[0], '.'), home: resolvePath(home, '.') }
  const allowance = new Allowance()
  const disk = diskForStep(allowance, files)
  return {
    folder: place.folder,
    home: place.home,
    places: knownPlaces(roots, place, disk),
    disk,
    allowance,
    lines: new WeakMap(),
    trusts: host => {
      allowance.spend('command')
      return known.trusts(host)
    },
    ownServers: known.ownServers,
    depth: 0,
    programRisks: programRisksForStep(),
  }
}
