/** The short labels on a card. Each says nothing where there is nothing to say. */
import type { AgentInfo } from '../../../shared/agents/agents'
import { startRung } from '../../../shared/accounts/ladder'
import { CLAUDE } from '../../../shared/accounts/plans'
import type { BoardCard } from '../../../shared/board/board'
import { isPerson } from '../../../shared/board/people'
import type { Task } from '../../../shared/tasks/tasks'
import { taskWord } from '../../../shared/standing/taskWords'
import { numberInLine } from '../../../shared/tasks/taskStates'
import { Chip } from '../../ui/signs/Chip'
import { taskTone } from '../draftCard'
import { minutes } from '../sprintFormats'
import { money, spentOn } from './figures'

type OfTask = { readonly task: Task | undefined }
type OfCard = { readonly card: BoardCard }

type TaskChipProps = OfTask & {
  readonly agent?: Pick<AgentInfo, 'name' | 'status'> | undefined
  /** The card says otherwise what its running task does, or that it waits for the person's answer. */
  readonly isTold?: boolean
}

export const TaskChip = ({ task, agent, isTold = false }: TaskChipProps) => {
  switch (task?.status) {
    case 'proposed':
      return <Chip tone="warn">Draft</Chip>
    case 'queued': {
      // An unknown place counts as first, and first place isn't written out. A task third in line
      // reads "Queued · #3", one at the front just "Queued".
      const number = numberInLine(task, agent) ?? 1
      const place = number > 1 ? ` · #${number}` : ''
      return (
        <Chip tone="warn">
          {`${task.paused ? 'Paused' : 'Queued'}${place}${agent ? ` for ${agent.name}` : ''}`}
        </Chip>
      )
    }
    case 'running':
      return isTold ? null : (
        <Chip tone="info" busy>
          Working
        </Chip>
      )
    case 'failed':
      return <Chip tone={taskTone(task)}>{taskWord(task)}</Chip>
    default:
      return null
  }
}

export const ChecksChip = ({ task }: OfTask) => {
  if (!task?.checks) return null
  // While running is set, ok is not consulted, so a result left from an earlier attempt can't show
  // as passed or failed.
  const { running, ok, command, attempt } = task.checks
  return running ? (
    <Chip tone="info" busy>
      Checking
    </Chip>
  ) : (
    <Chip
      tone={ok ? 'ok' : 'danger'}
      icon={ok ? 'check' : 'close'}
      data-tip={`${command}, attempt ${attempt}`}
    >
      Checks<span className="spoken">{ok ? ' passed' : ' failed'}</span>
    </Chip>
  )
}

type ReviewChipProps = OfCard & {
  readonly merging: boolean
  /** It has passed, and still waits for a person's approval. */
  readonly waits: boolean
  /** Who has asked for changes on GitHub, in a sentence. */
  readonly asked: string | undefined
}

export const ReviewChip = ({
  card: { review, reviewCycles, column },
  merging,
  waits,
  asked,
}: ReviewChipProps) => {
  // The checks below run from most to least pressing, and the first match wins. A merge or a
  // running review hides any earlier verdict.
  if (merging || review?.verdict === 'running') {
    return (
      <Chip tone="info" busy>
        {merging ? 'Merging…' : 'Reviewing'}
      </Chip>
    )
  }
  // Comes before the pass verdict, so a card that passed its review still shows that someone wants
  // changes.
  if (asked) {
    return (
      <Chip tone="danger" data-tip={asked}>
        Changes asked for
      </Chip>
    )
  }
  // A pass shows only in the review column. While a person's approval is still due, the chip loses
  // its green tone and check mark, so it doesn't look finished.
  if (review?.verdict === 'pass' && column === 'review') {
    return (
      <Chip {...(!waits && ({ tone: 'ok', icon: 'check' } as const))} data-tip={review.notes}>
        Reviewed
      </Chip>
    )
  }
  // Only a failed verdict gets past this line, and a card in the done column no longer shows it.
  if (review?.verdict !== 'fail' || column === 'done') return null
  // A missing or zero count gives plain "Sent back", while 2 gives "Sent back ×2".
  return (
    <Chip tone="danger" data-tip={review.notes}>
      {reviewCycles ? `Sent back ×${reviewCycles}` : 'Sent back'}
    </Chip>
  )
}

/** A card may cost this many times its estimate before that stands out. */
const OVER_ESTIMATE = 1.25

export const CostChip = ({ card: { estimate, actual } }: OfCard) => {
  const [spentUsd = 0, estimatedUsd = 0] = [actual?.usd, estimate?.usd]
  // Unpriced spending keeps the chip even when both sums are zero, since work was done whose cost
  // isn't known.
  if (!spentUsd && !estimatedUsd && !actual?.unpriced) return null
  const spent = spentOn(actual)
  // Empty below half a cent, so an estimate of 0.004 is left out of both the label and the tip.
  // The spent side falls back to "$0" instead.
  const estimated = money(estimatedUsd)
  const time = actual?.minutes ? `, ${minutes(actual.minutes)}` : ''
  // The warning needs more than 1.25 times the estimate: with $2 estimated, $2.50 stays neutral
  // and $2.51 warns. Without an estimate there is no warning.
  return (
    <Chip
      plain
      className="num"
      tone={estimatedUsd && spentUsd > estimatedUsd * OVER_ESTIMATE ? 'warn' : undefined}
      data-tip={`Spent ${spent}${estimated && ` of an estimated ${estimated}`}${time}`}
    >
      {estimated ? `${spent} / ${estimated}` : spent}
    </Chip>
  )
}

export const ModelChip = ({ label }: { readonly label: string | undefined }) =>
  label && (
    <Chip plain data-tip="The model this card starts on (from its difficulty)">
      {label}
    </Chip>
  )

/** The model that a card runs on, where the app has a say in that or knows it. */
export const startModelLabel = (
  card: BoardCard,
  task: Task | undefined,
  agent: AgentInfo | undefined,
): string | undefined => {
  // An escalated task names its own model, which overrules the agent's settings and the card's
  // difficulty.
  if (task?.escalation) return task.escalation.label
  const ranOn = task?.donePlan ?? task?.plan
  // No recorded plan is fine, as the task may not have run yet. Any other plan than CLAUDE gives
  // no label.
  if (ranOn !== undefined && ranOn !== CLAUDE) return undefined
  if (!agent || agent.runtime || isPerson(card.assignee)) return undefined
  // The agent's own model goes before the one from its file, and the prefix is cut: "claude-opus"
  // becomes "opus". With neither set, the card's starting rung decides.
  return (agent.model || agent.fileModel)?.replace(/^claude-/, '') ?? startRung(card, {})?.label
}
