/*
 * Draws the row of chips at a card's foot and, at its end, who has the card. CardFacts gathers the
 * card's agent, sprint, worktree and people from the office first, and each chip then decides by
 * itself whether it has something to say. The task, the wait and the number of waiters come from
 * the caller, so the chips match the lines drawn above them. Fact is the plain form that most of
 * these share; the blocked one is a Chip of its own, as it can carry a tone.
 */
import type { ComponentProps } from 'react'
import { PRODUCT_ID } from '../../../shared/app/brand'
import type { BoardCard, CardWait } from '../../../shared/board/board'
import { cardsById, cardsOf } from '../../../shared/board/cardIndex'
import { isPerson, personName } from '../../../shared/board/people'
import { isBlocked } from '../../../shared/board/waitStatus'
import { changesAskedOnGitHub, isLanding, waitsOnGitHub } from '../../../shared/landing/outcome'
import { isHeldBack } from '../../../shared/planning/run/runRules'
import { runsAfter } from '../../../shared/planning/runWords'
import { awaitsMe } from '../../../shared/standing/cardNeeds'
import { canStart } from '../../../shared/tasks/startable'
import type { Task } from '../../../shared/tasks/tasks'
import { asksPerson } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { DevOnly, useTerm } from '../../app/view'
import { Chip } from '../../ui/signs/Chip'
import { AssigneeBadge, PersonChip } from '../AssigneeBadge'
import { cardAgent, cardOwner, isElsewhere, teammatesHire } from '../cardPeople'
import { ChecksChip, CostChip, ModelChip, ReviewChip, startModelLabel, TaskChip } from '../status/chips'

type CardFactsProps = {
  readonly card: BoardCard
  readonly task: Task | undefined
  /**
   * Used only to tell whether the card is blocked; the wait's own words stand in a line further
   * up.
   */
  readonly wait: CardWait | undefined
  readonly waiters: number
  /** The card says above what its agent is doing. */
  readonly tellsStep: boolean
  readonly office: OfficeState
}

/** The row of chips at a card's foot, and who has it. */
export const CardFacts = ({ card, task, wait, waiters, tellsStep, office }: CardFactsProps) => {
  const sprintWord = useTerm()('sprint')
  const { board, agents, sprints, autopilot, worktrees } = office
  const known = tasksById(office.tasks)
  const { column, runsWith = [], pulledForward, sprintId, reviewer, noteIds } = card
  // The agent that has the task goes before the one named on the card, as the two can differ; the
  // card's assignee counts only while there is no task.
  const agent = agents.find(({ id }) => id === (task?.agentId ?? card.assignee))
  const next = runsAfter(autopilot, card, board, known)
  // Undefined when the sprint isn't in the list. The sprint's chip depends on the card's id for it
  // alone, so it still shows then, without a tip.
  const sprint = sprints.find(({ id }) => id === sprintId)
  const goal = sprint?.goal
  // Kept by card id, not by task id. A card without an entry shows no branch.
  const worktree = worktrees[card.id]
  // The person's own cards are the usual case, so an owner “me” gets no badge. A card with that
  // owner and no agent shows nobody at all.
  const owner = cardOwner(card)
  // Goes through the agents here, so an id that isn't among them yields undefined rather than a
  // badge for a stranger. A person in the agent's place yields undefined too, and appears once, as
  // the owner, if the card names no other.
  const worker = agents.find(({ id }) => id === cardAgent(card))?.id
  // Fills the gap that worker leaves when the agent belongs to a teammate; it is a name to show,
  // not an id.
  const theirs = teammatesHire(card, office)
  return (
    <div className="card-facts">
      <TaskChip task={task} agent={agent} isTold={tellsStep || asksPerson(task, agents)} />
      {task?.status === 'queued' && task.waitsFor && <Fact tip={task.waitsFor}>{task.waitsFor}</Fact>}
      {isElsewhere(card, office) && (
        <Fact tip="Its agent is on another computer of the team's, or of your own">On another computer</Fact>
      )}
      <ChecksChip task={task} />
      <ReviewChip
        card={card}
        merging={isLanding(card, worktrees) && !waitsOnGitHub(card, worktrees)}
        asked={changesAskedOnGitHub(card, worktrees)}
        waits={awaitsMe(card, standingsOf(office))}
      />
      {next && <Fact tip="Autopilot starts it by itself">{next}</Fact>}
      {isHeldBack(card, autopilot) && sprint?.status === 'active' && (
        <Fact tip="You stopped Autopilot before it began, so nothing starts it by itself">
          Waits for your Start
        </Fact>
      )}
      {runsWith.length > 0 && (
        <Fact
          tip={`Runs in one task with ${runsWith.map(id => `“${cardsById(board).get(id)?.title ?? id}”`).join(', ')}`}
        >
          {`Runs with ${runsWith.length} more`}
        </Fact>
      )}
      {column === 'done' && card.doneNote && <Fact>{card.doneNote}</Fact>}
      {column === 'todo' && card.overlapWait && <Fact tip={card.overlapWait}>{card.overlapWait}</Fact>}
      {pulledForward && (
        <Fact
          tip={`Its agent had nothing else to start, so it began early, from ${origin(pulledForward.fromSprint, office)}`}
        >
          Pulled forward
        </Fact>
      )}
      {sprintId && <Fact tip={goal && `In the ${sprintWord.toLowerCase()} “${goal}”`}>{sprintWord}</Fact>}
      {waiters > 0 && (
        <Fact tip="Cards that pick up by themselves once this one is done">{`${waiters} waiting on this`}</Fact>
      )}
      {/* A card that could start otherwise says in its button's place what it waits for. */}
      {(card.blocked || (isBlocked(card, wait, board) && !canStart(card, known))) && (
        <Chip
          // One that only waits its turn hasn't failed.
          tone={card.blocked ? 'danger' : undefined}
          icon="blocked"
          data-tip={card.blocked || `Blocked by ${blockerTitles(card, board)}`}
        >
          Blocked
        </Chip>
      )}
      {worktree && (
        <Fact icon="branch" tip={`${worktree.branch} → ${worktree.base}`}>
          {worktree.branch.replace(OWN_BRANCH, '')}
        </Fact>
      )}
      {card.prUrl && <Fact>PR</Fact>}
      <CostChip card={card} />
      <DevOnly feature="models">
        <ModelChip label={startModelLabel(card, task, agent)} />
      </DevOnly>
      {isPerson(card.assignee) && column !== 'done' && <Fact tip="People move their own cards">Person</Fact>}
      {reviewer && column !== 'done' && (
        <Fact icon="eye" tip="Reviews it">
          {isPerson(reviewer) ? personName(reviewer) : 'Reviewer agent'}
        </Fact>
      )}
      {noteIds.length > 0 && <Fact icon="note">{noteIds.length}</Fact>}
      {(worker || theirs || (owner && owner !== 'me')) && (
        <span className="card-who">
          {theirs && <PersonChip name={theirs} tip={`${theirs}, whom a teammate hired`} />}
          <AssigneeBadge assignee={worker} agents={agents} />
          {owner !== 'me' && <AssigneeBadge assignee={owner} agents={agents} />}
        </span>
      )}
    </div>
  )
}

/** A plain fact is only words; a ground is kept for what has a meaning. */
const Fact = ({
  tip,
  ...rest
}: Pick<ComponentProps<typeof Chip>, 'icon' | 'children'> & { readonly tip?: string }) => (
  <Chip plain data-tip={tip} {...rest} />
)

/**
 * Anchored at the start, so only a leading product id and its slash are cut: that prefix followed
 * by “fix-login” shows as “fix-login”, while a branch with the same words further in stays whole.
 * The tip keeps the full name.
 */
const OWN_BRANCH = new RegExp(`^${PRODUCT_ID}/`)

/**
 * Names where a card was pulled forward from, for use in the middle of a sentence.
 */
const origin = (sprintId: string | undefined, { sprints, autopilot }: OfficeState): string => {
  // No sprint means that the card came from the plain column.
  if (!sprintId) return 'To do'
  // Autopilot's sprints are searched as well, after the office's own, so with the same id in both
  // the office's goal is shown.
  const from = [...sprints, ...(autopilot.sprints ?? [])].find(({ id }) => id === sprintId)
  // A sprint found in neither list still needs words that fit the sentence.
  return from ? `“${from.goal}”` : 'the next sprint'
}

/**
 * Gives the tip its list, such as “Login, Search”. It is read only when the card has no blocking
 * reason written on it, as that reason goes first.
 */
const blockerTitles = ({ blockedBy }: BoardCard, board: readonly BoardCard[]): string =>
  cardsOf(blockedBy, board)
    .map(({ title }) => title)
    .join(', ')
