/*
 * Shows one sprint's state, progress, spending and budget above the board, with the buttons that
 * fit its status. SprintBar works the figures out from the board's cards and passes them to the
 * burndown, the meter and the day count, so they agree with each other. Starting, closing and
 * saving a budget go out through act, and the bar changes when the new office comes back in. Only
 * whether the retro's dialog is open is kept here.
 */
import { useMemo, useState } from 'react'
import { sprintEstimate } from '../../../shared/accounts/costReport'
import { dollars } from '../../../shared/basics/dollars'
import { DAY } from '../../../shared/basics/durations'
import { plural } from '../../../shared/basics/words'
import type { Sprint } from '../../../shared/planning/sprints'
import { cardsOf, sprintAutoRuns, sprintSpend } from '../../../shared/planning/sprints'
import { raise } from '../../app/appEvents'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Modal } from '../../ui/overlays/Dialog'
import { Meter } from '../../ui/signs/Meter'
import { useNow } from '../../ui/useNow'
import { money } from '../sprintFormats'
import { BudgetField } from './BudgetField'
import { BurndownWithLegend } from './Burndown'
import type { RetroViewProps } from './Retro'
import { RetroView } from './Retro'
import { SPRINT_STATUS, SPRINT_TONE } from './sprintStatus'
import './sprints.css'

/** Above the board's columns: how its sprint stands, and the way to start or close it. */
export const SprintBar = (props: RetroViewProps) => {
  // Kept whole as well as taken apart, because the retro in the dialog needs exactly the same
  // props.
  const { sprint, office, act } = props
  const { id, status, paused, retro, budgetUsd } = sprint
  const goal = visibleText(sprint.goal)
  const [retroOpen, setRetroOpen] = useState(false)
  // Depends on the id rather than the sprint, so a change to its budget or status doesn't gather
  // the cards again.
  const cards = useMemo(() => cardsOf({ id }, office.board), [id, office.board])
  const done = cards.filter(({ column }) => column === 'done').length
  // One sum for the text, the meter and the burndown's tooltip.
  const spent = sprintSpend(sprint, cards)
  const estimate = sprintEstimate(cards)
  // The hint is for a sprint that looks stalled: it is active and not paused, cards stand in To
  // do, and the project doesn't start them by itself. Without any one of these, it would mislead.
  const waits =
    status === 'active' && !paused && !sprintAutoRuns(office) && cards.some(({ column }) => column === 'todo')

  const close = async (): Promise<void> => {
    const question = `Close “${goal}” and run its retro?`
    // Nothing is sent unless the person agrees.
    if (await askFirst({ question, deed: 'Close sprint' })) act({ type: 'sprint_close', id })
  }
  return (
    <section className="sprint-bar" aria-label="Sprint">
      <div className="sprint-standing">
        <header>
          <Chip tone={paused ? 'warn' : SPRINT_TONE[status]}>
            {paused ? 'Paused' : SPRINT_STATUS[status]}
          </Chip>
          <h2 className="clip">{goal}</h2>
        </header>
        <div className="sprint-facts num">
          <span>{`${done} of ${cards.length} done`}</span>
          <DaysLeft sprint={sprint} />
          <span className="sprint-spent" data-tip="Spent so far, and the sum of the cards' estimates">
            {`${money(spent)} spent${estimate.usd ? ` · est. ${money(estimate.usd)}` : ''}`}
          </span>
          <BudgetField {...{ sprint, act }} />
          {budgetUsd ? <BudgetMeter share={spent / budgetUsd} /> : null}
        </div>
        {waits && (
          <p className="sprint-waits">
            <span>Cards start when you move them to Doing. </span>
            <Button kind="link" onClick={() => raise('app:project-settings', { section: 'tasks' })}>
              Start them by themselves…
            </Button>
          </p>
        )}
      </div>
      <BurndownWithLegend {...{ sprint, done, spent }} cards={cards.length} />
      {status === 'planning' && (
        <>
          <span className="muted num" data-tip="The sum of the cards' estimates">
            {`Estimate ${dollars(estimate.usd)}${estimate.missing ? ` · ${plural(estimate.missing)} without one` : ''}`}
          </span>
          <Button kind="soft" disabled={!cards.length} onClick={() => act({ type: 'sprint_start', id })}>
            Start sprint
          </Button>
        </>
      )}
      {status === 'active' && <Button onClick={() => void close()}>Close sprint</Button>}
      {retro && (
        <Button onClick={() => setRetroOpen(true)}>{retro.status === 'running' ? 'Retro…' : 'Retro'}</Button>
      )}
      {retroOpen && (
        <Modal label="Retro" width={680} onClose={() => setRetroOpen(false)}>
          <div className="dialog-body">
            <RetroView {...props} />
          </div>
          <footer className="dialog-foot">
            <Button onClick={() => setRetroOpen(false)}>Done</Button>
          </footer>
        </Modal>
      )}
    </section>
  )
}

/**
 * Calls the clock's hook before it can return, since hooks must run on every render. The later of
 * the clock and the start is used; a clock that is behind would otherwise add a day to a fresh
 * sprint.
 */
const DaysLeft = ({ sprint: { status, endsAt, startsAt = 0 } }: { readonly sprint: Sprint }) => {
  // The clock is read only now and then, so it may be behind a sprint that has just started.
  const now = Math.max(useNow(), startsAt)
  if (status !== 'active' || !endsAt) return null
  // Part of a day counts as a whole one: 30 hours left reads as 2 days and one hour as 1 day. At
  // the end itself the result is 0, which already reads as past.
  const days = Math.ceil((endsAt - now) / DAY)
  return <span className="sprint-days">{days > 0 ? `${plural(days, 'day')} left` : 'Past its end date'}</span>
}

/**
 * The share may go above 1. The caller leaves the meter out when the budget is absent or 0, so it
 * never divides by zero.
 */
const BudgetMeter = ({ share }: { readonly share: number }) => {
  // The words aren't capped, though the bar is: a share of 1.2 reads 120% beside a full meter.
  const words = `${Math.round(share * 100)}% of the budget`
  // The tone turns to a warning at exactly 0.8 and to danger at 1, the limits that the budget
  // field's tip names. It uses the share before rounding, so 0.996 reads 100% but is still a
  // warning.
  return (
    <span className="sprint-meter" data-tip={words}>
      <Meter
        label={words}
        value={Math.min(1, share)}
        tone={share < 0.8 ? 'ok' : share < 1 ? 'warn' : 'danger'}
      />
    </span>
  )
}
