/*
 * Works out once per render how each planned card stands and gives that same map to all phases, so
 * heads and rows agree. A run awaiting its start is first narrowed by stillToRun, and everything
 * below sees the narrowed run. From the states come the current phase and the live card, both
 * absent in a draft. The adjusting mode and the folds live here, because the footer, the
 * checkpoint and the phases share them.
 */
import { useMemo, useState } from 'react'
import type { PlanCardState } from '../../../shared/planning/phaseView'
import { cardState, phaseView } from '../../../shared/planning/phaseView'
import { stillToRun } from '../../../shared/planning/run/selection'
import { standingsOf } from '../../app/state/standings'
import type { TabProps } from '../tabRules'
import { CheckpointCard } from './CheckpointCard'
import { Combine } from './Combine'
import { PhaseBlock } from './PhaseBlock'
import { PlanFooter } from './PlanFooter'

export type PlanProps = TabProps & {
  readonly projectId: string
  /** Shows an address of the project's dev server. */
  readonly onPreview: ((url: string) => void) | undefined
  readonly onOpenAgent: (agentId: string) => void
}

/** A run's plan, as a draft or under way: what it combines, the checkpoint, the phases, and the run's buttons. */
export const Plan = ({ office: given, act, onOpenCard, projectId, onPreview }: PlanProps) => {
  const { autopilot, board } = given
  const run = useMemo(
    () => (autopilot.status === 'awaiting' ? stillToRun(autopilot, board) : autopilot),
    [autopilot, board],
  )
  // Children must read the same run as the states below. When nothing was replaced, the given
  // object is passed on unchanged.
  const office = run === autopilot ? given : { ...given, autopilot: run }
  const { status, plan, sprints: phases = [] } = run
  const isDraft = status === 'awaiting'
  const checkpoint = status === 'checkpoint' ? run.checkpoint : undefined
  const [adjusting, setAdjusting] = useState(false)
  // Set during render, so React renders again with the mode off before the phases can show as
  // editable. The check on adjusting keeps this from looping.
  if (adjusting && status !== 'checkpoint') setAdjusting(false)

  const standings = { ...standingsOf(given), autopilot: run }
  const states = new Map(plan.map(entry => [entry.cardId, cardState(entry, standings)]))
  // The first phase with a running or queued card. If phase 1 is all done and phase 2 has one
  // queued card, it is phase 2; a card that is 'waiting on you' does not make a phase current.
  const current = isDraft
    ? undefined
    : phases.find(({ cardIds }) => cardIds.some(id => isAhead(states.get(id))))
  const live = isDraft ? undefined : plan.find(({ cardId }) => states.get(cardId) === 'running')
  const [folds, setOpen] = useFolds(current?.id)

  return (
    <>
      <Combine {...{ office, act, onOpenCard, isDraft }} />
      {checkpoint && (
        <CheckpointCard {...{ checkpoint, office, projectId, adjusting, onOpenCard, onPreview }} />
      )}
      <div className="card">
        {phases.map((phase, index) => {
          const header = phaseView(run, phase, index, states, board, current?.id)
          // A phase that was unticked has nothing left to run either, but it can be ticked again.
          const isExcluded = phase.cardIds.every(id => states.get(id) === 'excluded')
          // With finished left true, PhaseBlock would lock the box of a fully unticked phase. A
          // phase without cards also counts as excluded here, since every is true for an empty
          // list.
          const view = { ...header, finished: header.finished && !isExcluded }
          // Openness is settled in this order: the person's own choice, then adjusting, which
          // opens unfinished phases, then what the view suggests.
          return (
            <PhaseBlock
              key={phase.id}
              {...{ office, act, onOpenCard, phase, view, states }}
              number={index + 1}
              isCurrent={phase === current}
              liveCardId={live?.cardId}
              editable={isDraft || adjusting}
              open={folds.get(phase.id) ?? ((adjusting && !view.finished) || view.open)}
              onOpenChange={open => setOpen(phase.id, open)}
            />
          )
        })}
        <PlanFooter {...{ office, act, projectId, adjusting }} onAdjust={setAdjusting} />
      </div>
    </>
  )
}

const isAhead = (state: PlanCardState | undefined): boolean => state === 'running' || state === 'queued'

/** Which phases the person opened or folded. A phase forgets that when its turn comes, and so opens. */
const useFolds = (currentId: string | undefined) => {
  const [folds, setFolds] = useState<ReadonlyMap<string, boolean>>(new Map())
  const [lastId, setLastId] = useState(currentId)
  // Going from phase 'a' to 'b' drops only what was kept for 'b', so 'a' stays as the person left
  // it. Storing lastId in the same step ends the repeated render.
  if (lastId !== currentId) {
    setLastId(currentId)
    setFolds(new Map([...folds].filter(([id]) => id !== currentId)))
  }
  // Copies the map before setting, since React would take the same map, changed in place, for no
  // change.
  return [folds, (id: string, open: boolean): void => setFolds(new Map(folds).set(id, open))] as const
}
