import { hasCommand } from './commandLine/commandText'
import { commandsOf } from './commandsOf'
import { gitCall } from './pushed'
import type { StepInput, StepScene } from './scene'

/** Whether a step changes git's list of stashes, or takes something out of it. All checkouts of a repository share that. */
export const usesStashes = (input: StepInput, scene: StepScene): boolean =>
  scene.allowance.within(
    () =>
      hasCommand(input) &&
      commandsOf(input, scene).some(command => {
        const call = gitCall(command)
        return call?.action === 'stash' && !ONLY_LOOKS.has(call.plain[0] ?? '')
      }),
    false,
  )

const ONLY_LOOKS = new Set(['list', 'show', 'create'])
