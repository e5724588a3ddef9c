/*
 * Shows the status line of a run and, below it, a numbered list of what waits for the user. Two
 * sources are merged into that list: the run's blockers and the user's own cards, each drawn by
 * its own row component. The merged list goes through useSteadyRows, whose handlers sit on the
 * list element, and the rows are numbered in the order it gives back. What a row does goes
 * straight to the callbacks in its props.
 */
import { Fragment } from 'react'
import { cardsById } from '../../../shared/board/cardIndex'
import type { Blocker } from '../../../shared/planning/autopilot'
import { needsYouStatus } from '../../../shared/planning/runLines'
import { runBlockers, yourCards } from '../../../shared/planning/runWords'
import { tasksById } from '../../app/state/taskList'
import { useConnection } from '../../settings/useConnection'
import { classes } from '../../ui/classes'
import { useSteadyRows } from '../../ui/useSteadyRows'
import type { PlanProps } from '../plan/Plan'
import type { TabProps } from '../tabRules'
import { YourCardRow } from './YourCardRow'
import { NeedsYouRow } from './NeedsYouRow'
import './NeedsYou.css'

/** How a run stands, and what holds it up: first what frees the most cards. */
export const NeedsYou = (props: TabProps & Pick<PlanProps, 'onOpenAgent'>) => {
  const { autopilot: run, board, tasks } = props.office
  // The parts of line are joined by ' · '; it is split there again, so that those that begin with
  // "Working" or "Waiting" get their own class.
  const { line, stalled } = needsYouStatus(props.office, tasksById(tasks))
  // Blockers come before the user's cards. Each item holds either a blocker or an entry, and the
  // rows are told apart by that field; the id serves both.
  const needs = [
    ...runBlockers(run).map(blocker => ({ id: blocker.id, blocker })),
    ...yourCards(run, board).map(entry => ({ id: entry.cardId, entry })),
  ]
  const { rows, whileOver } = useSteadyRows(needs, ({ id }) => id)
  // Only a definite false counts as signed out. While the connection isn't known yet, the user is
  // taken to be signed in.
  const signedIn = useConnection()?.connected !== false
  /** A card's next question, or the cap reached anew, is another row: nothing typed for the last one is left in it. */
  const keyOf = ({ id, cardId }: Blocker): string =>
    `${id} ${cardId ? cardsById(board).get(cardId)?.needsInput?.since : run.budgetUsd}`
  return (
    <section className="run-needs" aria-label="Needs you">
      <output className="run-needs-status num" data-tip={line}>
        {line.split(' · ').map((part, place) => (
          <Fragment key={part}>
            {place > 0 && ' · '}
            <span
              className={classes(
                part.startsWith('Working') && 'run-needs-working',
                part.startsWith('Waiting') && 'run-needs-waiting',
              )}
            >
              {part}
            </span>
          </Fragment>
        ))}
      </output>
      {stalled && <p className="run-needs-waiting">Autopilot is paused until you handle the items below.</p>}
      {rows.length > 0 && (
        <ol {...whileOver}>
          {rows.map((row, place) =>
            'entry' in row ? (
              <YourCardRow key={row.id} {...props} entry={row.entry} number={place + 1} />
            ) : (
              <NeedsYouRow
                key={keyOf(row.blocker)}
                {...props}
                {...{ blocker: row.blocker, signedIn }}
                number={place + 1}
              />
            ),
          )}
        </ol>
      )}
    </section>
  )
}
