import { useCallback, useContext, useState } from 'react'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import type { PrCheck, PrFeedback } from '../../../shared/channels/github'
import { hearsComments } from '../../../shared/tasks/taskStates'
import { api } from '../../app/state/api'
import { OfficeContext } from '../../app/officeContext'
import { useAnswer } from '../../app/state/useAnswer'
import { windowMap } from '../../app/state/windowMap'
import { Button } from '../../ui/buttons/Button'
import type { DotTone } from '../../ui/signs/Dot'
import { Dot } from '../../ui/signs/Dot'
import { Chip } from '../../ui/signs/Chip'
import { Select } from '../../ui/fields/Select'
import type { Remark } from './feedbackText'
import { countFeedback, feedbackMessage, idsIn, newsIn, remarksOf } from './feedbackText'
import './PrFeedbackPanel.css'

type PrFeedbackPanelProps = {
  readonly projectId: string
  /** The pull request's address; that of the checked-out branch without one. */
  readonly prRef?: string | undefined
  /** Who gets the feedback unless the person picks another: the lead when nobody is named. */
  readonly agentId?: string | undefined
  /** The card whose work the pull request is. */
  readonly card?: BoardCard
}

/** What checks and reviewers say about a pull request, and the way to have an agent see to it. */
export const PrFeedbackPanel = (props: PrFeedbackPanelProps) => {
  const { projectId, prRef } = props
  const [round, setRound] = useState(0)
  const request = useCallback((id: string) => api.prFeedback(id, prRef), [prRef])
  const { value: feedback, error } = useAnswer(request, projectId, String(round))
  if (error !== undefined) return <p className="feedback-error">{error}</p>
  if (feedback === undefined) return <p className="muted">Loading checks and comments…</p>
  return feedback && <Feedback {...props} feedback={feedback} onRefresh={() => setRound(round + 1)} />
}

type FeedbackProps = PrFeedbackPanelProps & {
  readonly feedback: PrFeedback
  readonly onRefresh: () => void
}

/** What of each pull request an agent has been sent, by its address: nobody pays for a remark again unasked. */
const sentRemarks = windowMap<readonly string[]>([])

/** How many comments show before the rest is only counted. All are sent. */
const SHOWN = 6

const Feedback = (props: FeedbackProps) => {
  const { feedback } = props
  const { checks } = feedback
  const news = newsIn(feedback, sentRemarks.useValue(feedback.url))
  const remarks = remarksOf(news)
  const running = checks.filter(({ state }) => state === 'pending').length
  return (
    <div className="feedback">
      {checks.length ? (
        <div className="feedback-checks">
          {checks.map((check, at) => (
            // oxlint-disable-next-line react/no-array-index-key -- two checks may share a name
            <CheckPill key={at} {...check} />
          ))}
        </div>
      ) : (
        <p className="muted">No checks on this PR.</p>
      )}
      {remarks.length > 0 && (
        <ul className="feedback-remarks">
          {remarks.slice(0, SHOWN).map((remark, at) => (
            // oxlint-disable-next-line react/no-array-index-key -- two people may say the same
            <RemarkLine key={at} {...remark} />
          ))}
          {remarks.length > SHOWN && <li className="muted">{`+${remarks.length - SHOWN} more`}</li>}
        </ul>
      )}
      {countFeedback(feedback) && <SendRow {...props} news={news} />}
      {running > 0 && <p className="muted">{`${plural(running, 'check')} still running.`}</p>}
    </div>
  )
}

const TONES: Readonly<Record<PrCheck['state'], DotTone>> = { pass: 'ready', fail: 'error', pending: 'free' }
const SAID: Readonly<Record<PrCheck['state'], string>> = {
  pass: 'Passed',
  fail: 'Failed',
  pending: 'Running',
}

const CheckPill = ({ name, state, url }: PrCheck) => {
  const face = (
    <>
      <Dot tone={TONES[state]} label={SAID[state]} tip={undefined} />
      <span className="clip">{name}</span>
    </>
  )
  const look = { className: state === 'fail' ? 'feedback-failed' : undefined, 'data-tip': name }
  // A check's address comes from whoever set it up.
  return url && /^https?:\/\//i.test(url) ? (
    <a {...look} href={url} target="_blank" rel="noreferrer">
      {face}
    </a>
  ) : (
    <span {...look}>{face}</span>
  )
}

const RemarkLine = ({ author, path, line, body, isRequest }: Remark) => (
  <li>
    <b className="clip">{author}</b>
    {path && (
      <code className="clip" data-tip={path}>
        {`${path.slice(path.lastIndexOf('/') + 1)}${line ? `:${line}` : ''}`}
      </code>
    )}
    {isRequest && (
      <Chip small tone="danger">
        Changes asked for
      </Chip>
    )}
    <span className="clip" data-tip={body}>
      {body}
    </span>
  </li>
)

const TIPS = {
  run: 'Its agent reads this before it finishes the card',
  back: 'Sends the card back: its agent works it again, with this',
}

type SendRowProps = FeedbackProps & {
  /** What no agent has been sent yet. */
  readonly news: PrFeedback
}

const SendRow = ({ agentId, card, feedback, news, onRefresh }: SendRowProps) => {
  const { office, act } = useContext(OfficeContext)
  const [picked, setPicked] = useState(agentId)
  const agents = office?.agents ?? []
  const agent = agents.find(({ id }) => id === picked) ?? agents.find(({ orchestrator }) => orchestrator)
  const checkout = card && office?.worktrees[card.id]?.path
  // A message would reach its agent outside the card's checkout, which keeps its branch from everyone else.
  const way = card && office && hearsComments(card, office.tasks)
  const toCard = way === 'run' || way === 'back'
  const send = (): void => {
    if (!agent || !act) return
    const text = feedbackMessage(news, toCard ? undefined : checkout)
    if (toCard && card) act({ type: 'card_comment', id: card.id, text })
    else act({ type: 'send', agentId: agent.id, text, newTopic: true, noPlan: true })
    sentRemarks.change(feedback.url, () => idsIn(feedback))
  }
  const offerAll = (): void => {
    sentRemarks.change(feedback.url, () => [])
    onRefresh()
  }
  const unsent = countFeedback(news)
  if (!unsent) {
    return (
      <div className="feedback-send">
        <span className="muted">{`Sent to an agent: ${countFeedback(feedback)}.`}</span>
        <Button kind="quiet" onClick={offerAll}>
          Refresh
        </Button>
      </div>
    )
  }
  return (
    <div className="feedback-send">
      {!toCard && (
        <Select
          aria-label="Agent"
          value={agent?.id ?? ''}
          options={agents.map(({ id, name }) => ({ value: id, label: name }))}
          onChange={setPicked}
        />
      )}
      <Button kind="soft" tip={toCard ? TIPS[way] : undefined} onClick={send}>
        {`Send ${unsent}`}
      </Button>
      <Button kind="quiet" onClick={onRefresh}>
        Refresh
      </Button>
    </div>
  )
}
