/** Every line that somebody wrote is where they put it, and a card changes its own. */
import { play } from './core/walk'
import { PROMISES } from './git/promises'
import { STEPS } from './git/steps'
import { Workshop } from './git/workshop'

play('git', {
  start: () => Workshop.open(),
  steps: STEPS,
  promises: PROMISES,
  // Nearly every step runs git.
  inTests: { seeds: [4, 7, 9], times: 1, longest: 50 },
})
