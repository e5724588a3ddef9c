/*
 * Draws the button that stands for the person and, while it is open, the menu behind it. The view
 * picks what stands beside the avatar: the simple view gets a calm plan line, the other one the
 * plan with the project's spend, and the compact form drops both. The open state lives here and
 * drives the menu, the button's aria state and a mark on the page's root element. The props go on
 * whole to the menu's items, together with the name, the plan and the unlimited flag worked out
 * here.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import { connectionLabel, isConnected } from '../../shared/accounts/connection'
import { dotted } from '../../shared/basics/words'
import type { TeamState } from '../../shared/server/teamServer'
import type { AppBuild } from '../app/state/officeState'
import { useView } from '../app/view'
import { useCalmPlan } from '../settings/useCalmPlan'
import { classes } from '../ui/classes'
import { Dot } from '../ui/signs/Dot'
import { Menu } from '../ui/overlays/Menu'
import { nameOf } from './person'
import { PersonAvatar } from './PersonAvatar'
import { ProfileItems } from './ProfileItems'
import { useUnlimitedUsage } from './useUnlimitedUsage'
import './ProfileMenu.css'

export type ProfileMenuProps = {
  /** Nothing until they are known. */
  readonly team: TeamState | undefined
  /**
   * While this is undefined, the simple view counts as connected, so no false alarm shows at the
   * start.
   */
  readonly connection: ConnectionStatus | undefined
  /**
   * Its dev flag decides whether the unlimited setting is asked for at all; undefined counts as no
   * dev build.
   */
  readonly build: AppBuild | undefined
  /** The person's name as a project has it; "me" while it has none. */
  readonly me: string | undefined
  /** What the open project's agents have spent, in words. */
  readonly projectSpend?: string
  readonly onSettings: (section?: string) => void
  readonly onConnection: () => void
  readonly onProjectSettings?: (() => void) | undefined
  /** The avatar alone. */
  readonly compact?: boolean
}

/** The person, how the app is connected, and a menu of what is theirs rather than a project's. */
export const ProfileMenu = (props: ProfileMenuProps) => {
  const { team, connection, build, me, projectSpend, compact = false } = props
  const view = useView()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // Asked for here and not in the menu, because the ∞ beside the plan needs it while the menu is
  // closed, too.
  const { unlimited, setUnlimited, refreshUnlimited } = useUnlimitedUsage(Boolean(build?.dev))
  // Opening and closing both go through here, so the flag is asked for again each time and the ∞
  // keeps up with a change made elsewhere.
  const turn = (next: boolean): void => {
    setOpen(next)
    refreshUnlimited()
  }
  useMarkOnPage(open)
  const name = nameOf(team, me)
  const plan = connection ? connectionLabel(connection) : ''
  // The compact button shows nothing but the avatar, so its tip has to carry the name, the plan
  // and the version.
  const tip = compact ? dotted(name, plan, build?.version) : undefined
  return (
    <div className={classes('profile', compact && 'profile-compact')}>
      <button
        ref={button}
        type="button"
        className="profile-button"
        data-tour="profile"
        data-tip={tip}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => turn(!open)}
      >
        <PersonAvatar name={name} withStatus={view === 'developer'} />
        {compact ? (
          <span className="spoken">{name}</span>
        ) : (
          <span className="profile-words">
            <span className="clip">{name}</span>
            {view === 'simple' ? (
              <CalmPlan connected={!connection || isConnected(connection)} />
            ) : (
              <PlanAndSpend {...{ plan, projectSpend, unlimited }} />
            )}
          </span>
        )}
        {!compact && view === 'developer' && build && (
          <span className="profile-version num" data-tip={`Version ${build.version}`}>
            {build.version}
          </span>
        )}
      </button>
      {open && (
        <Menu
          anchor={button}
          side="top"
          className="profile-menu"
          aria-label={name}
          onClose={() => turn(false)}
        >
          <ProfileItems {...props} {...{ name, plan, unlimited, setUnlimited }} />
        </Menu>
      )}
    </div>
  )
}

/** Other things in the same corner of the window make room while the menu is open. */
const useMarkOnPage = (open: boolean): void =>
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the menu and the room made for it appear
    // in the same frame.
    document.documentElement.toggleAttribute('data-profile-menu', open)
    // Needed for an unmount with the menu open; the mark sits outside this component's own
    // elements and would stay behind.
    return () => document.documentElement.removeAttribute('data-profile-menu')
  }, [open])

/**
 * From the tone of the calm plan to the tone of the dot; an account that is low shows the "needs"
 * dot.
 */
const PLAN_DOTS = { ok: 'ready', low: 'needs', out: 'error' } as const

/**
 * A component of its own, so that its hook runs only where this line is drawn. The tip has one row
 * per line and falls back to the text when there are no rows, as joining an empty list gives an
 * empty string.
 */
const CalmPlan = ({ connected }: { readonly connected: boolean }) => {
  const { text, tone, rows } = useCalmPlan(connected)
  return (
    <span className="profile-plan" data-tip={rows.join('\n') || text}>
      <Dot tone={PLAN_DOTS[tone]} />
      <span className="clip">{text}</span>
    </span>
  )
}

type PlanAndSpendProps = Pick<ProfileMenuProps, 'projectSpend'> & {
  readonly plan: string
  readonly unlimited: boolean
}

const PlanAndSpend = ({ plan, projectSpend, unlimited }: PlanAndSpendProps) => (
  <span className="profile-plan num">
    <span className="clip">{dotted(plan, projectSpend)}</span>
    {unlimited && <span data-tip="Unlimited usage: no spend cap stops work (dev build)">∞</span>}
  </span>
)
