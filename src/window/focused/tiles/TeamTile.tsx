/*
 * Draws one team as a card, either folded into one line or in full. `TeamTile` boils the office
 * down to what the card shows: people with their looks, late work, the day and callbacks. The
 * memoized `Tile` compares these by `sameValue` and skips the drawing if they are equal, which is
 * why `office` itself is not passed on. `Tile` then picks `Folded` or `Full`, and adds
 * `TeamPopover` while `open` is set. The open state belongs to the parent, which the tile reaches
 * through `onToggle` and `onClose`.
 */
import type { MouseEvent } from 'react'
import { memo, useRef } from 'react'
import { nameWithRole, roleOf } from '../../../shared/agents/roleOf'
import { today } from '../../../shared/basics/localDay'
import { sameValue } from '../../../shared/basics/sameValue'
import { dotted, plural } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Area, RhythmRun, Routine } from '../../../shared/focused/business'
import type { DoneItem } from '../../../shared/focused/jobs/lately'
import { doneLatelyBy } from '../../../shared/focused/jobs/lately'
import { rhythmText, routineLine } from '../../../shared/focused/rhythms'
import type { Portrayed } from '../../agents/Avatar'
import { Avatar } from '../../agents/Avatar'
import type { OrgTeam } from '../../agents/orgTeams'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { Dot } from '../../ui/signs/Dot'
import { StatusWords } from '../people/PersonStatus'
import type { StatusLook, StatusTone } from '../people/status'
import { statusLook } from '../people/status'
import { DocGlyph } from './DocGlyph'
import { ScheduleRun } from './ScheduleRun'
import { PauseButton, TeamPopover } from './TeamPopover'
import './TeamTile.css'

type Open = (id: string) => void

type TeamTileProps = {
  readonly tile: OrgTeam
  readonly tone: StatusTone
  /** Folded into one line. */
  readonly compact: boolean
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** What its hires started on schedule in the last hours, newest first. */
  readonly runs: readonly RhythmRun[]
  /** Whether its popover shows. */
  readonly open: boolean
  readonly onToggle: () => void
  readonly onClose: () => void
  readonly canHire: boolean
  readonly onHire: () => void
  /** Both are absent without a manager. */
  readonly onAsk: (() => void) | undefined
  readonly managerName: string | undefined
  readonly onOpenAgent: Open
  readonly onOpenDoc: Open | undefined
}

/**
 * Five people give three rows and a "+2 more" link, which toggles the popover where all are named.
 */
const MAX_ON_TILE = 3
const MOST_LATELY = 2

/** One team on the home's map. It redraws only when what it shows has changed. */
export const TeamTile = ({ tile, office, managerName = 'Your manager', ...props }: TeamTileProps) => {
  const { name, area, leadId, hires } = tile
  // Made even when `onAsk` is absent, since a hook can't be called conditionally. Whether `Tile`
  // gets it is decided below, so the popover still leaves out its link without a manager.
  const ask = useStable(() => props.onAsk?.())
  // `props` is spread first so that the stable callbacks after it replace the raw ones. `act`,
  // `onOpenAgent` and `onOpenDoc` go through as they came.
  return (
    <Tile
      {...props}
      {...{ name, area, leadId, managerName }}
      people={hires.map(hire => {
        // Copies only the fields that the tile draws, so a change elsewhere in the hire's record
        // doesn't make it redraw.
        const { id, role, icon } = hire
        return { id, name: hire.name, role, icon, look: statusLook(hire, office) }
      })}
      lately={props.compact ? [] : doneLatelyBy(office, hires, MOST_LATELY)}
      day={today()}
      onToggle={useStable(props.onToggle)}
      onClose={useStable(props.onClose)}
      onHire={useStable(props.onHire)}
      onAsk={props.onAsk && ask}
    />
  )
}

/**
 * The look is worked out beforehand, so nothing below `TeamTile` needs the office state to show
 * how someone stands.
 */
type Person = Portrayed & { readonly id: string; readonly role: string; readonly look: StatusLook }

export type TileProps = Omit<TeamTileProps, 'tile' | 'office'> &
  Pick<OrgTeam, 'name' | 'area' | 'leadId'> & {
    /**
     * Narrows the optional name to a plain string, as `TeamTile` has filled in its default by now.
     */
    readonly managerName: string
    /** The lead first. */
    readonly people: readonly Person[]
    readonly lately: readonly DoneItem[]
    /** At midnight, what started today has started yesterday. */
    readonly day: string
  }

/**
 * React's default comparison is shallow and would find a change every time, because `people` is a
 * new array on each render of `TeamTile`.
 */
const Tile = memo((props: TileProps) => {
  const { name, compact, open, onToggle } = props
  // Points at the whole card, so the popover hangs from the tile and not from the name that was
  // pressed.
  const anchor = useRef<HTMLElement>(null)
  /** A double click is one press here too, though this is no button. */
  const toggleBeside = ({ target, detail: clicks }: MouseEvent): void => {
    // The second click of a double click has a count of 2 and is ignored, or the popover would
    // open and shut again. Clicks within a button are left to that button: the name already
    // toggles, and its click bubbles up to here.
    if (clicks < 2 && target instanceof Element && !target.closest('button')) onToggle()
  }
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- for the keyboard, its name does the same
    <article
      ref={anchor}
      className={classes('card tile', compact && 'tile-folded')}
      aria-label={name}
      tabIndex={-1}
      onClick={toggleBeside}
    >
      <button
        type="button"
        className="tile-name clip"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={onToggle}
      >
        {visibleText(name)}
      </button>
      {compact ? <Folded {...props} /> : <Full {...props} />}
      {open && <TeamPopover {...props} anchor={anchor} />}
    </article>
  )
}, sameValue)

/**
 * Spoken words and tooltip differ only for `free`. The `Record` type makes the compiler ask for an
 * entry if a tone is added.
 */
const TONE_WORDS: Readonly<Record<StatusTone, readonly [spoken: string, tip: string]>> = {
  needs: ['Needs you', 'Needs you'],
  busy: ['Working', 'Working'],
  free: ['Quiet', 'Nothing going on'],
}

/**
 * Relies on `people` having the lead first: four people show the lead's name and "+3". The dot
 * stands for the whole team, as no single person's status is drawn here.
 */
const Folded = ({ people: [lead, ...others], tone, managerName, onOpenAgent }: TileProps) => (
  <>
    {lead ? (
      <button
        type="button"
        className="tile-lead"
        data-tip={nameWithRole(lead)}
        onClick={() => onOpenAgent(lead.id)}
      >
        <span className="spoken">Open {lead.name}'s chat</span>
        <Avatar agent={lead} size={20} />
        <span className="clip">{lead.name}</span>
        {others.length > 0 && <span>+{others.length}</span>}
      </button>
    ) : (
      <span className="muted small clip">{managerName} is covering</span>
    )}
    <span className="push" data-tip={TONE_WORDS[tone][1]}>
      <span className="spoken">{TONE_WORDS[tone][0]}</span>
      <Dot tone={tone} />
    </span>
  </>
)

/**
 * Marks the lead by `leadId`, where `Folded` goes by position.
 */
const Full = (props: TileProps) => {
  const { area, people, leadId, lately, runs, act, onToggle, onOpenAgent, onOpenDoc } = props
  // Empty for up to three people, as a slice past the end gives no items, and then the link is
  // left out.
  const unlisted = people.slice(MAX_ON_TILE)
  // The footer shows if there are runs or routines, and the part without content draws nothing by
  // itself. `ScheduleRun` gets only this team's people, so a run by someone outside it reads "a
  // hire".
  return (
    <>
      {people.slice(0, MAX_ON_TILE).map(person => (
        <Hire key={person.id} person={person} leads={person.id === leadId} onOpen={onOpenAgent} />
      ))}
      {unlisted.length > 0 && (
        <Button kind="link" className="small" tip={unlisted.map(nameWithRole).join('\n')} onClick={onToggle}>
          +{unlisted.length} more
        </Button>
      )}
      {!people.length && <Covered {...props} />}
      {lately.length > 0 && (
        <div className="tile-part">
          {lately.map(done => (
            <Finished key={done.key} {...{ done, onOpenDoc }} />
          ))}
        </div>
      )}
      {(runs.length > 0 || Boolean(area?.routines?.length)) && (
        <footer className="tile-part muted">
          {area && <TeamRoutines {...{ area, act }} />}
          <ScheduleRun runs={runs} office={{ agents: people }} />
        </footer>
      )}
    </>
  )
}

type HireProps = { readonly person: Person; readonly leads: boolean; readonly onOpen: Open }

/**
 * The whole row is one button, so its parts are spans, which are allowed inside a button.
 */
const Hire = ({ person, leads, onOpen }: HireProps) => (
  <button type="button" className="tile-hire" onClick={() => onOpen(person.id)}>
    <span className="spoken">Open {person.name}'s chat</span>
    <Avatar agent={person} size={28} />
    <span className="tile-hire-words">
      <span className="tile-hire-name" data-tip={nameWithRole(person)}>
        <span className="clip">{person.name}</span>
        {leads && <Chip small>Team lead</Chip>}
      </span>
      {roleOf(person) && <span className="muted small clip">{visibleText(person.role)}</span>}
      <StatusWords {...person.look} />
    </span>
  </button>
)

/** A team without hires, which the manager looks after. */
const Covered = ({ area, managerName, canHire, onHire }: TileProps) => {
  // A missing area counts as one without items, which drops the "Keeps track of" line.
  const items = area?.items ?? []
  return (
    <>
      <p className="muted">{managerName} is covering</p>
      {items.length > 0 && (
        <p className="muted" data-tip={visibleText(items.join(', '))}>
          Keeps track of {plural(items.length, 'thing')}
        </p>
      )}
      <Button kind="link" disabled={!canHire} onClick={onHire}>
        Hire a lead
      </Button>
    </>
  )
}

const Finished = ({ done, onOpenDoc }: { readonly done: DoneItem } & Pick<TileProps, 'onOpenDoc'>) => {
  const { title, mark, docId, cardId } = done
  const openJob = cardId ? () => openCard(cardId) : undefined
  // The document wins over the job's card. With a `docId` but no `onOpenDoc`, the row falls back
  // to the card if there is one.
  const open = docId && onOpenDoc ? () => onOpenDoc(docId) : openJob
  // With nothing to open, the row is a plain paragraph, so the keyboard doesn't stop at a button
  // that does nothing.
  const Row = open ? 'button' : 'p'
  return (
    <Row className="tile-done" data-tip={visibleText(dotted(title, mark))} onClick={open}>
      <DocGlyph />
      <span>{visibleText(title)}</span>
      {mark && <span className="muted">{visibleText(mark)}</span>}
    </Row>
  )
}

/** One of them stands for all, and a paused one first: that one waits for the owner. */
const TeamRoutines = ({ area, act }: { readonly area: Area } & Pick<TileProps, 'act'>) => {
  const routines: readonly Routine[] = area.routines ?? []
  // Of a running, a paused and another running routine, the second is shown, with "2 more" behind
  // it and all three in the tooltip.
  const routine = routines.find(({ paused }) => paused) ?? routines[0]
  if (!routine) return null
  // The button shows only for a paused routine, so here it reads "Resume"; a running one is paused
  // from the popover.
  return (
    <p className="tile-routine">
      <span data-tip={visibleText(routines.map(each => routineLine(each)).join('\n'))}>
        {visibleText(dotted(rhythmText(routine), routines.length > 1 && `${routines.length - 1} more`))}
      </span>
      {routine.paused && <PauseButton {...{ area, routine, act }} />}
    </p>
  )
}
