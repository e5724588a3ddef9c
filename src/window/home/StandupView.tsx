/*
 * Fetches the stand-up once when it mounts and shows a section per project, with what is done, in
 * progress and blocked and what was spent. The result is kept in state and replaced only by a
 * newly generated one, so it doesn't move while someone reads it. A failed first load takes the
 * place of the whole view, while a failed generation leaves the shown stand-up standing. The daily
 * choice is separate and reads and saves its setting by itself.
 */
import { useEffect, useState } from 'react'
import type { Project } from '../../shared/app/projects'
import type { Standup, StandupProject } from '../../shared/channels/board'
import { capDollars, dollars, spentWords } from '../../shared/basics/dollars'
import { api } from '../app/state/api'
import { ProjectBadge } from '../projects/ProjectBadge'
import { useAttempt } from '../settings/useAttempt'
import { useSettings } from '../settings/useSettings'
import { Button } from '../ui/buttons/Button'
import { Checkbox } from '../ui/fields/Checkbox'
import { classes } from '../ui/classes'
import { errorText, timeAgo } from '../ui/format'
import type { IconName } from '../ui/signs/Icon'
import { Icon } from '../ui/signs/Icon'
import { Meter } from '../ui/signs/Meter'
import './StandupView.css'

type StandupViewProps = {
  /** In the order in which they show. */
  readonly projects: readonly Project[]
  readonly onOpen: (projectId: string) => void
}

/** What happened in all projects since the last stand-up. It stays as it was when it opened. */
export const StandupView = ({ projects, onOpen }: StandupViewProps) => {
  const [standup, setStandup] = useState<Standup>()
  const [failure, setFailure] = useState<string>()
  const { running, note, attempt } = useAttempt()
  useEffect(() => {
    // The request isn't cancelled when the view closes. The flag makes a late answer or failure go
    // nowhere, and since each run of the effect has its own, an earlier run can't write into the
    // state of a later one.
    let isWanted = true
    api.getStandup().then(
      loaded => isWanted && setStandup(loaded),
      (error: unknown) => isWanted && setFailure(errorText(error)),
    )
    return () => {
      isWanted = false
    }
  }, [])
  // Has to come before the loading line: after a failed load there is still no stand-up, and the
  // view would say Loading without end.
  if (failure !== undefined) {
    return (
      <p className="field-problem" role="alert">
        {failure}
      </p>
    )
  }
  if (!standup) return <p className="muted">Loading…</p>

  // Whether there was an earlier stand-up is told by at, but the time shown comes from since.
  // Without an earlier one the bar just says yesterday.
  const { at, since, summaries } = standup
  // The state is set only after the call has succeeded. A rejection passes on to attempt, and the
  // old stand-up stays on the page.
  const write = async (): Promise<void> => setStandup(await api.generateStandup())
  return (
    <div className="standup">
      <header className="standup-bar">
        <p>Since {at === undefined ? 'yesterday' : `the last standup, ${timeAgo(since)}`}</p>
        {note && (
          <p className="field-problem" role="alert">
            {note.text}
          </p>
        )}
        <DailyChoice />
        <Button
          busy={running !== undefined}
          tip="Writes a few lines per project from the board (no model call); the next standup counts from now"
          onClick={() => void attempt('Writing…', write)}
        >
          {running ?? 'Generate standup'}
        </Button>
      </header>
      {inOrderOf(projects, standup.projects).map(project => (
        <ProjectStandup
          key={project.projectId}
          project={project}
          lines={summaries[project.projectId]}
          onOpen={() => onOpen(project.projectId)}
        />
      ))}
    </div>
  )
}

/** Those that the home doesn't list come last. */
const inOrderOf = (
  listed: readonly Project[],
  projects: readonly StandupProject[],
): readonly StandupProject[] => {
  // Places by id, so that the sort looks each one up instead of searching the list at every
  // comparison.
  const places = new Map(listed.map(({ id }, place) => [id, place]))
  // The list's length is one more than its last place, so unlisted projects sort behind all
  // others. With a and b listed, the projects x, b, a get the places 2, 1, 0 and show as a, b, x.
  const placeOf = ({ projectId }: StandupProject): number => places.get(projectId) ?? listed.length
  // The sort makes a copy, as the array belongs to the state and mustn't change in place. It is
  // also stable, so several unlisted projects keep the order in which they came.
  return projects.toSorted((a, b) => placeOf(a) - placeOf(b))
}

const DailyChoice = () => {
  const settings = useSettings()
  // Undefined means that nothing was chosen here, and the saved setting shows.
  const [chosen, setChosen] = useState<boolean>()
  // The choice shows at once, before the save has answered. The call takes the settings as a
  // whole, so the new value is laid over the loaded ones to keep the rest.
  const choose = (standupDaily: boolean): void => {
    setChosen(standupDaily)
    // One that can't be saved shows as it was.
    if (settings) api.setSettings({ ...settings, standupDaily }).catch(() => setChosen(undefined))
  }
  // A choice of false has to win over a saved true, which is why this tests for undefined and not
  // for truth. Until the settings are loaded the box is empty.
  return (
    <Checkbox checked={chosen ?? settings?.standupDaily ?? false} onChange={choose}>
      Write it each morning
    </Checkbox>
  )
}

type ProjectStandupProps = {
  readonly project: StandupProject
  /** What was written of it last. */
  readonly lines: string | undefined
  readonly onOpen: () => void
}

const ProjectStandup = ({ project, lines, onOpen }: ProjectStandupProps) => {
  const { name, done, doing, blocked, spendToday, unpricedToday, sprint } = project
  // Only cards count here. A project that spent money today but moved no card still reads "Nothing
  // moved." and has no columns, though its spending shows.
  const isStill = !done.length && !doing.length && !blocked.length
  // Compared with undefined, so that a budget of 0 is still named. Without a sprint this is empty
  // as well.
  const budget = sprint?.budget === undefined ? '' : ` of ${capDollars(sprint.budget)}`
  return (
    <section className={classes('card standup-project', isStill && 'standup-still')} aria-label={name}>
      <header className="standup-head">
        <ProjectBadge name={name} size={24} />
        <h2>
          <button type="button" className="clip" onClick={onOpen}>
            {name}
          </button>
        </h2>
        {isStill && <p className="muted">Nothing moved.</p>}
        <p className="standup-spend num">
          <strong>{spentWords(spendToday, unpricedToday)} today</strong>
          {sprint && ` · sprint ${dollars(sprint.spent)}${budget}`}
        </p>
      </header>
      {sprint && <SprintLine {...sprint} />}
      {lines && <p className="standup-lines">{lines}</p>}
      {!isStill && (
        <div className="standup-columns">
          <Column label="Done" icon="done" empty="Nothing yet" rows={done.map(title => ({ title }))} />
          <Column
            label="Doing"
            icon="play"
            empty="Nothing"
            rows={doing.map(({ title, who, now }) => ({ title, note: now ? `${who}, ${now}` : who }))}
          />
          <Column
            label="Blocked"
            icon="blocked"
            empty="Nothing"
            rows={blocked.map(({ title, why }) => ({ title, note: why }))}
          />
        </div>
      )}
    </section>
  )
}

/**
 * The summary counts what is left, so the done part is the difference: with 3 left of 8 it reads
 * "5 of 8 done" and the meter stands at 0.625. An empty sprint gets 0, as 0 / 0 would be NaN.
 */
const SprintLine = ({ goal, left, total }: NonNullable<StandupProject['sprint']>) => (
  <p className="standup-sprint num">
    <span>
      Sprint: {goal} ({total - left} of {total} done)
    </span>
    <Meter label="Done" value={total ? (total - left) / total : 0} tone="ok" />
  </p>
)

type ColumnProps = {
  readonly label: string
  readonly icon: IconName
  readonly empty: string
  readonly rows: readonly { readonly title: string; readonly note?: string }[]
}

/**
 * The heading takes its class from the icon's name, as in standup-blocked, and only when there are
 * rows, so an empty column stays plain. The space before a note's dot doesn't break, which keeps
 * the dot off the start of a line.
 */
const Column = ({ label, icon, empty, rows }: ColumnProps) => (
  <div>
    <h3 className={rows.length ? `standup-${icon}` : undefined}>
      <Icon name={icon} />
      {label}
    </h3>
    {rows.length ? (
      <ul>
        {rows.map(({ title, note }, place) => (
          // Two cards may have one title, and the list never changes.
          <li key={place}>
            {title}
            {note && <span className="muted">{`\u00A0· ${note}`}</span>}
          </li>
        ))}
      </ul>
    ) : (
      <p className="muted">{empty}</p>
    )}
  </div>
)
