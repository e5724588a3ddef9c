/*
 * Puts the project's settings into lines of text and lets some of them be changed on the spot.
 * What `useSettingsChanges` gives back feeds `describeSettings`, whose lines are drawn while the
 * section is open. A control hands a patch up to `save`, which stores it first and then sends the
 * actions that follow from it. Lines without controls get a button that raises an app event with
 * their section.
 */
import { useEffect, useState } from 'react'
import { isReviewer } from '../../../shared/agents/reviewer'
import { describeSettings, type SettingsLine } from '../../../shared/app/describeSettings'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import type { OfficeAction } from '../../../shared/channels/actions'
import { Avatar } from '../../agents/Avatar'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { useRepoState } from '../../code/useRepoState'
import { useConnection } from '../../settings/useConnection'
import type { KnownSettings } from '../../settings/useProjectSettings'
import { useSettingsChanges } from '../../settings/useSettingsChanges'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import { Switch } from '../../ui/fields/Switch'
import { billingOf } from './startFacts'

type HowItRunsProps = {
  readonly office: OfficeState
  readonly projectId: string
  readonly settings: KnownSettings
  readonly act: (action: OfficeAction) => void
  /**
   * Counts only at the first render, as the starting value of `open`; after that the person's own
   * folding holds.
   */
  readonly expanded: boolean
}

const TITLE = 'How this project runs'
/** The lines whose settings are changed where they stand. */
const TOGGLED: ReadonlySet<SettingsLine['id']> = new Set(['checking', 'auto'])
const SAVED_MS = 1600
/**
 * With nine agents the first six are drawn; `describeSettings` still gets them all.
 */
const MOST_AVATARS = 6

/** The project's settings in sentences. */
export const HowItRuns = ({ office, projectId, settings: read, act, expanded }: HowItRunsProps) => {
  const [open, setOpen] = useState(expanded)
  // From here on `settings` is what the hook gives back; the prop is only its input.
  const [settings, change] = useSettingsChanges(projectId, read)
  // An object rather than the bare id: saving the same line twice gives a new value, so the effect
  // below runs again and the time starts anew.
  const [saved, setSaved] = useState<Pick<SettingsLine, 'id'>>()
  useEffect(() => {
    // The cleanup stops the earlier timer at each save. With a second save 1000 ms after the
    // first, "Saved" stays until 2600 ms, not 1600. Unmounting stops the timer too, and
    // `clearTimeout` ignores undefined.
    const timer = saved && setTimeout(() => setSaved(undefined), SAVED_MS)
    return () => clearTimeout(timer)
  }, [saved])

  const { agents, git, autopilot, autopilotAskOnly: askOnly = false } = office
  const billing = billingOf(useConnection())
  const { state: repo } = useRepoState(projectId)
  // `git` counts as true unless the office says exactly false, so a missing value is described
  // like a project with git.
  const { lines, warnings, summary } = describeSettings(settings, agents, 'developer', {
    git: git !== false,
    base: repo?.base,
    billing,
    askOnly,
    unlimited: office.unlimitedUsage,
  })
  // When `change` gives no success, everything after it is skipped: no action goes out and no
  // "Saved" appears.
  const save = async (id: SettingsLine['id'], patch: Partial<ProjectSettings>): Promise<void> => {
    if (!(await change(patch))) return
    // Looks for the key, not its value: "Each phase" comes as a key with undefined, and an
    // autopilot at work must still be told, as 'phase'. One that is idle or finished is sent
    // nothing.
    if ('autopilotCheckpoints' in patch && autopilot.status !== 'idle' && autopilot.status !== 'finished') {
      act({ type: 'autopilot_checkpoints', mode: patch.autopilotCheckpoints ?? 'phase' })
    }
    // Nobody would look at the finished cards.
    if (patch.reviewMode === 'agent' && !settings.reviewDefault && !agents.some(isReviewer)) {
      // Once the office lists a reviewer, switching the review off and on again doesn't ask for
      // another.
      act({ type: 'create_reviewer' })
    }
    setSaved({ id })
  }

  // Warnings show whether the section is open or not; the summary only stands in for the lines
  // while it is closed.
  return (
    <section className="card start-runs" aria-label={TITLE} data-unfolds>
      <button type="button" className="start-runs-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        <span className="start-heading">{TITLE}</span>
        <span className="clip muted">{!open && summary}</span>
        <Icon name={open ? 'chevron-up' : 'chevron-down'} />
      </button>
      {warnings.map(warning => (
        <Banner key={warning} tone="warn">
          {warning}
        </Banner>
      ))}
      {open &&
        lines.map(({ id, label, text, section }) => (
          <div key={id} className="start-setting">
            <span className="muted">{label}</span>
            <div>
              <p>
                {id === 'team' && (
                  <span className="start-avatars">
                    {agents.slice(0, MOST_AVATARS).map(agent => (
                      <Avatar key={agent.id} agent={agent} size={18} />
                    ))}
                  </span>
                )}
                {text}
              </p>
              <LineControls {...{ id, settings, askOnly }} onChange={patch => void save(id, patch)} />
            </div>
            {TOGGLED.has(id) ? (
              <output className="start-saved">{saved?.id === id && 'Saved'}</output>
            ) : (
              <Button
                kind="link"
                label={`Change ${label.toLowerCase()}`}
                onClick={() => raise('app:project-settings', { section })}
              >
                Change
              </Button>
            )}
          </div>
        ))}
    </section>
  )
}

type LineControlsProps = {
  readonly id: SettingsLine['id']
  readonly settings: ProjectSettings
  readonly askOnly: boolean
  /**
   * Gets only the keys that change. A key may be there with undefined, which is how a setting is
   * taken back.
   */
  readonly onChange: (patch: Partial<ProjectSettings>) => void
}

const CHECKPOINTS = [
  { value: 'phase', label: 'Each phase' },
  { value: 'card', label: 'Each card' },
  { value: 'none', label: 'Never' },
] as const

const LineControls = ({ id, settings, askOnly, onChange }: LineControlsProps) => {
  const { reviewMode, autoApproveTasks, autopilotCheckpoints, autopilotNeeds } = settings
  // Goes by the same set that decides between "Saved" and the Change button in `HowItRuns`. After
  // this test and the next, only 'auto' is left.
  if (!TOGGLED.has(id)) return null
  // Any mode other than 'off' shows as switched on, while switching on sets 'agent'.
  if (id === 'checking') {
    return (
      <div className="start-controls">
        <Toggle
          label="Review"
          checked={reviewMode !== 'off'}
          onChange={on => onChange({ reviewMode: on ? 'agent' : 'off' })}
        />
      </div>
    )
  }
  // "Each card" is sent as 'card' but "Each phase" as undefined, which the control reads back as
  // 'phase'. Switching "Decide for me" off sends undefined as well, and with `askOnly` that switch
  // isn't offered.
  return (
    <div className="start-controls">
      <Toggle
        label="Auto-start"
        checked={autoApproveTasks}
        onChange={on => onChange({ autoApproveTasks: on })}
      />
      <span>
        Autopilot pauses
        <SegmentedControl
          label="Autopilot pauses"
          value={autopilotCheckpoints ?? 'phase'}
          options={CHECKPOINTS}
          onChange={mode => onChange({ autopilotCheckpoints: mode === 'phase' ? undefined : mode })}
        />
      </span>
      {!askOnly && (
        <Toggle
          label="Decide for me"
          checked={autopilotNeeds === 'decide'}
          onChange={on => onChange({ autopilotNeeds: on ? 'decide' : undefined })}
        />
      )}
    </div>
  )
}

type ToggleProps = {
  readonly label: string
  readonly checked: boolean
  readonly onChange: (on: boolean) => void
}

/**
 * The spread gives `label` to the switch too, so the same words name it and stand beside it.
 */
const Toggle = (props: ToggleProps) => (
  <label>
    <Switch {...props} />
    {props.label}
  </label>
)
