import { dollars } from '../../../src/shared/basics/dollars'
import { model } from '../core/model'
import type { Vow } from '../core/walk'
import type { Shop } from './shop'

const paid = (): number => model.calls.reduce((sum, { usd }) => sum + usd, 0)

export const PROMISES: readonly Vow<Shop>[] = [
  {
    says: 'What is charged is what was paid.',
    broken: ({ isOpen, computer }) => {
      if (!isOpen) return []
      const charged = [...computer.office.state.spend.values()].reduce((sum, usd) => sum + usd, 0)
      return charged > paid() + 0.001 ? [`Charged ${dollars(charged)}, paid ${dollars(paid())}.`] : []
    },
  },
]
