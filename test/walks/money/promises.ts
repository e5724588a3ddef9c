/** What holds for money, whatever comes. */
import { dollars } from '../../../src/shared/basics/dollars'
import { HOUR } from '../../../src/shared/basics/durations'
import { sum } from '../../../src/shared/basics/lists'
import { localDay } from '../../../src/shared/basics/localDay'
import { pausedByHand } from '../../../src/shared/planning/run/runRules'
import { needOfCard } from '../../../src/shared/standing/cardNeeds'
import { standingsOf } from '../../../src/window/app/state/standings'
import { type Call, model, type Request } from '../core/model'
import type { Vow } from '../core/walk'
import { DAY_CAP } from './caps'
import { ASKED_FOR, CAPPED, HELD, SAME_PRICE } from './ledger'
import { inWindow } from './screens'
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
      const isRight =
        charged <= paid + CENT && charged >= paid - sum([...ledger.unsaved].map(({ usd }) => usd)) - CENT
      return isRight ? [] : [`Charged ${dollars(charged)}, paid ${dollars(paid)}.`]
    },
  },
  {
    says: 'What the person stops costs nothing more.',
    broken: ({ ledger, turns }) =>
      turns.flatMap(({ call }) =>
        ledger.wasStopped(call) ? `${call.asker?.name} works on, though the person stopped that.` : [],
      ),
  },
  {
    says: 'What waits goes on by itself, once, when that is back.',
    broken: shop => {
      // One turn tries for all others.
      if (shop.soundFor < HOUR || shop.turns.length || shop.computer.checks.size) return []
      const { office, ledger } = shop
      const standings = standingsOf(inWindow(shop))
      return ledger.cutOff().flatMap(({ asker, end }) => {
        const card = office.board.get(asker?.card?.id)
        const isOver = asker?.card && (!card || card.column === 'done' || card.column === 'review')
        // Back in To do, it is its run that starts it again: after others, and not while the person holds the run.
        const isInRun = card && office.isInRun(card.id)
        const mayWait = card?.column === 'todo' && isInRun
        const isHeld = mayWait && (pausedByHand(office.state.autopilot) || office.runWaits(card).length > 0)
        // They stopped it and put it into a sprint since, which starts nothing by itself.
        const isLeft =
          card?.sprintId && card.stoppedRun === card.taskId && !isInRun && !office.isSprintsToStart(card)
        const { reason = 'usage-limit' } = card?.needsInput ?? {}
        // It waits for the person by now, or its run asks them about it.
        const isAsked = reason !== 'usage-limit' || (card && !card.needsInput && needOfCard(card, standings))
        if (isOver || isHeld || isLeft || isAsked) return []
        const what = card ? `at “${card.title}”` : 'on what the person wrote'
        return `${asker?.name} doesn't go on ${what}, which was cut off (${end}).`
      })
    },
  },
  {
    says: 'No cap is passed by more than the call that was under way.',
    broken: ({ ledger }) => {
      const today = localDay(Date.now())
      const isTodays = (request: Request): boolean =>
        request.call.asker !== undefined && localDay(request.at) === today && !ledger.unsaved.has(request)
      const requests = model.requests.filter(isTodays)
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
