/*
 * Draws the notification settings: switches for each kind of alert under each of two events, then
 * the choices for the pop-up, the team chat and the sound. Nothing is held here. Each control
 * drawn here shows a value from settings and passes its edit to change as an object with just the
 * setting concerned. The view decides the wording and whether the chat group appears, while both
 * views edit the same alerts.
 */
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { Alert } from '../../../shared/app/settings'
import { useView } from '../../app/view'
import { Choice } from '../../ui/fields/Choice'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Switch } from '../../ui/fields/Switch'
import type { SettingsEdits } from '../app/useSettingsEdits'
import { PopupChoice } from './PopupChoice'
import { SoundChoice } from './SoundChoice'
import './NotificationSettings.css'

type Row = {
  /**
   * Names a field that both events have, so one row serves two switches: chime stands for
   * settings.finished.chime and settings.needsYou.chime.
   */
  readonly key: keyof Alert
  readonly label: string
  readonly hint: string
}

/** What can happen when an agent finishes, and when one needs the person. */
const ROWS: readonly Row[] = [
  { key: 'chime', label: 'Chime', hint: 'Play your sound.' },
  { key: 'notify', label: 'Notification', hint: `Only when ${PRODUCT_NAME} isn't the focused window.` },
  {
    key: 'switchTo',
    label: 'Switch to the agent',
    hint: "Opens that project and agent, unless you're mid-message.",
  },
  {
    key: 'bringToFront',
    label: `Bring ${PRODUCT_NAME} forward`,
    hint: 'Raises the window over other apps.',
  },
]

/**
 * Only the words of switchTo differ. Its key and the order of the rows stay, so a switch set in
 * one view shows the same in the other.
 */
const SIMPLE_ROWS = ROWS.map(row =>
  row.key === 'switchTo'
    ? {
        ...row,
        label: 'Take me to them',
        hint: "Opens that business and person, unless you're mid-message.",
      }
    : row,
)

/** The two things that an agent can want, in the Advanced and in the Focused view. */
const EVENTS = [
  { key: 'finished', title: 'Finishes', advanced: 'an agent finishes', simple: 'someone finishes' },
  { key: 'needsYou', title: 'Needs you', advanced: 'an agent needs you', simple: 'someone needs you' },
] as const

/**
 * The constant assertion keeps each value as a literal type; without it they would widen to string
 * and no longer tell which choices exist.
 */
const TEAM_CHAT = [
  {
    value: 'mentions',
    label: 'Mentions and DMs',
    hint: 'When someone @mentions you or messages you directly',
  },
  { value: 'all', label: 'Every message', hint: "Anything in your team's channels" },
  { value: 'off', label: 'Nothing', hint: 'Unread counts only' },
] as const

/** What happens when an agent finishes or needs the person. */
export const NotificationSettings = (edits: SettingsEdits) => {
  // The edits are also handed on whole to PopupChoice and SoundChoice, so those work on the same
  // settings through the same change.
  const { settings, change } = edits
  const advanced = useView() === 'developer'
  // The empty span fills the corner above the row labels, so that the event titles come after it.
  // A switch sends its event's whole alert with one field replaced: Chime turned on under Finishes
  // gives finished with its former fields and chime true. The spread keeps the event's other
  // switches in what is sent, and needsYou isn't part of it.
  return (
    <>
      <PrefGroup
        title={advanced ? 'When an agent…' : 'When someone on your team…'}
        hint={
          advanced
            ? '“Needs you” means a task is waiting for approval or an agent is asking permission.'
            : '“Needs you” means something is waiting for your approval or your answer.'
        }
      >
        <div className="alerts">
          <span />
          {EVENTS.map(({ key, title }) => (
            <span key={key} className="alerts-event">
              {title}
            </span>
          ))}
          {(advanced ? ROWS : SIMPLE_ROWS).map(row => (
            <div key={row.key} className="alerts-row">
              <span>
                {row.label}
                <span className="setting-hint">{row.hint}</span>
              </span>
              {EVENTS.map(event => (
                <Switch
                  key={event.key}
                  label={`${row.label} when ${advanced ? event.advanced : event.simple}`}
                  checked={settings[event.key][row.key]}
                  onChange={on => change({ [event.key]: { ...settings[event.key], [row.key]: on } })}
                />
              ))}
            </div>
          ))}
        </div>
      </PrefGroup>
      <PrefGroup
        title={advanced ? 'Pop-up when an agent needs you' : 'Pop-up when someone needs you'}
        hint={`The note at the top of the window when ${advanced ? 'an agent' : 'someone on your team'} wants you while you're busy with something else.`}
      >
        <PopupChoice {...edits} />
      </PrefGroup>
      {advanced && (
        <PrefGroup
          title="Chat"
          hint={`Desktop notifications when ${PRODUCT_NAME} isn't showing that channel.`}
        >
          <Choice
            name="teamChat"
            label="Chat"
            min={160}
            value={settings.teamChat}
            options={TEAM_CHAT}
            onChange={teamChat => change({ teamChat })}
          />
        </PrefGroup>
      )}
      <SoundChoice {...edits} />
    </>
  )
}
