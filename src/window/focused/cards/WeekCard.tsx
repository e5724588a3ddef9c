/*
 * Shows a proposed week as a card of tickable jobs and radio choices, and turns it into either one
 * `week_start` action or a draft message for the manager. What the owner unticks and picks sits in
 * a module-level map under the plan's id, while only the fact that Start was pressed is local
 * state. On each render the plan's recommendations are laid under the stored picks, so both
 * buttons work from a full set of answers. Jobs and choices keep no selection themselves: they
 * report a tick or a label, the card writes it to the map, and the new value comes back as props.
 */
import { useId, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { nameWithRole } from '../../../shared/agents/roleOf'
import { dayOfYear } from '../../../shared/basics/clock'
import { WEEK } from '../../../shared/basics/durations'
import { isRecent } from '../../../shared/basics/timestamp'
import { dotted } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Rhythm, WeekChoice, WeekPlan, WeekRow } from '../../../shared/focused/business'
import { startProgress } from '../../../shared/focused/jobs/atWork'
import { rhythmLine } from '../../../shared/focused/rhythms'
import { chosenRhythm, planToChange } from '../../../shared/focused/weekPlan'
import { usePageAfterwards } from '../../app/places/useOpeners'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { windowMap } from '../../app/state/windowMap'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import './cards.css'

type WeekCardProps = {
  readonly week: WeekPlan
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly managerName: string
  /** Opens the manager's chat with a beginning in its box. */
  readonly onChange: (draft: string) => void
}

/**
 * Takes the place of a name, in the row and in the draft alike, when no agent matches the row's
 * `hireId`.
 */
const NOBODY = 'A hire'

/**
 * Holds only departures from the plan: ids in `off` are unticked, and `picks` maps a choice's id
 * to the chosen label. An untouched plan is the empty value, with each row ticked and each
 * recommendation in force.
 */
type Chosen = {
  /** The rows that are left out. */
  readonly off: readonly string[]
  /** By choice. */
  readonly picks: Readonly<Record<string, string>>
}

/** By plan: the owner may look something up elsewhere before they start it, and what they left out costs money. */
const chosen = windowMap<Chosen>({ off: [], picks: {} })

/** The manager's plan for the week, ready to start as it stands. Each plan gets a card of its own. */
export const WeekCard = ({ week, office: { agents }, act, managerName, onChange }: WeekCardProps) => {
  usePageAfterwards()
  const { rows, choices } = week
  const { off, picks: picked } = chosen.useValue(week.id)
  // Merges over the current entry, so a tick leaves `picks` alone and a pick leaves `off` alone.
  const choose = (patch: Partial<Chosen>): void => chosen.change(week.id, now => ({ ...now, ...patch }))
  // The order of the spreads matters: stored picks must come last to win. If choices a and b
  // recommend "Mon" and "Ann" and the owner picked "Bo" for b, this gives a "Mon" and b "Bo".
  const picks = { ...Object.fromEntries(choices.map(each => [each.id, each.recommended])), ...picked }
  // Nothing here sets it back, so after Start both buttons stay disabled for as long as the card
  // is mounted.
  const [done, setDone] = useState(false)
  const { createdAt } = week
  const when = isRecent(createdAt, WEEK) ? 'for this week' : `from ${dayOfYear(createdAt)}`
  const heading = `${managerName}'s plan ${when}`
  // Derived from the plan's rows, so the ids keep the plan's order and an id in `off` that matches
  // no row has no effect. An empty result disables Start.
  const ticked = rows.map(({ id }) => id).filter(id => !off.includes(id))
  const hireOf = ({ hireId }: WeekRow): AgentInfo | undefined => agents.find(({ id }) => id === hireId)

  const start = (): void => {
    setDone(true)
    // Only ticked rows go out, but the choices go out complete, with recommendations that the
    // owner never touched.
    act({ type: 'week_start', planId: week.id, rows: ticked, choices: picks })
  }
  const change = (): void => {
    // Unticked rows are listed too, and choices carry their current answer, as in "Ann: Write the
    // newsletter" and "Which day? Monday". This only hands over a draft; the plan isn't started.
    const lines = [
      ...rows.map(row => `${hireOf(row)?.name ?? NOBODY}: ${row.title}`),
      ...choices.map(({ id, text }) => `${text} ${picks[id]}`),
    ]
    onChange(planToChange(heading, lines))
  }
  // `toSorted` copies and is stable: quick jobs move to the top, the others keep their order, and
  // the plan itself isn't changed. A pick is spread over `picked`, not `picks`, so recommendations
  // are never stored as if the owner had chosen them.
  return (
    <section className="card offer week" aria-label={heading}>
      <h2 className="clip">{heading}</h2>
      <ul className="offer-rows">
        {rows
          .toSorted((a, b) => Number(b.quick ?? false) - Number(a.quick ?? false))
          .map(row => (
            <Job
              key={row.id}
              row={row}
              hire={hireOf(row)}
              rhythm={chosenRhythm(row, choices, ({ id }) => picks[id])}
              ticked={ticked.includes(row.id)}
              onTick={on => choose({ off: on ? off.filter(id => id !== row.id) : [...off, row.id] })}
            />
          ))}
      </ul>
      {choices.map(choice => (
        <Choice
          key={choice.id}
          choice={choice}
          picked={picks[choice.id]}
          onPick={label => choose({ picks: { ...picked, [choice.id]: label } })}
        />
      ))}
      <footer>
        <Button kind="primary" disabled={done || !ticked.length} onClick={start}>
          Start
        </Button>
        <Button kind="quiet" disabled={done} onClick={change}>
          Change something
        </Button>
        <p className="muted small">Start begins the checked jobs. You can stop any of them at any time.</p>
      </footer>
    </section>
  )
}

type JobProps = {
  readonly row: WeekRow
  readonly hire: AgentInfo | undefined
  readonly rhythm: Rhythm | undefined
  readonly ticked: boolean
  /**
   * Gets the new state of the box, not a request to toggle it.
   */
  readonly onTick: (ticked: boolean) => void
}

const Job = ({ row: { title, brief, quick, better }, hire, rhythm, ticked, onTick }: JobProps) => {
  const { open, waiting } = startProgress(hire?.start)
  // Is `false` unless the start is open with something waiting: 1 gives "Starts after one
  // question", 3 gives "Starts after 3 questions".
  const hold =
    open && waiting > 0 && `Starts after ${waiting === 1 ? 'one question' : `${waiting} questions`}`
  const notes = dotted(hold, rhythm && rhythmLine(rhythm), better)
  return (
    <li className={ticked ? undefined : 'week-off'}>
      <Checkbox aria-label={`Include ${title}`} checked={ticked} onChange={onTick} />
      {hire && <Avatar agent={hire} size={24} />}
      <div className="week-job">
        <p className="offer-line">
          <strong className="clip" data-tip={visibleText(`${title}\n\n${brief}`)}>
            {visibleText(title)}
          </strong>
          <span className="offer-who muted clip" data-tip={hire && nameWithRole(hire)}>
            — {hire?.name ?? NOBODY}
          </span>
          {quick && (
            <Chip small data-tip="Small enough to finish in a couple of minutes">
              Quick first job
            </Chip>
          )}
        </p>
        {notes && <p className="muted small">{visibleText(notes)}</p>}
      </div>
    </li>
  )
}

type ChoiceProps = {
  readonly choice: WeekChoice
  readonly picked: string | undefined
  readonly onPick: (label: string) => void
}

const Choice = ({ choice: { text, options }, picked, onPick }: ChoiceProps) => {
  // The radios of one choice need a name that no other choice shares. With a common name the
  // browser would treat them as one group, and a pick in one would clear the other.
  const name = useId()
  return (
    <div className="week-choice" role="radiogroup" aria-label={text}>
      <p>{visibleText(text)}</p>
      {options.map(({ label }) => (
        <label key={label} className="week-pill">
          <input
            type="radio"
            className="spoken"
            name={name}
            checked={label === picked}
            onChange={() => onPick(label)}
          />
          {visibleText(label)}
        </label>
      ))}
    </div>
  )
}
