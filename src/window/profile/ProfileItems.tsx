/*
 * Fills the person's menu: who they are, their status, and the ways to settings, connection and
 * account. `ProfileItems` reads the view once and hands it down, so all sections agree on which
 * entries belong to it. The status and the ask-first tick are drawn from `useSettings` and written
 * back through `change`, while the view is set through `setView`; refused writes of either kind
 * end in `tellRefusal`. Most other entries only call handlers from the props. The one state held
 * here is whether the status submenu is open.
 */
import type { KeyboardEvent } from 'react'
import { useRef, useState } from 'react'
import { isConnected } from '../../shared/accounts/connection'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { comboText } from '../../shared/app/keyActions'
import type { PresenceStatus, Settings } from '../../shared/app/settings'
import { STATUS_LABEL } from '../../shared/app/settings'
import { SYSTEM } from '../../shared/app/systemWords'
import type { View } from '../../shared/app/view'
import { APP_VIEWS, showsSetting, VIEW_HINT, VIEW_LABEL } from '../../shared/app/view'
import { outOfReachText } from '../../shared/server/noServer'
import type { TeamState } from '../../shared/server/teamServer'
import { raise } from '../app/appEvents'
import { api } from '../app/state/api'
import { useView } from '../app/view'
import { startTour } from '../firstRun/startTour'
import { useCalmPlan } from '../settings/useCalmPlan'
import { setView } from '../settings/setView'
import { useCombos } from '../settings/useCombos'
import { useSettings } from '../settings/useSettings'
import { errorText } from '../ui/format'
import { Dot } from '../ui/signs/Dot'
import { Icon } from '../ui/signs/Icon'
import { Menu, MenuItem, MenuLabel, MenuLine } from '../ui/overlays/Menu'
import { DeveloperItems } from './DeveloperItems'
import { accountLine, creditsText } from './person'
import { PersonAvatar, STATUS_TONE, useStatus } from './PersonAvatar'
import type { ProfileMenuProps } from './ProfileMenu'

export type ProfileItemsProps = ProfileMenuProps & {
  readonly name: string
  /** How the app is connected, in a word or two. */
  readonly plan: string
  readonly unlimited: boolean
  readonly setUnlimited: (unlimited: boolean) => void
}

/** What the menu of the person holds. */
export const ProfileItems = (props: ProfileItemsProps) => {
  const view = useView()
  return (
    <>
      <Head {...props} view={view} />
      <MenuLine />
      <StatusItem />
      {view === 'simple' && <AskBeforeStepsItem />}
      {/* The Focused view has its switch in the settings. */}
      {view === 'developer' && <ViewItems view={view} />}
      <MenuLine />
      <SettingsItems {...props} view={view} />
      <ConnectionItems {...props} view={view} />
      {view === 'developer' && <DeveloperItems {...props} />}
    </>
  )
}

type InView = ProfileItemsProps & { readonly view: View }

/**
 * Someone signed in gets the second line in every view. Someone who isn't can get it in the
 * developer view only, which is why `signInLine` has words for both. The account line needs a
 * sign-in and a loaded account.
 */
const Head = ({ name, team, view }: InView) => (
  <header className="profile-head">
    <PersonAvatar name={name} size={36} withStatus />
    <span className="profile-words">
      <strong className="clip">{name}</strong>
      {(team?.signedIn || (view === 'developer' && team?.server !== '')) && (
        <span className="clip">{signInLine(team)}</span>
      )}
      {team?.signedIn && team.account && <span className="clip">{accountLine(team.account)}</span>}
    </span>
  </header>
)

const signInLine = (team: TeamState | undefined): string | undefined => {
  // Comes before the sign-in check, so even a signed-in person reads that the server is out of
  // reach instead of their email.
  if (team?.isAway) return outOfReachText(team.server)
  return team?.signedIn ? team.email : `Not signed in to ${PRODUCT_NAME}`
}

/** Without a team server there is nothing to sign in to. */
const mayStillSignIn = (team: TeamState | undefined): boolean =>
  !team?.signedIn && !team?.isAway && team?.server !== ''

/**
 * Reads the settings afresh at the moment of the change and lays the patch over them, so `{
 * status: 'away' }` replaces the status and sends the rest as just read. A refused write becomes
 * an app event and does not reject.
 */
const change = async (patch: Partial<Settings>): Promise<void> =>
  api.setSettings({ ...(await api.getSettings()), ...patch }).catch(tellRefusal)

/**
 * `ViewItems` uses this too, since `setView` doesn't pass through `change`.
 */
const tellRefusal = (error: unknown): void => raise('app:refused', errorText(error))

/**
 * Sets the order in the submenu. A new status has to be added by hand: the compiler demands it in
 * `STATUS_TONE`, but not in this list.
 */
const STATUSES: readonly PresenceStatus[] = ['available', 'away', 'dnd']

/** The person's status, with a menu of the others beside it. */
const StatusItem = () => {
  const status = useStatus()
  // The submenu is anchored to this button.
  const entry = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const pressKey = (press: KeyboardEvent): void => {
    // Only one key counts at a time: right while closed, left while open. Any other press is left
    // alone for whoever else handles it.
    if (press.key !== (open ? 'ArrowLeft' : 'ArrowRight')) return
    press.preventDefault()
    // The key already fits the present state, so turning it round is enough: right opens, left
    // closes.
    setOpen(!open)
  }
  // The handlers sit on the wrapper because React counts the submenu as inside it: moving the
  // pointer from the entry onto the submenu is not leaving, and a left arrow pressed there can
  // reach `pressKey`.
  return (
    <div
      role="none"
      onPointerEnter={() => setOpen(true)}
      onPointerLeave={() => setOpen(false)}
      onKeyDown={pressKey}
    >
      <MenuItem
        ref={entry}
        stay
        aria-haspopup="menu"
        aria-expanded={open}
        aside={<Icon name="chevron-right" />}
        onClick={() => setOpen(!open)}
      >
        <StatusWords status={status} />
      </MenuItem>
      {open && (
        <Menu
          anchor={entry}
          side="right"
          className="profile-statuses"
          aria-label="Status"
          onClose={() => setOpen(false)}
        >
          {STATUSES.map(choice => (
            <MenuItem
              key={choice}
              stay
              checked={choice === status}
              tip={
                choice === 'dnd'
                  ? "No chimes, notifications, pop-ups or switching; Needs you still lists what's waiting"
                  : undefined
              }
              onClick={() => void change({ status: choice })}
            >
              <StatusWords status={choice} />
            </MenuItem>
          ))}
        </Menu>
      )}
    </div>
  )
}

/**
 * Shared by the entry and its choices. The dot gets no label here, unlike the one on the avatar,
 * because the words stand beside it.
 */
const StatusWords = ({ status }: { readonly status: PresenceStatus }) => (
  <span className="profile-status">
    <Dot tone={STATUS_TONE[status]} />
    {STATUS_LABEL[status]}
  </span>
)

const AskBeforeStepsItem = () => {
  const settings = useSettings()
  // Until the settings are there, nothing is known to tick or to turn round.
  if (!settings) return null
  // A setting that is absent counts as off, so the first click writes `true`.
  const asks = Boolean(settings.askBeforeSteps)
  return (
    <MenuItem
      stay
      checked={asks}
      tip="When this is off, your team still asks before anything outside the business's folder, installing a tool, sending something outside the business, signing in or paying."
      onClick={() => void change({ askBeforeSteps: !asks })}
    >
      Ask me before my team runs steps on this {SYSTEM.computer}
    </MenuItem>
  )
}

/**
 * Drawn only in the developer view, so choosing another view also takes this list out of the menu
 * once the change arrives.
 */
const ViewItems = ({ view }: { readonly view: View }) => (
  <>
    <MenuLine />
    <MenuLabel>View</MenuLabel>
    {APP_VIEWS.map(choice => (
      <MenuItem
        key={choice}
        checked={choice === view}
        tip={VIEW_HINT[choice]}
        onClick={() => void setView(choice).catch(tellRefusal)}
      >
        {VIEW_LABEL[choice]}
      </MenuItem>
    ))}
  </>
)

/**
 * `onSettings` is called through arrow functions so that the click event is not passed as the
 * section to open. The project line needs its handler; without one it is left out.
 */
const SettingsItems = ({ view, onSettings, onProjectSettings }: InView) => (
  <>
    <MenuItem aside={comboText(useCombos().get('settings') ?? '')} onClick={() => onSettings()}>
      Settings
    </MenuItem>
    {onProjectSettings && (
      <MenuItem onClick={onProjectSettings}>
        {view === 'simple' ? 'Business settings' : 'Project settings'}
      </MenuItem>
    )}
    <MenuItem onClick={startTour}>Take the tour</MenuItem>
    {showsSetting(view, 'keyboard') && (
      <MenuItem onClick={() => onSettings('keyboard')}>Keyboard shortcuts</MenuItem>
    )}
    <MenuLine />
  </>
)

const ConnectionItems = ({ view, team, plan, connection, onSettings, onConnection }: InView) => {
  // The argument is true when connected and also while no connection is known; only a known
  // connection that isn't up gives false. The hook runs in every view, though the rows are listed
  // in the simple one alone, because hooks may not depend on a condition.
  const { rows } = useCalmPlan(!connection || isConnected(connection))
  // Decides by view whether a settings section gets an entry. The workspace entry needs a sign-in
  // as well, while the team entry stays and changes its words: with the server away it reads
  // "Account and team", because `mayStillSignIn` is then false.
  const offers = (section: string): boolean => showsSetting(view, section)
  return (
    <>
      {view === 'simple' ? (
        <MenuItem onClick={onConnection}>Your AI plans</MenuItem>
      ) : (
        <MenuItem aside={plan} onClick={onConnection}>
          Connection
        </MenuItem>
      )}
      {view === 'simple' && rows.length > 0 && (
        <ul className="profile-plans" aria-label="Your AI plans">
          {rows.map(row => (
            <li key={row}>{row}</li>
          ))}
        </ul>
      )}
      {offers('team') && (
        <MenuItem
          aside={team?.signedIn && team.account && creditsText(team.account.creditsUsd)}
          onClick={() => onSettings('team')}
        >
          {mayStillSignIn(team) ? `Sign in to ${PRODUCT_NAME}` : 'Account and team'}
        </MenuItem>
      )}
      {offers('workspace') && team?.signedIn && (
        <MenuItem onClick={() => onSettings('workspace')}>Workspace and usage</MenuItem>
      )}
      {offers('integrations') && <MenuItem onClick={() => onSettings('integrations')}>Integrations</MenuItem>}
    </>
  )
}
