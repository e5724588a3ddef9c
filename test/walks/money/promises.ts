/** What holds for money, whatever comes. */
import { dollars } from '../../../src/shared/basics/dollars'
import { sum } from '../../../src/shared/basics/lists'
import { localDay } from '../../../src/shared/basics/localDay'
import { type Call, model } from '../core/model'
import type { Vow } from '../core/walk'
import { DAY_CAP } from './caps'
import { ASKED_FOR, CAPPED, HELD, SAME_PRICE } from './ledger'
import type { Shop } from './shop'

const byLedger = (says: string): Vow<Shop> => ({ says, broken: ({ ledger }) => ledger.take(says) })

/** What agents' turns cost. A question of the app's own is the app's to pay, in the summary of all costs. */
const turns = (): readonly Call[] => model.calls.filter(({ asker }) => asker)

const CENT = 0.01

export const PROMISES: readonly Vow<Shop>[] = [
  byLedger(ASKED_FOR),
  byLedger(HELD),
  byLedger(CAPPED),
  byLedger(SAME_PRICE),
  {
    says: 'What is charged is what was paid.',
    broken: ({ isOpen, computer, ledger }) => {
      if (!isOpen) return []
      const { agents } = computer.office
      const ended = sum([...agents.values()].map(({ info }) => info.costUsd))
      const charged = ended + computer.office.spendingNow()
      const paid = sum(turns().map(({ usd }) => usd))
      const isRight = charged <= paid + CENT && charged >= paid - ledger.unsavedUsd - CENT
      return isRight ? [] : [`Charged ${dollars(charged)}, paid ${dollars(paid)}.`]
    },
  },
  {
    says: 'No cap is passed by more than the call that was under way.',
    broken: () => {
      const today = localDay(Date.now())
      const requests = model.requests.filter(({ call, at }) => call.asker && localDay(at) === today)
      let spent = 0
      const beyond = new Map<Call, number>()
      for (const { call, usd } of requests) {
        if (spent >= DAY_CAP) beyond.set(call, (beyond.get(call) ?? 0) + 1)
        spent += usd
      }
      return [...beyond].flatMap(([{ asker }, times]) =>
        times > 1
          ? `${asker?.name} asks a model ${times} times more in one turn, though the ${dollars(DAY_CAP)} for the day are used up.`
          : [],
      )
    },
  },
]
