/*
 * Draws a phase as a clickable head with tick boxes, and below it, only while open, the cards with
 * a line on their lanes. Whether it is open is decided by the parent: a press on the head or a
 * tick on Viewed merely asks through onOpenChange. PhaseCards turns the phase's card ids into plan
 * entries, and hands each CardRowPlan its state from the shared map. Ticks for running or viewing
 * go out through act under the phase's id.
 */
import type { MouseEvent } from 'react'
import { cardsById } from '../../../shared/board/cardIndex'
import type { RunPhase } from '../../../shared/planning/autopilot'
import { lanesLine } from '../../../shared/planning/lanes'
import type { PhaseHeader, PlanCardState } from '../../../shared/planning/phaseView'
import { entriesOf } from '../../../shared/planning/run/runRules'
import { plannedTitle } from '../../../shared/planning/runWords'
import { visibleText } from '../../markdown/visibleText'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import type { TabProps } from '../tabRules'
import { CardRowPlan } from './CardRowPlan'
import '../Fold.css'
import './PhaseBlock.css'

type PhaseCardsProps = TabProps & {
  readonly phase: RunPhase
  /** By card id. */
  readonly states: ReadonlyMap<string, PlanCardState>
  /**
   * Undefined while no card is at work, and then no row is marked as live.
   */
  readonly liveCardId: string | undefined
  /** What runs can be chosen now. */
  readonly editable: boolean
}

/**
 * These extra props serve the head. The rest are gathered into cards and passed whole to
 * PhaseCards, so a prop added there gets through by itself.
 */
type PhaseBlockProps = PhaseCardsProps & {
  readonly number: number
  readonly view: PhaseHeader
  readonly isCurrent: boolean
  readonly open: boolean
  readonly onOpenChange: (open: boolean) => void
}

/** One phase of the plan: a line that folds, and its cards. */
export const PhaseBlock = ({ number, view, isCurrent, open, onOpenChange, ...cards }: PhaseBlockProps) => {
  const { phase, act, editable, states } = cards
  const { id: sprintId, selected, viewed = false, cardIds } = phase
  const goal = visibleText(phase.goal)
  const name = `phase ${number}: ${goal}`
  // The fold button's own press arrives here too.
  const toggle = ({ target }: MouseEvent): void => {
    // A press inside a label belongs to a tick box and must not fold the phase as well. The fold
    // button has no handler of its own: its click, from mouse or keyboard, bubbles up to the head.
    if (target instanceof Element && !target.closest('label')) onOpenChange(!open)
  }
  return (
    <section
      className={classes(
        'phase',
        isCurrent && 'phase-current',
        (view.finished || !selected) && 'phase-quiet',
      )}
    >
      <div className="phase-head" role="presentation" onClick={toggle}>
        <button
          type="button"
          className="pilot-fold"
          aria-expanded={open}
          aria-label={`${open ? 'Fold' : 'Unfold'} ${name}`}
        >
          <Icon name="chevron-right" size={12} />
        </button>
        <Checkbox
          aria-label={`Run ${name}`}
          checked={selected}
          disabled={!editable || view.finished}
          onChange={ticked => act({ type: 'autopilot_select', sprintId, selected: ticked })}
        />
        <span className="phase-number num">Phase {number}</span>
        <h2 className="clip" data-tip={goal}>
          {goal}
        </h2>
        {view.onlyYou && (
          <Chip small tone="warn">
            Waiting on you
          </Chip>
        )}
        <span className="phase-counts num push">
          {view.finished && cardIds.some(id => states.get(id) === 'done') && <Icon name="check" />}
          {view.line}
        </span>
        <Checkbox
          className="phase-viewed"
          tip="Mark this phase reviewed; it folds"
          aria-label={`Viewed ${name}`}
          checked={viewed}
          onChange={ticked => {
            act({ type: 'autopilot_view', sprintId, viewed: ticked })
            // Ticking sends false and folds the phase; unticking sends true and unfolds it again.
            onOpenChange(!ticked)
          }}
        >
          Viewed
        </Checkbox>
      </div>
      {open && <PhaseCards {...cards} />}
    </section>
  )
}

/** How many cards run at once before the run has worked that out. */
const USUAL_SLOTS = 3

const PhaseCards = ({ phase, states, liveCardId, ...row }: PhaseCardsProps) => {
  const { autopilot: run, board } = row.office
  // Rows follow the order of phase.cardIds, not that of the plan, and an id without a plan entry
  // is dropped.
  const entries = phase.cardIds.flatMap(id => entriesOf(run.plan).get(id) ?? [])
  // Only cards that agents will run take up a lane. Of five entries with one tagged 'needs-you'
  // and one skipped, three are passed on. A card that the board lacks goes in with files
  // undefined.
  const lanes = lanesLine(
    entries
      .filter(({ tag, excluded, skipped }) => tag === 'auto' && !excluded && !skipped)
      .map(({ cardId: id, after }) => ({
        id,
        title: visibleText(plannedTitle(id, board)),
        files: cardsById(board).get(id)?.files,
        after,
      })),
    run.parallel?.n ?? USUAL_SLOTS,
  )
  // An entry that the states map doesn't hold is shown as 'queued'.
  return (
    <>
      {lanes && (
        <p className="phase-lanes clip" data-tip={lanes}>
          {lanes}
        </p>
      )}
      <ul className="phase-cards">
        {entries.map(entry => (
          <CardRowPlan
            key={entry.cardId}
            {...row}
            entry={entry}
            state={states.get(entry.cardId) ?? 'queued'}
            isLive={entry.cardId === liveCardId}
          />
        ))}
      </ul>
    </>
  )
}
