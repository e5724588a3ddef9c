/** Every call to a model is one that the person asked for, once, and within the sum shown. All screens say the same of it. */
import { play } from './core/walk'
import { AGREEMENT } from './money/agreement'
import { PROMISES } from './money/promises'
import { Shop } from './money/shop'
import { STEPS } from './money/steps'
import { STANDING_STEPS } from './money/steps/standing'

play('money', {
  start: () => Shop.open(),
  steps: [...STEPS, ...STANDING_STEPS],
  promises: [...PROMISES, ...AGREEMENT],
})
