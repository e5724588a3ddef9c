/*
 * Shows a job inside a chat: its title and state, what was asked, and below that what the owner
 * has to settle. The board card is looked up from the task, and the state, the review mark and the
 * need all follow from that card. Need draws a stuck story if there is one, and otherwise the
 * question with its buttons. Answers leave through the reply that useReply makes from act; the
 * other buttons lead to the job's page.
 */
import { use } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { reviewMark, uncheckedDone } from '../../../shared/board/reviewMarks'
import type { OfficeAction } from '../../../shared/channels/actions'
import { jobState } from '../../../shared/focused/jobs/jobState'
import { askedOf } from '../../../shared/focused/jobs/jobTexts'
import type { NeedButton, NeedsYouItem } from '../../../shared/focused/needs/items'
import { LOOK_FIRST } from '../../../shared/focused/needs/items'
import type { Task } from '../../../shared/tasks/tasks'
import { findTask } from '../../../shared/tasks/taskStates'
import { Avatar } from '../../agents/Avatar'
import { OfficeContext } from '../../app/officeContext'
import { emptyOffice } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { keepFocusIn } from '../../ui/overlays/lostFocus'
import { rowOfCard } from '../needs/officeNeeds'
import { cardOfRun } from './cardOfRun'
import { JobAsk } from './JobQuestion'
import { StuckStory } from './StuckStory'
import { useReply } from './useReply'
import './FocusedJobCard.css'

type Act = (action: OfficeAction) => void

type FocusedJobCardProps = {
  readonly task: Task
  readonly agent?: AgentInfo | undefined
  readonly act: Act
}

/** A job in a chat, once it is past its draft: how it stands, and what it needs of the owner. */
export const FocusedJobCard = ({ task, agent, act }: FocusedJobCardProps) => {
  const { office = emptyOffice } = use(OfficeContext)
  // There may be no card for the run. The title is then plain text, and no need is shown.
  const card = cardOfRun(task, office)
  const standings = standingsOf(office)
  // The card's own task goes first, and it may be another run than the one in this chat. The given
  // task serves when there is no card or its task isn't found.
  const { dot, word } = jobState(card, standings, findTask(standings.tasks, card?.taskId) ?? task)
  // Only a job that reads "Done" gets a mark. It is joined with a non-breaking space, so the
  // separating dot stays on the line of the word.
  const mark = word === 'Done' && reviewMark(card, office.agents)
  const need = card && rowOfCard(office, card.id)
  const asked = !need?.story && askedOf(card, task)
  const open = card ? () => openCard(card.id) : undefined
  const title = `Job: ${visibleText(task.title)}`
  return (
    <article ref={keepFocusIn} className={`card job-card job-card-${dot}`} aria-label={title} tabIndex={-1}>
      <header>
        {agent && <Avatar agent={agent} size={20} />}
        {open ? (
          <button type="button" className="job-card-title clip" onClick={open}>
            {title}
          </button>
        ) : (
          <span className="job-card-title clip">{title}</span>
        )}
        <Status tone={dot}>
          <span className="clip">{mark ? `${word}\u00A0· ${visibleText(mark)}` : word}</span>
        </Status>
        {uncheckedDone(card, tasksById(office.tasks)) && (
          <Button kind="link" className="small" onClick={() => act({ type: 'card_check', id: card.id })}>
            Have it checked
          </Button>
        )}
      </header>
      {asked && <p className="muted clip">Asked: {visibleText(asked)}</p>}
      {need && <Need worker={agent?.name} {...{ need, act, open }} />}
    </article>
  )
}

type NeedProps = {
  readonly need: NeedsYouItem
  readonly worker: string | undefined
  readonly act: Act
  readonly open: (() => void) | undefined
}

const Need = ({ need, worker, act, open }: NeedProps) => {
  // The key holds the cause as well as the id, so the same need with another cause gets another
  // key.
  const reply = useReply(`${need.id} ${need.cause}`, act)
  const { story, question, kind, title, buttons, suggest, impartial } = need
  // This return must stay below useReply, since a need can gain or lose its story between renders
  // and the hook has to run each time.
  if (story) return <StuckStory {...{ story, reply }} />
  /** The job's page, with the box for the owner's own words open there. */
  const write =
    open &&
    (() => {
      reply.setWriting(true)
      open()
    })
  // Gives what a button does, or undefined if it can do nothing here. A button with an action
  // sends it; one with only sendBack opens the box for the owner's words; one with neither opens
  // the job, but not when there is a question. Without a card, only the buttons with an action
  // work.
  const pressOf = ({ action, sendBack }: NeedButton): (() => void) | undefined => {
    if (!action && sendBack) return write
    if (!action) return question === undefined ? open : undefined
    return () => reply.send(action)
  }
  // Drops the buttons that have no handler. For a question with one answer that has an action and
  // one button with neither action nor sendBack, only the answer is left.
  const shown = buttons.filter(pressOf)
  // The suggested label stands out, or else the first button shown. An impartial need has no main
  // button, so the owner isn't steered.
  const main = impartial ? undefined : (suggest ?? shown[0]?.label)
  const rest = question === undefined ? 'quiet' : 'secondary'
  // Once a reply is sent, the buttons with an action are disabled, while those that only open the
  // job still work.
  const draw = (button: NeedButton, at: number) => (
    <Button
      key={at}
      size="small"
      kind={button.label === main ? 'soft' : rest}
      disabled={reply.isSent && button.action !== undefined}
      onClick={pressOf(button)}
    >
      {!button.action && button.label === LOOK_FIRST.label ? 'Open job' : visibleText(button.label)}
    </Button>
  )
  // Typing an answer is offered only when there is a card to open and at least one button is
  // marked as an answer. That test looks at all the buttons, also those that were dropped above.
  return (
    <div>
      {kind === 'permission' && <p className="read">{visibleText(title)}</p>}
      {kind !== 'review' && <JobAsk {...{ need, worker }} />}
      <div className="job-answers worded">
        {shown.map(draw)}
        {open && buttons.some(({ answer }) => answer) && (
          <Button kind="quiet-link" className="small" onClick={write}>
            Type an answer
          </Button>
        )}
      </div>
    </div>
  )
}
