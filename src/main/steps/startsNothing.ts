import { commandsOf } from './commandsOf'
import { changesNothing } from './readOnlyCommand'
import type { Ground, StepInput } from './scene'

/**
 * Whether a step's command line only looks at files, or moves and removes them. Any other may start what lies in the
 * folder: by its name, as its settings or as a module.
 */
export const startsNothing = (input: StepInput, ground: Ground): boolean =>
  ground.allowance.within(
    () =>
      commandsOf(input, ground).every(
        command =>
          changesNothing({ ...command, redirects: [] }) ||
          (command.unreadable === undefined && MOVES.test(command.words[0] ?? '')),
      ),
    false,
  )

const MOVES = /^(?:mkdir|touch|cp|mv|rm|rmdir|chmod)$/
