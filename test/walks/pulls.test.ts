/** Where each card lands by its pull request, nothing reaches the base in another way. */
import { describe } from 'vitest'
import { hasPrograms } from '../../scripts/testPrograms.js'
import { play } from './core/walk'
import { PullShop } from './pulls/pullShop'
import { STEPS } from './pulls/steps'

describe.runIf(hasPrograms('gh'))('on GitHub', () => {
  play('pulls', {
    start: () => PullShop.open(),
    steps: STEPS,
    promises: [
      { says: 'The base only ever gains what GitHub merged.', broken: shop => shop.smuggled },
      { says: 'What is done is on the base.', broken: shop => shop.unmerged },
      { says: 'No card stands still without a sentence that says why.', broken: shop => shop.silent },
    ],
    // Each question to GitHub starts a program. On this seed, cards land while GitHub refuses.
    inTests: { seeds: [11], times: 1 },
  })
})
