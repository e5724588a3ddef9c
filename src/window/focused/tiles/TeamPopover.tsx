/*
 * Shows a team's details in a popover anchored to its tile: what it covers, its routines, its
 * people and links to go further. It works from the tile's own props and keeps no state: `onClose`
 * asks the owner of the open state to shut it, and a pause or resume leaves through `act`.
 */
import type { RefObject } from 'react'
import { nameWithRole } from '../../../shared/agents/roleOf'
import type { Area, Routine } from '../../../shared/focused/business'
import { routineLine } from '../../../shared/focused/rhythms'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Popover } from '../../ui/overlays/Popover'
import { Line } from '../jobs/StuckStory'
import { openKnows } from '../knows/KnowsSheet'
import type { TileProps } from './TeamTile'

/**
 * `TileProps` is imported as a type only, so this module doesn't load the tile's module at run
 * time, though that one loads this.
 */
type TeamPopoverProps = TileProps & { readonly anchor: RefObject<HTMLElement | null> }

/** All about one team, under its tile. */
export const TeamPopover = (props: TeamPopoverProps) => {
  const { anchor, name, area, people, managerName, canHire, act, onClose, onAsk, onHire } = props
  // Closes the popover before `go` runs, so it isn't left standing over whatever `go` opens.
  const way = (label: string, go: () => void, disabled = false) => (
    <Button
      kind="link"
      disabled={disabled}
      onClick={() => {
        onClose()
        go()
      }}
    >
      {label}
    </Button>
  )
  return (
    <Popover
      {...{ anchor, onClose }}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a popover, which leaves the page in reach
      role="dialog"
      aria-label={`About ${name}`}
      className="popover tile-about"
    >
      {area?.covers && <p>{visibleText(area.covers)}</p>}
      {area?.routines?.map(routine => (
        <p key={routine.id} className="tile-routine">
          <span>{visibleText(routineLine(routine))}</span>
          <PauseButton {...{ area, routine, act }} />
        </p>
      ))}
      {area?.items?.length ? <Line label="Keeps track of">{area.items.join(', ')}</Line> : null}
      <Line label="Who works here">{people.map(nameWithRole).join('; ') || managerName}</Line>
      <footer>
        {area && way('What this team knows', () => openKnows({ kind: 'team', id: area.id }))}
        {onAsk && way('Ask your manager about this', onAsk)}
        {!people.length && way('Hire a lead', onHire, !canHire)}
      </footer>
    </Popover>
  )
}

type PauseButtonProps = Pick<TileProps, 'act'> & { readonly area: Area; readonly routine: Routine }

/**
 * One button does both, by sending the opposite of the current `paused`. An absent `paused` counts
 * as running, so the first press sends true.
 */
export const PauseButton = ({ area, routine: { id, paused }, act }: PauseButtonProps) => (
  <Button
    kind="link"
    className="push"
    onClick={() => act({ type: 'routine_pause', areaId: area.id, routineId: id, paused: !paused })}
  >
    {paused ? 'Resume' : 'Pause'}
  </Button>
)
