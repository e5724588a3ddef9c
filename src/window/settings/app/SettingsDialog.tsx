/*
 * Draws the settings dialog: a list of sections beside the page of the one picked. A single
 * `useSaves` serves the whole dialog: its `save` goes to `useSettingsEdits` and to the sections
 * that store things themselves, so their failures end up in one banner and closing can wait for
 * what is under way. Both closing and moving to another section pass through `whenLeft`. `Section`
 * turns the shown id into its page.
 */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { assertNever } from '../../../shared/basics/assertNever'
import type { AppState } from '../../app/state/officeState'
import { whenLeft } from '../../app/places/leaveGuard'
import { useView } from '../../app/view'
import { TeamSettings } from '../../server/TeamSettings'
import { WorkspaceSettings } from '../../server/workspace/WorkspaceSettings'
import { Banner } from '../../ui/Banner'
import { storeFocusedField } from '../../ui/fields/storeFocusedField'
import { Button } from '../../ui/buttons/Button'
import { Modal } from '../../ui/overlays/Dialog'
import { Icon } from '../../ui/signs/Icon'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { AboutMeSettings } from '../about/AboutMeSettings'
import { AboutSettings } from '../about/AboutSettings'
import { AppearanceSettings, LightOrDark } from '../appearance/AppearanceSettings'
import { DeveloperSettings } from '../developer/DeveloperSettings'
import { KeyboardSettings } from '../keyboard/KeyboardSettings'
import { NotificationSettings } from '../notifications/NotificationSettings'
import { ChatSettings } from './ChatSettings'
import { ConnectionSettings } from './ConnectionSettings'
import { GeneralSettings } from './GeneralSettings'
import { Integrations } from './Integrations'
import type { SectionId } from './sections'
import { sectionsOf } from './sections'
import type { Saves } from './useSaves'
import { useSaves } from './useSaves'
import type { SettingsEdits } from './useSettingsEdits'
import { useSettingsEdits } from './useSettingsEdits'
import './SettingsDialog.css'

type SettingsDialogProps = {
  /** The one to open on. */
  readonly section?: string | undefined
  readonly state: AppState
  readonly connection: ConnectionStatus | undefined
  readonly onClose: () => void
  /** Leads to where the connection to Claude is set up. */
  readonly onConnection: () => void
  readonly onPlans: () => void
}

/** The app's own settings: a list of sections, and the picked one. Every change is saved at once. */
export const SettingsDialog = (props: SettingsDialogProps) => {
  const { section, state, connection, onClose, onConnection, onPlans } = props
  const view = useView()
  const saves = useSaves()
  const edits = useSettingsEdits(saves.save)
  // A requested section wins; otherwise the simple view opens on 'me' and the other on
  // 'appearance'. This is read on the first render only, so later requests need the check below.
  const [picked, setPicked] = useState(section ?? (view === 'simple' ? 'me' : 'appearance'))
  // Another screen may ask for a section while the dialog is open.
  const [asked, setAsked] = useState(section)
  // Sets state while rendering, which React answers by rendering again at once, before the old
  // section is painted. `asked` remembers the last request, so each one counts once: when
  // `section` goes from 'chat' to 'team', 'team' is picked, and a later click on 'general' stays,
  // as `section` and `asked` are equal again. Without `setAsked` the render would repeat
  // endlessly.
  if (section !== asked) {
    setAsked(section)
    if (section) setPicked(section)
  }
  // Settings aren't known yet. The hooks stand above this return because React needs the same ones
  // to run on every render.
  if (!edits) return null

  const sections = sectionsOf(view, Boolean(state.build?.dev))
  const fallback = view === 'simple' ? 'me' : 'general'
  // `picked` may name a section that isn't listed, such as 'developer' in a build without `dev`;
  // the Advanced view then shows 'general'. `picked` itself is left as it was, so its section
  // shows again once it is listed.
  const shown = sections.find(({ id }) => id === picked) ?? sections.find(({ id }) => id === fallback)
  if (!shown) return null

  // A failure already on the banner lets the close go ahead without waiting. Otherwise a failed
  // save makes `settled` give false and the dialog stays open with the reason on show, so the next
  // try gets through.
  const leave = async (): Promise<void> => {
    // `flushSync` has React apply the state changes that storing the field sets off before the
    // next line looks at the saves.
    flushSync(storeFocusedField)
    // What can't be saved is told once; whoever then leaves all the same may.
    if (saves.problem || (await saves.settled())) whenLeft(onClose)
  }
  // The body is keyed by the section's id, so a section's local state is dropped when another one
  // is shown.
  return (
    <Modal label="Settings" width={940} className="settings" onClose={() => void leave()}>
      <nav className="settings-nav" aria-label="Settings">
        <h2>Settings</h2>
        {sections.map(({ id, icon, label }) => (
          <button
            key={id}
            type="button"
            className="settings-link"
            aria-current={id === shown.id || undefined}
            onClick={() => whenLeft(() => setPicked(id))}
          >
            <Icon name={icon} size={16} />
            <span className="clip">{label}</span>
          </button>
        ))}
      </nav>
      <div className="settings-page">
        <header className="dialog-head">
          <div>
            <h2>{shown.title}</h2>
            <p>{shown.hint}</p>
          </div>
          <Button icon="close" label="Close" tip="Close (Esc)" onClick={() => void leave()} />
        </header>
        {saves.problem && <Banner tone="danger">{saves.problem}</Banner>}
        <div key={shown.id} className="dialog-body">
          <Section
            id={shown.id}
            edits={edits}
            save={saves.save}
            {...{ state, connection, onConnection, onPlans }}
          />
        </div>
      </div>
    </Modal>
  )
}

type SectionProps = Pick<SettingsDialogProps, 'state' | 'connection' | 'onConnection' | 'onPlans'> &
  Pick<Saves, 'save'> & {
    readonly id: SectionId
    readonly edits: SettingsEdits
  }

/**
 * Sections that edit settings get `edits`; those that store something else as well, or instead,
 * get `save`.
 */
const Section = ({ id, edits, state, connection, onConnection, onPlans, save }: SectionProps) => {
  const view = useView()
  switch (id) {
    case 'general':
      return <GeneralSettings {...edits} save={save} />
    case 'appearance':
      return <AppearanceSettings {...edits} />
    case 'chat':
      return <ChatSettings {...edits} />
    case 'notifications':
      return <NotificationSettings {...edits} />
    case 'keyboard':
      // Gets just the keys. The patch holds `keys` alone, and `change` lays it over the rest of
      // the settings.
      return <KeyboardSettings keys={edits.settings.keys} onChange={keys => edits.change({ keys })} />
    case 'connection':
      return <ConnectionSettings {...{ connection, onConnection, onPlans }} />
    case 'integrations':
      return <Integrations />
    case 'workspace':
      return <WorkspaceSettings projects={state.projects} />
    case 'team':
      return (
        <PrefGroup title="Team workspace" hint="Share projects, the board, notes and chat with teammates.">
          <TeamSettings />
        </PrefGroup>
      )
    case 'me':
      return (
        <>
          <AboutMeSettings save={save} />
          {view === 'simple' && <LightOrDark {...edits} />}
        </>
      )
    case 'about':
      return <AboutSettings save={save} />
    case 'developer':
      return <DeveloperSettings state={state} />
    default:
      // With every id handled above, `id` has the type never here. An id added to the list of
      // sections without a case fails to compile at this line.
      return assertNever(id)
  }
}
