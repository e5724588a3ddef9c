/*
 * Shows what planning made of a card and turns the person's answer into an office action. A plan
 * still in progress gets a busy line. A settled plan goes to Finding, which picks words and
 * buttons by status and sends card_plan_decide. Without a plan, a proposed task on the person's
 * own card gets DraftActions instead, answered by task id. Nothing is kept in state here, so what
 * is shown follows from the card, board and tasks passed in.
 */
import type { ReactNode } from 'react'
import { useContext } from 'react'
import type { BoardCard, CardPlan } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { FieldsOf, OfficeAction } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import type { Tasks } from '../../../shared/tasks/taskStates'
import { findTask } from '../../../shared/tasks/taskStates'
import { raise } from '../../app/appEvents'
import { OfficeContext } from '../../app/officeContext'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { DraftActions } from '../DraftActions'
import { CardLine, CardTitleLink } from '../status/CardLine'
import { SectionChanges } from './DraftReview'
import './start.css'

type CardPlanLineProps = {
  readonly card: BoardCard
  readonly board: readonly BoardCard[]
  readonly tasks: Tasks
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard?: (cardId: string) => void
  /** For a card on the board: without the reasons. */
  readonly compact?: boolean
}

/** Whether a card shows its plan line, which then stands in place of Start. */
export const planShown = (card: BoardCard, tasks: Tasks): boolean =>
  card.plan !== undefined || ownDraft(card, tasks) !== undefined

/** The draft that the planner made of a card of the person's. */
const ownDraft = ({ createdBy, taskId }: BoardCard, tasks: Tasks): Task | undefined => {
  // Cards with another creator are never looked up, so a proposed task on one of them brings up no
  // plan line.
  const task = createdBy === 'me' ? findTask(tasks, taskId) : undefined
  // A task in any other status counts as no draft. Without a plan, both planShown and CardPlanLine
  // then treat the card as having nothing to show.
  return task?.status === 'proposed' ? task : undefined
}

/** What the planner makes of a card that nobody is on, and the answers to it. */
export const CardPlanLine = (props: CardPlanLineProps) => {
  const { card, tasks, act, compact = false } = props
  const { plan } = card
  // This comes before the draft lookup, so a card that is being planned shows no buttons, even if
  // it also has a proposed task.
  if (plan?.status === 'queued' || plan?.status === 'planning') return <CardLine busy>Planning…</CardLine>
  const draft = ownDraft(card, tasks)
  // From here on at least one of the two exists. If both do, the plan wins and the draft's actions
  // stay hidden.
  if (!plan && !draft) return null
  // The wrapper stops clicks from bubbling, so pressing a button in the line doesn't also trigger
  // a click handler on whatever surrounds it.
  return (
    <div
      role="presentation"
      className={classes('plan-line', compact ? 'plan-line-compact' : 'card-panel')}
      onClick={click => click.stopPropagation()}
    >
      {plan ? (
        <Finding {...props} plan={plan} />
      ) : (
        draft && (
          <DraftActions
            small
            suggest={draft.suggest}
            onChoose={choice =>
              act(
                choice === 'run'
                  ? { type: 'task_decision', taskId: draft.id, approve: true }
                  : { type: 'task_card', taskId: draft.id, column: choice },
              )
            }
            onDismiss={() => act({ type: 'task_decision', taskId: draft.id, approve: false })}
          />
        )
      )}
    </div>
  )
}

type Choice = FieldsOf<'card_plan_decide'>['choice']

const Finding = (props: CardPlanLineProps & { readonly plan: CardPlan }): ReactNode => {
  const { card, plan, board, act, onOpenCard, compact = false } = props
  // Only the open project's folder is known, and only there can someone be added.
  const isHere = useContext(OfficeContext).folder !== undefined
  // Builds one answer button. The choice goes out with the card's id, so the receiver needs no
  // label. Only a main answer stands out: primary in the full panel, soft when compact. The others
  // are secondary in both.
  const answer = (label: string, choice: Choice, isMain = false) => (
    <Button
      kind={!isMain ? 'secondary' : compact ? 'soft' : 'primary'}
      size={compact ? 'small' : undefined}
      onClick={() => act({ type: 'card_plan_decide', id: card.id, choice })}
    >
      {label}
    </Button>
  )
  // The id comes from the plan and may outlive its card. The lookup then gives undefined, and
  // CardTitleLink shows the fallback words as plain text instead of a link.
  const link = (id: string) => (
    <CardTitleLink card={cardsById(board).get(id)} gone="a card no longer on the board" onOpen={onOpenCard} />
  )
  // Some plan variants have no reason field, hence the "in" test before reading it. When compact,
  // or when the reason is missing, this is a falsy value that React renders as nothing.
  const reason = !compact && 'reason' in plan && plan.reason && (
    <p className="read muted">{visibleText(plan.reason)}</p>
  )

  switch (plan.status) {
    case 'failed':
      return (
        <>
          <CardLine tone="danger" wraps>{`Couldn't plan it: ${plan.error}`}</CardLine>
          <div className="card-buttons">{answer('Retry', 'retry', true)}</div>
        </>
      )
    case 'no-fit':
      return (
        <>
          <CardLine wraps>
            No one on the team fits this.{' '}
            {isHere && (
              <Button kind="link" onClick={() => raise('app:add-specialist')}>
                Add a specialist
              </Button>
            )}
          </CardLine>
          <div className="card-buttons">{answer('Retry', 'retry')}</div>
        </>
      )
    // Both point at another card and offer the same answers, but under different fields: a done
    // plan names it in "by", a duplicate in "of".
    case 'duplicate':
    case 'done':
      return (
        <>
          <CardLine>
            {plan.status === 'done' ? 'Already done by ' : 'Duplicate of '}
            {link(plan.status === 'done' ? plan.by : plan.of)}
          </CardLine>
          {reason}
          <div className="card-buttons">
            {answer('Delete', 'delete', true)}
            {answer('Keep anyway', 'keep')}
          </div>
        </>
      )
    case 'merge': {
      // Undefined if the target has left the board. The combined brief is then left out, as there
      // is no current text to compare the merged one with.
      const other = cardsById(board).get(plan.into)
      return (
        <>
          <CardLine>
            {'Overlaps '}
            {link(plan.into)}
            <span className="plan-line-end">: merge it in?</span>
          </CardLine>
          {reason}
          {!compact && other && (
            <section aria-label="Combined brief">
              <SectionChanges card={other} draft={plan.merged} />
            </section>
          )}
          <div className="card-buttons">
            {answer('Merge', 'merge', true)}
            {answer('Keep separate', 'keep')}
          </div>
        </>
      )
    }
    // Queued and planning plans would end here, but CardPlanLine has already returned its busy
    // line for them.
    default:
      return null
  }
}
