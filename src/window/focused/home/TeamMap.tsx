/*
 * Draws the business as a chart: the manager's button on top, and rows of team tiles below that
 * are laid out for the measured width. orgTeams groups the agents, teamTone rates each group, and
 * the teams that aren't free go first. mapRows gets the quiet teams as a separate list only when
 * there are many teams and the owner hasn't asked to see all. The recent schedule runs are
 * filtered and sorted once, then split among the manager and the tiles.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { HOUR } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { MANAGER } from '../../../shared/focused/firstRun'
import { Avatar } from '../../agents/Avatar'
import { orgTeams } from '../../agents/orgTeams'
import type { OfficeState } from '../../app/state/officeState'
import { useTeamFold } from '../../sidebar/useTeamFold'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import type { NeedHost } from '../needs/NeedRow'
import { officeNeeds } from '../needs/officeNeeds'
import { PersonStatus } from '../people/PersonStatus'
import { teamTone } from '../people/status'
import { mapRows } from '../tiles/mapRows'
import { ScheduleRun } from '../tiles/ScheduleRun'
import { TeamTile } from '../tiles/TeamTile'
import './TeamMap.css'

type TeamMapProps = {
  readonly projectId: string
  readonly office: OfficeState
  readonly manager: AgentInfo | undefined
  readonly now: Timestamp
  readonly host: NeedHost
  /** Both get the team's name. */
  readonly onHire: (team: string) => void
  readonly onAsk: (team: string) => void
}

/** With more teams than this, the quiet ones fold. */
const MOST_UNFOLDED = 6
/**
 * A run that is exactly this old still counts.
 */
const RECENT_MS = 12 * HOUR

/** The business as an org chart: the manager, and under it a tile for each team, those first where something goes on. */
export const TeamMap = ({ projectId, office, manager, now, host, onHire, onAsk }: TeamMapProps) => {
  const { act, onOpenAgent, onOpenDoc } = host
  const [map, width] = useWidth()
  // One key for the whole map, so opening a tile closes the one that was open. Pressing the open
  // tile clears the key.
  const [openKey, setOpenKey] = useState<string>()
  const [{ all }, changeFold] = useTeamFold(projectId)

  const tiles = orgTeams(office.agents, office.areas).map(tile => ({
    tile,
    tone: teamTone(tile.hires, office),
  }))
  // Both filters keep the order that orgTeams gave, so teams move only when they pass between
  // quiet and active.
  const active = tiles.filter(({ tone }) => tone !== 'free')
  const quiet = tiles.filter(({ tone }) => tone === 'free')
  const areMany = tiles.length > MOST_UNFOLDED
  // With eight teams, three of them active, and all unset, mapRows gets the three and the five
  // apart. With six teams 6 > 6 is false, so they go in as one list with nothing to fold, the
  // active ones still first.
  const rows = areMany && !all ? mapRows(active, quiet, width) : mapRows([...active, ...quiet], [], width)
  // The runs may be missing from the office, which counts as none. The newest goes first, and
  // runsOf keeps that order for each group of people.
  const recent = (office.rhythmRuns ?? [])
    .filter(({ at }) => now - at <= RECENT_MS)
    .toSorted((a, b) => b.at - a.at)
  const runsOf = (people: readonly AgentInfo[]) =>
    recent.filter(({ agentId }) => people.some(({ id }) => id === agentId))

  // The line that invites the owner to describe the business needs two things: no teams yet, and
  // no need of the kind 'setup' waiting.
  return (
    <section ref={map} className="team-map" aria-label="Team" data-tour="team-home">
      {manager && (
        <button type="button" className="card team-boss" onClick={() => onOpenAgent(manager.id)}>
          <span className="spoken">Open {manager.name}&apos;s chat</span>
          <Avatar agent={manager} size={40} />
          <span className="team-boss-words">
            <strong className="clip">{manager.name}</strong>
            <span className="muted small">{MANAGER.role}</span>
            <ScheduleRun runs={runsOf([manager])} office={office} />
          </span>
          <PersonStatus agent={manager} office={office} />
        </button>
      )}
      {!tiles.length && !officeNeeds(office).items.some(({ kind }) => kind === 'setup') && (
        <p className="team-map-line muted">
          Tell your manager about your business and it will set up your teams.
        </p>
      )}
      <div
        className={classes(
          'team-rows',
          rows.length > 1 && 'team-rows-trunk',
          tiles.length === 1 && 'team-rows-one',
        )}
      >
        {rows.map(({ key, compact, items, style }) => (
          <div key={key} className="team-row" style={style}>
            {items.map(({ tile, tone }) => (
              <TeamTile
                key={tile.key}
                {...{ tile, tone, compact, office, act, onOpenAgent, onOpenDoc }}
                runs={runsOf(tile.hires)}
                open={openKey === tile.key}
                onToggle={() => setOpenKey(openKey === tile.key ? undefined : tile.key)}
                onClose={() => setOpenKey(undefined)}
                canHire={manager !== undefined}
                onHire={() => onHire(tile.name)}
                onAsk={manager && (() => onAsk(tile.name))}
                managerName={manager?.name}
              />
            ))}
          </div>
        ))}
      </div>
      {areMany && (
        <p className="team-map-line muted small">
          {all
            ? `All ${tiles.length} teams shown`
            : `${active.length} of ${tiles.length} teams shown in full; the quiet ones are folded`}
          {' · '}
          <Button kind="link" onClick={() => changeFold(fold => ({ ...fold, all: !all }))}>
            {all ? 'Fold the quiet ones' : 'Show all teams'}
          </Button>
        </p>
      )}
    </section>
  )
}

/**
 * Used for the first render, and whenever the measured width is 0, as for an element that isn't
 * displayed. The || in measure matters here, since ?? would let the 0 through.
 */
const USUAL_WIDTH = 900

const useWidth = () => {
  const element = useRef<HTMLElement>(null)
  const [width, setWidth] = useState(USUAL_WIDTH)
  // A layout effect runs before the browser paints, so the usual width isn't seen when the real
  // one differs. It runs once per mount and can do so because TeamMap renders the section that
  // holds the ref in every case, even without teams.
  useLayoutEffect(() => {
    const measure = (): void => setWidth(element.current?.clientWidth || USUAL_WIDTH)
    const observer = new ResizeObserver(measure)
    if (element.current) observer.observe(element.current)
    // Takes the first width directly instead of waiting for the observer's first report.
    measure()
    return () => observer.disconnect()
  }, [])
  return [element, width] as const
}
