import { homeFolder } from '../../shell/folders'
import { diskForStep } from './disk'
import { programRisksForStep } from './programRisks'
import type { StepScene } from './scene'

/**
 * The scene of one step that an agent is about to take; the next step needs a new one. The first working folder is
 * where the step starts.
 */
export const sceneForStep = (
  roots: readonly [string, ...string[]],
  known: Pick<StepScene, 'trusts' | 'ownServers'>,
): StepScene => ({
  ...known,
  folder: roots[0],
  home: homeFolder(),
  roots,
  disk: diskForStep(),
  depth: 0,
  programRisks: programRisksForStep(),
})
