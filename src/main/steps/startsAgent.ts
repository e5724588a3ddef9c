import { hasCommand } from './commandLine/commandText'
import { commandsOf } from './commandsOf'
import { startedAgent, usesAgent } from './programs/agentPrograms'
import type { Ground, StepInput, StepScene } from './scene'
import { stepRisk } from './stepRisk'

/** Whether a step starts another agent, itself or by a program that it runs. */
export const startsAgent = (input: StepInput, scene: StepScene): boolean => {
  const starts = (line: StepInput, ground: Ground) =>
    commandsOf(line, ground).some(({ words }) => startedAgent(words, ground.allowance) !== undefined)
  const anyStarts = () => {
    if (!hasCommand(input)) return false
    if (starts(input, scene)) return true
    stepRisk('Bash', input, scene) // That reads the programs which the line starts.
    return scene.inPrograms.some(found =>
      'line' in found ? starts(found.line, found.ground) : usesAgent(found.text),
    )
  }
  return scene.allowance.within(anyStarts, false)
}
