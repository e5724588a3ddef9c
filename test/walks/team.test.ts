/** People on one project see the same, lose nothing and do nothing twice, whatever their networks do. */
import { Crew } from './team/crew'
import { play } from './core/walk'
import { PROMISES } from './team/promises'
import { STEPS } from './team/steps'

play('team', {
  // Every third walk is that of two.
  start: seed => Crew.gather(seed % 3 ? 3 : 2),
  steps: STEPS,
  promises: PROMISES,
  inTests: { seeds: [1], times: 1 },
})
