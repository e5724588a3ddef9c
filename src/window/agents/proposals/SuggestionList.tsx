/*
 * Lets the person tick members and choose permissions for each, then sends it all as one decision.
 * `usePicks` holds the choices, the rows change them by position, and `decide` collects them into
 * positions and modes for `act`. The choices live in a map outside the component, so they survive
 * when the list is mounted again. After an approval that doesn't start the sprint, the list waits
 * for the sprint's id and then opens the board.
 */
import type { KeyboardEvent, ReactNode } from 'react'
import { useEffect, useState } from 'react'
import type { Proposal, ProposedHire } from '../../../shared/agents/proposals'
import { plural } from '../../../shared/basics/words'
import { useShows, useTerm } from '../../app/view'
import { openBoard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { HoverCard } from '../../sidebar/HoverCard'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { classes } from '../../ui/classes'
import { Skeleton } from '../../ui/signs/Loading'
import { type ModeChoice, ModeSelect } from './ModeSelect'
import type { OnProposal } from './ProposalFrame'
import './proposals.css'
import './SuggestionList.css'

/** One whom the lead is still writing about has only a name and a role. */
type Member = Pick<ProposedHire, 'name' | 'role'> & Partial<ProposedHire>

type SuggestionListProps = Pick<OnProposal, 'act'> & {
  readonly members: readonly Member[]
  /**
   * Undefined while the lead is still writing; the members then come from its draft.
   */
  readonly proposal: Proposal | undefined
  readonly loading?: boolean
  readonly animated?: boolean
  /** What else the answers decide on. It stands before them. */
  readonly children?: ReactNode
}

/** The checklist from which the person picks who joins the team. */
export const SuggestionList = ({
  members,
  proposal,
  act,
  loading = false,
  animated = true,
  children,
}: SuggestionListProps) => {
  // Also false without a proposal, so a list that is loading has locked checkboxes and no answers.
  const pending = proposal?.status === 'proposed'
  // The hook comes first in the expression: behind `pending` it would be skipped on some renders,
  // which React doesn't allow.
  const offersModes = useShows('permissionModes') && pending
  const [pickOf, change] = usePicks(proposal?.id, members)
  const delays = useEntrances(members.length)
  // Positions rather than names, because the decision refers to members by their place in the
  // proposal.
  const everyone = [...members.keys()]
  const selected = everyone.filter(at => pickOf(at).checked)
  // The set keeps each mode once. Two members on the default leave `otherModes` empty; one on the
  // default and one on another mode leave one entry there, and the row for everyone shows "mixed".
  const [firstMode = '', ...otherModes] = new Set(everyone.map(at => pickOf(at).mode))
  // After an approval the recorded `picked` counts, not the ticks: with [0, 2] of three members,
  // position 1 is marked as left out. Without that record nobody is marked.
  const isOmitted = (at: number): boolean =>
    proposal?.status === 'approved' ? proposal.picked?.includes(at) === false : !pickOf(at).checked

  // Its sprint is there a moment after the answer.
  const [toBoard, setToBoard] = useState(false)
  // Stays undefined until the person has asked for the board in this list, so an approved card
  // that is merely drawn again doesn't open it.
  const sprintId = toBoard ? proposal?.sprintId : undefined
  useEffect(() => {
    if (sprintId) openBoard({ sprintId })
  }, [sprintId])

  // Just an approval that has a plan and doesn't start it leads to the board; every other answer
  // clears the wish.
  const decide = (proposalId: string, approve: boolean, start = false): void => {
    setToBoard(approve && !start && proposal?.plan !== undefined)
    // The empty mode means the project's default and is left out, so the result holds explicit
    // choices alone. Members without a tick can be in it too; `selected` says who joins.
    const modes = everyone.flatMap(at => {
      const { mode } = pickOf(at)
      return offersModes && mode ? [[at, mode] as const] : []
    })
    // A decline carries neither `selected` nor `modes`, since spreading `false` adds nothing.
    act({
      type: 'proposal_decision',
      proposalId,
      approve,
      start,
      ...(approve && { selected, modes: Object.fromEntries(modes) }),
    })
  }

  return (
    <>
      <div className="suggestions">
        {offersModes && members.length > 1 && (
          <div className="suggestion suggestion-everyone">
            <span className="muted small">Permissions for everyone</span>
            <ModeSelect
              who="everyone"
              value={otherModes.length ? 'mixed' : firstMode}
              onChange={mode => change(everyone, { mode })}
            />
          </div>
        )}
        <ul>
          {members.map((member, at) => (
            <li
              key={at}
              className={classes(animated && 'suggestion-arrives')}
              style={{ animationDelay: `${delays[at] ?? 0}ms` }}
            >
              <HoverCard side="right" card={cardOf(member)}>
                <div className={classes('suggestion', isOmitted(at) && 'suggestion-out')}>
                  {pending || loading ? (
                    <Checkbox
                      checked={pickOf(at).checked}
                      disabled={!pending}
                      onChange={checked => change([at], { checked })}
                      onKeyDown={stepByArrows}
                    >
                      <Who member={member} />
                    </Checkbox>
                  ) : (
                    <Who member={member} />
                  )}
                  {offersModes && (
                    <ModeSelect
                      who={member.name || 'this specialist'}
                      value={pickOf(at).mode}
                      onChange={mode => change([at], { mode })}
                    />
                  )}
                </div>
              </HoverCard>
            </li>
          ))}
        </ul>
        {loading && !members.length && (
          <div className="suggestion-placeholders">
            <Skeleton />
            <Skeleton width="60%" />
          </div>
        )}
      </div>
      {children}
      {proposal && (pending || proposal.status === 'superseded') && (
        <Answers
          proposal={proposal}
          count={selected.length}
          onDecide={(approve, start) => decide(proposal.id, approve, start)}
        />
      )}
    </>
  )
}

/**
 * Shared by both forms of a row: inside the checkbox while there is something to pick, and plain
 * afterwards.
 */
const Who = ({ member: { name, role } }: { readonly member: Member }) => (
  <span className="suggestion-who">
    <span className="clip proposal-name">{visibleText(name)}</span>
    <span className="clip muted small">{visibleText(role)}</span>
  </span>
)

/**
 * Returns a function, because `HoverCard` is handed a way to build the card rather than the built
 * card.
 */
const cardOf = (member: Member) => (): ReactNode => <RecCard member={member} />

const RecCard = ({ member: { name, role, why, instructions } }: { readonly member: Member }) => {
  // The reason goes before the instructions. An empty text counts as missing, and with neither the
  // sentence about the lead stands in.
  const details = why || instructions
  return (
    <div className="suggestion-details">
      <p className="proposal-name">{visibleText(name)}</p>
      <p className="muted">{visibleText(role)}</p>
      <p className={classes('suggestion-why', !details && 'muted')}>
        {details ? visibleText(details) : 'Details arrive when the lead finishes.'}
      </p>
    </div>
  )
}

type AnswersProps = {
  readonly proposal: Proposal
  /** How many are checked. */
  readonly count: number
  /**
   * Leaving out `start` means false, the default in `decide`.
   */
  readonly onDecide: (approve: boolean, start?: boolean) => void
}

/**
 * With a plan the answer makes sense even when nobody is ticked: a count of 0 gives "Start the
 * sprint", where the view says sprint. Without a plan there is nobody to add, so the button is
 * disabled. The fieldset locks all the buttons at once on a superseded proposal.
 */
const Answers = ({ proposal: { plan, status }, count, onDecide }: AnswersProps) => {
  const sprint = useTerm()('sprint').toLowerCase()
  const add = `Add ${plural(count, 'specialist')}`
  return (
    <fieldset className="proposal-answers worded" disabled={status !== 'proposed'}>
      {plan ? (
        <>
          <Button kind="primary" onClick={() => onDecide(true, true)}>
            {count ? `${add} and start the ${sprint}` : `Start the ${sprint}`}
          </Button>
          <Button onClick={() => onDecide(true)}>Review it on the board first</Button>
        </>
      ) : (
        <Button kind="primary" disabled={!count} onClick={() => onDecide(true)}>
          {add}
        </Button>
      )}
      <Button kind="quiet" onClick={() => onDecide(false)}>
        Dismiss
      </Button>
    </fieldset>
  )
}

/**
 * Moves the focus to the checkbox of the row above or below. It relies on each member being one
 * `li` among siblings, with the checkbox as its first input. At either end there is no sibling and
 * the focus stays.
 */
const stepByArrows = (press: KeyboardEvent<HTMLInputElement>): void => {
  if (press.key !== 'ArrowDown' && press.key !== 'ArrowUp') return
  // Keeps the arrow keys from scrolling as well. Other keys have returned by now, so Space still
  // ticks and Tab still moves on.
  press.preventDefault()
  const row = press.currentTarget.closest('li')
  const next = press.key === 'ArrowDown' ? row?.nextElementSibling : row?.previousElementSibling
  next?.querySelector('input')?.focus()
}

type MemberPick = { readonly checked: boolean; readonly mode: ModeChoice }

/**
 * Holds for a member whom the person hasn't touched. Changes are laid over it, so choosing just a
 * mode leaves the tick on.
 */
const AS_PROPOSED: MemberPick = { checked: true, mode: '' }

/**
 * `change` takes several positions at once, which the row for everyone uses, and alters just the
 * fields given.
 */
type Picks = readonly [
  pickOf: (at: number) => MemberPick,
  change: (members: readonly number[], to: Partial<MemberPick>) => void,
]

/** Outlasts the list: the chat draws a card anew when its turn ends, which may be while the person picks. */
const picksMade = new Map<string, MemberPick>()

/** What the person chose for each member of a proposal. It stays theirs when one before them has joined and is gone. */
const usePicks = (proposalId: string | undefined, members: readonly Member[]): Picks => {
  // A copy, because the shared map is changed in place and React redraws only for a new object. As
  // a function, the initial value is made on mounting and not on each render.
  const [picks, setPicks] = useState<ReadonlyMap<string, MemberPick>>(() => new Map(picksMade))
  const names = members.map(({ name, role }) => JSON.stringify([name, role]))
  // Built from the proposal, the name and role, and the number of equal members before this one:
  // two identical ones get 0 and 1. A key by position would pass a choice on to the next member
  // once an earlier one is gone.
  const keyOf = (at: number): string => {
    const namesakes = names.slice(0, at).filter(name => name === names[at]).length
    return `${proposalId} ${names[at]} ${namesakes}`
  }
  return [
    at => picks.get(keyOf(at)) ?? AS_PROPOSED,
    (changed, to) => {
      // Starts from the shared map and not from `picks`, so a second change before the next render
      // keeps the first.
      for (const key of changed.map(keyOf))
        picksMade.set(key, { ...AS_PROPOSED, ...picksMade.get(key), ...to })
      // The shared map must be up to date by now, since this copy is what the next render reads.
      setPicks(new Map(picksMade))
    },
  ]
}

const STAGGER_MS = 90

/** How long each row waits before it comes in, in milliseconds: rows that arrive together come one after another. */
const useEntrances = (rows: number): readonly number[] => {
  const [delays, setDelays] = useState<readonly number[]>([])
  // Fewer rows than before keep the longer list, whose surplus is simply not read.
  if (rows <= delays.length) return delays
  // Rows already there keep their delay and the new ones count from zero: going from 2 rows to 5
  // appends 0, 90 and 180.
  const longer = [...delays, ...Array.from({ length: rows - delays.length }, (_, at) => at * STAGGER_MS)]
  // React allows a component to set its own state while it renders, and then renders it again. The
  // test of the length above ends this, as the next pass has enough delays.
  setDelays(longer)
  return longer
}
