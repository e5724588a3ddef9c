import { hasCommand } from './commandLine/commandText'
import { namesPrivatePlace } from './places/privatePlaces'
import { otherProjectsIn } from './places/otherProjects'
import { type ReadTarget, refusedPlace } from './places/readPlaces'
import { readTargets } from './places/readTargets'
import type { Ground, StepInput, StepScene } from './scene'
import { stepRisk } from './stepRisk'

/** Whether a program that a step starts would read one of the owner's private stores, as far as its text shows. */
export const programReadsPrivate = (input: StepInput, scene: StepScene): boolean => {
  const reads = () => {
    if (!hasCommand(input)) return false
    stepRisk('Bash', input, scene) // That reads the programs.
    return scene.inPrograms.some(found => {
      if ('line' in found) return lineReads(found.line, found.ground)
      scene.allowance.spend('character', found.text.length)
      return namesPrivatePlace(found.text, scene.home)
    })
  }
  // The person is asked about a program that is too much to read.
  return scene.allowance.within(reads, false)
}

/** The files of the person's other projects that the programs of a step name. */
export const programReadsProjects = (input: StepInput, scene: StepScene): readonly ReadTarget[] => {
  if (!hasCommand(input)) return []
  stepRisk('Bash', input, scene)
  const named = scene.inPrograms.flatMap(found => ('text' in found ? otherProjectsIn(found.text, scene) : []))
  return named.map(path => ({ path }))
}

const lineReads = (line: StepInput, ground: Ground): boolean =>
  readTargets('Bash', line, ground).some(target => refusedPlace(target, ground))
