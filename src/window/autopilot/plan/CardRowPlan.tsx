/*
 * Draws one plan entry as a list row by joining it with its board card and its agent, both looked
 * up by id in the office state. Either lookup may find nothing, and the row then leaves out the
 * parts that need it. The tick box keeps no state of its own: a tick goes out through act, and the
 * box changes once the entry comes back changed. Only the fold of the draft diff is held here.
 * Notes from notesOn stand under the line, and the status is left out while the run awaits its
 * start.
 */
import { useState } from 'react'
import { unique } from '../../../shared/basics/lists'
import { quoted } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { PlanEntry } from '../../../shared/planning/autopilot'
import type { PlanCardState } from '../../../shared/planning/phaseView'
import { PLAN_STATE_LABEL } from '../../../shared/planning/phaseView'
import { entryReason, money, parkText, plannedTitle } from '../../../shared/planning/runWords'
import { Avatar } from '../../agents/Avatar'
import { DraftDiff } from '../../board/start/DraftReview'
import { visibleText } from '../../markdown/visibleText'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import type { DotTone } from '../../ui/signs/Dot'
import { Status } from '../../ui/signs/Dot'
import { CardName } from '../CardName'
import type { TabProps } from '../tabRules'
import './CardRowPlan.css'

/**
 * A state without an entry here gets the tone 'free' where the row reads this map, so only states
 * that should stand out need a line.
 */
const STATE_TONE: Readonly<Partial<Record<PlanCardState, DotTone>>> = {
  running: 'busy',
  done: 'ready',
  'waiting on you': 'needs',
}

type CardRowPlanProps = TabProps & {
  readonly entry: PlanEntry
  readonly state: PlanCardState
  /** It is the first of the cards at work. */
  readonly isLive: boolean
  /**
   * Even when true, a card in the board's 'done' column keeps its box locked.
   */
  readonly editable: boolean
}

/** One card of a phase: whether it runs, who does it, what it should cost, and how it stands. */
export const CardRowPlan = ({
  entry,
  state,
  isLive,
  editable,
  office,
  act,
  onOpenCard,
}: CardRowPlanProps) => {
  const [showsDraft, setShowsDraft] = useState(false)
  // An entry without selected counts as ticked. notesOn reads the raw field instead, so it
  // compares with false to mean the same thing.
  const { cardId, agentId, tag, estimateUsd, selected = true } = entry
  const card = cardsById(office.board).get(cardId)
  const title = plannedTitle(cardId, office.board)
  const agent = office.agents.find(({ id }) => id === agentId)
  return (
    <li className={classes('phase-card', isLive && 'phase-card-live')} data-state={state}>
      <Checkbox
        aria-label={`Run ${quoted(title)}`}
        checked={selected}
        disabled={!editable || card?.column === 'done'}
        onChange={ticked => act({ type: 'autopilot_select', cardId, selected: ticked })}
      />
      <CardName card={{ cardId, title }} onOpenCard={onOpenCard} />
      <span className="phase-card-middle">
        <span className="phase-card-who" data-tip={agent?.name}>
          {agent && (
            <>
              <Avatar agent={agent} size={16} />
              <span className="clip">{agent.name}</span>
            </>
          )}
        </span>
        <span className="phase-card-tags">
          {card?.draftBrief && (
            <Chip
              small
              data-tip="See how the brief was fleshed out"
              aria-expanded={showsDraft}
              onClick={() => setShowsDraft(!showsDraft)}
            >
              Fleshed out
            </Chip>
          )}
          <Chip small tone={tag === 'auto' ? undefined : 'warn'}>
            {tag === 'auto' ? 'Auto' : 'Needs you'}
          </Chip>
        </span>
      </span>
      <span className="phase-card-cost num">{estimateUsd !== undefined && `~${money(estimateUsd)}`}</span>
      {office.autopilot.status !== 'awaiting' && (
        <Status tone={STATE_TONE[state] ?? 'free'}>{PLAN_STATE_LABEL[state]}</Status>
      )}
      {notesOn(entry, card).map(note => (
        <p key={note} className="phase-card-note">
          {visibleText(note)}
        </p>
      ))}
      {showsDraft && card?.draftBrief && (
        <div className="phase-card-draft">
          <DraftDiff card={card} draft={card.draftBrief} />
        </div>
      )}
    </li>
  )
}

/** Why a card waits or won't run. One that the person unticked needs no word on that, and a tag says whose it is. */
const notesOn = (entry: PlanEntry, card: BoardCard | undefined): readonly string[] => {
  // Excluded takes precedence: an entry with both texts shows no skipped note. With tag
  // 'needs-you', excluded 'x' and selected false, only the entry's reason is left; with selected
  // missing, 'x' follows it. The flatMap drops false, undefined and empty notes, and unique
  // matters because the row uses each note's text as its React key.
  const { tag, excluded, skipped, selected } = entry
  return unique(
    [
      tag === 'needs-you' && entryReason(entry),
      excluded ? selected !== false && excluded : skipped,
      card?.needsInput && parkText(card.needsInput),
    ].flatMap(note => note || []),
  )
}
