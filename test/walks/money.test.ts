/** Every call to a model is one that the person asked for, once, and within the sum shown. All screens say the same of it. */
import { play } from './core/walk'
import { AGREEMENT } from './money/agreement'
import { PROMISES } from './money/promises'
import { Shop } from './money/shop'
import { STEPS } from './money/steps'

play('money', { start: () => Shop.open(), steps: STEPS, promises: [...PROMISES, ...AGREEMENT] })
